// How live views of Ring's cameras end when something goes wrong.

import { assert, trial } from "../trial.mjs";
import { assertKeptSecret, received } from "../trial/driver.mjs";
import { watchDoor } from "../trial/ring-cameras.mjs";

trial("a camera that doesn't join is asked twice more, and no failure tells the ticket", async home => {
    const { fake, footage, box, phone, viewer } = await watchDoor(home, { absent: 3 });
    const streaming = await phone.find("Door", "120");
    const offers = async () => (await received(fake, "signal")).filter(method => method === "live_view").length;
    await viewer.start();
    for (const count of [2, 3]) await box.next(new RegExp(`ring Door: the camera didn't join the live view; asking again \\(${count} of 3\\)$`));
    await box.next(/ring 11: ring: live view closed by Ring: 8 camera did not join$/);
    await streaming.becomes("AQEA");
    assert.equal(await offers(), 3);

    await fake.ask("set", JSON.stringify({ absent: 1 }));
    await viewer.start();
    footage.assertRun(await viewer.sees(5));
    await fake.ask("signal", "close", JSON.stringify({ reason: { code: 6, text: "busy" } }));
    await box.next(/ring 11: ring: live view closed by Ring: 6 busy$/);
    await streaming.becomes("AQEA");
    assert.equal(await offers(), 5);

    await fake.ask("answer", "/ws", 403, 1);
    await viewer.start().catch(() => {});
    await box.next(/403/);
    await assertKeptSecret(box, "secret-");
});

for (const [moment, reach] of Object.entries({
    "the socket is dialled": async ({ fake, viewer }) => {
        await fake.ask("hold", "/ws");
        viewer.start().catch(() => {});
        await fake.heard({ request: { path: "/ws" } });
    },
    "a view runs": async ({ fake, viewer }) => {
        await viewer.start();
        await viewer.sees(3);
    },
})) {
    trial(`the program stops at once while ${moment} and the cloud stalls`, async home => {
        const door = await watchDoor(home);
        await reach(door);
        await door.fake.ask("fail", "stall");
        const begun = performance.now();
        await door.box.stop();
        const seconds = (performance.now() - begun) / 1000;
        console.log(`stopped in ${seconds.toFixed(2)} s`);
        assert(seconds < 2 + 3, `${seconds} s`);  // a busy machine takes its time too
    });
}
