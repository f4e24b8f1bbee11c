// SimpliSafe's cloud fails, and the program is stopped at bad moments.

import { assert, trial } from "../trial.mjs";
import { Viewer } from "../trial/camera.mjs";
import { forAll, noResponse, received } from "../trial/driver.mjs";
import { base, doorbell, outdoorCamera, secret, sid, startSimpliSafe } from "../trial/simplisafe.mjs";

trial("a cloud that fails shows as a fault, and all is back when it has healed", async home => {
    const failures = ["refuse", "stall", "cut", "nonsense", "flood"].map(failure => ({ failure }));
    await forAll(failures, async ({ failure }) => {
        const { fake, account, env } = await startSimpliSafe(home, { host: home.host(failure), domain: `${failure}.test` });
        const box = home.box({ host: `box-${failure}`, env, hurry: true });
        box.save("bridge/accounts.json", { simplisafe: [account] });
        await box.start("-bridge");
        const phone = await home.homekit(box);
        const [target, fault, motion] = [await phone.find("SimpliSafe", "67"), await phone.find("Hall", "77"), await phone.find("Hall", "22")];
        await fake.heard({ identified: true });

        await fake.ask("fail", failure);
        await fault.becomes(1);
        await assert.rejects(target.write(1), noResponse);
        await target.becomes(noResponse);
        await box.logged(new RegExp(`${base}: 3 polls failed.*: simplisafe: (subscription|sensors): `));

        await fake.ask("heal");
        await fault.becomes(0);
        await target.write(1);
        await fake.heard({ state: "away" });
        await motion.subscribe();
        await fake.until("the event socket", () => fake.messages.filter(({ identified }) => identified)[1]);
        await fake.ask("event", JSON.stringify({ eventCid: 1409, sid, sensorSerial: "s-hall" }));
        await motion.event(true);
        await motion.event(false);
        assert.deepEqual(box.process.lines.filter(line => line.includes(secret)), []);
    });
});

trial("a stop waits for no cloud, and loses no token that is on its way", async home => {
    const { fake, account } = await startSimpliSafe(home, { cameras: [doorbell, outdoorCamera] });
    const box = home.box();
    box.save("bridge/accounts.json", { simplisafe: [account] });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const viewers = [];
    for (const bridge of ["Stoop", "Yard"]) viewers.push(new Viewer(await home.homekit(box, { bridge })));
    await (await phone.find("Cellar", "11")).becomes(20);

    // A write and two views wait for the same refresh, which is never answered.
    await fake.ask("hold", "/oauth/token");
    await fake.ask("expire");
    await (await phone.find("SimpliSafe", "67")).write(1);
    await fake.heard({ request: { path: "/oauth/token" } });
    for (const viewer of viewers) {
        viewer.start().catch(() => {});
        await fake.heard({ request: { path: /camera-wakeup$/ } });
    }
    const refreshes = async () => (await received(fake, "request")).filter(({ path }) => path === "/oauth/token").length;
    const before = await refreshes();
    await box.stop();
    assert.equal(await refreshes(), before);  // none of them refreshes by itself

    // The cloud has used up the refresh token when the stop begins, and answers only then.
    await fake.ask("resume");
    await fake.heard({ issued: `${secret}-refresh-1` });
    box.save("bridge/accounts.json", { simplisafe: [{ ...account, token: { ...account.token, refresh_token: `${secret}-refresh-1` } }] });
    await fake.ask("delay", "/oauth/token", 0.3);
    box.launch("-bridge");
    const { issued } = await fake.heard({ issued: Boolean });
    await box.stop();
    assert.equal(box.load("bridge/accounts.json").simplisafe[0].token.refresh_token, issued);
});
