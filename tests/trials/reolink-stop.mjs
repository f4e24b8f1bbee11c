// The program stops while everything waits for a Reolink camera that no longer answers.

import { assert, trial } from "../trial.mjs";
import { Hub, Viewer } from "../trial/camera.mjs";
import { visit } from "../trial/driver.mjs";
import { hook, password, postMotion, startBox, uid } from "../trial/reolink.mjs";

const [startLive, startAlarms, preset, snapshot] = [3, 31, 19, 109];

for (const [name, state] of [["a wired camera", {}], ["a battery camera", { uid }]]) {
    trial(name, async home => {
        const host = home.host("yard");
        const fake = await host.fake("reolink", JSON.stringify({ ...state, statuses: { [startLive]: 0, [startAlarms]: 0, [preset]: 0, [snapshot]: 0 } }));
        const { box, phone } = await startBox(home, {
            ...state, serial: "1", address: host.address, name: "Yard", password, hook, keep_awake: true, views: [{ id: 1, name: "Gate" }],
        });
        const [viewer, glancer] = [new Viewer(phone), new Viewer(phone)];
        const [hub, gate] = await Promise.all([Hub.connect(phone), phone.find("Yard", "on", "Gate"), visit(box, "/camera/0")]);
        await viewer.setUp();

        // The picture has the camera's turn; the switch and the page wait for it.
        glancer.snapshot().catch(() => {});
        await fake.heard({ command: snapshot });
        const page = visit(box, "/camera/0/ptz/look", { form: {} }).catch(() => {});
        await Promise.all([gate.write(true), viewer.start({ setUp: false }), postMotion(box), hub.open()]);
        await fake.until("two views", () => fake.messages.filter(({ command }) => command === startLive)[1]);

        await box.stop();
        await page;
        // A battery camera stays awake for every session that isn't closed.
        const count = what => fake.messages.filter(message => what in message).length;
        await fake.until("the end of all sessions", () => count("closed") >= count("login") || undefined);
        if (state.uid) assert.equal(count("goodbye"), count("closed"));
    });
}
