// Ring's cameras in Home: their pairing codes, pictures, batteries and recordings.

import { readFileSync } from "node:fs";

import { assert, trial } from "../trial.mjs";
import { Hub } from "../trial/camera.mjs";
import { received } from "../trial/driver.mjs";
import { notice, quietIsOver, watchDoor } from "../trial/ring-cameras.mjs";

trial("a push brings its event's picture, and motion leads to a recording", async home => {
    const { fake, footage, door, push, box, phone, viewer } = await watchDoor(home, { pushes: true });
    const picture = readFileSync(footage.picture);
    async function snapshot() {
        const shown = await viewer.snapshot();
        assert.deepEqual(shown.subarray(0, picture.length), picture);
        return `${shown.subarray(picture.length)}`;
    }
    const hub = await Hub.connect(phone);
    const motion = await (await phone.find("Door", "motion-detected")).subscribe();
    const bell = await (await phone.find("Door", "73")).subscribe();
    await quietIsOver(box, push);
    const first = await snapshot();
    assert.match(first, /^next of 11 after nothing/);
    assert.deepEqual(await received(fake, "signal"), []);

    await push.send(notice("motion", door, { picture: "a&b:11" }));
    await motion.event(true);
    await fake.heard({ signal: "live_view" });
    assert.match(await snapshot(), /^event a&b at/);
    const recording = await hub.open();
    const { pictures } = await recording.clip(3);
    footage.assertRun(pictures.map(({ hash }) => hash));
    await recording.close();

    await push.send(notice("ding", door, { picture: "gone" }));
    await bell.event(0);
    assert((await snapshot()).startsWith(`next of 11 after ${first.split(" ").at(-1)} `));
});

trial("a battery camera is learned, follows the polls, and has a pairing code", async home => {
    const record = { battery_life: "19", settings: { motion_detection_enabled: false, live_view_disabled: true, power_mode: "battery" } };
    const { fake, box, phone, viewer } = await watchDoor(home, { hurry: true, record, item: { battery: undefined } });
    assert.equal(box.load("bridge/accounts.json").ring[0].items[0].battery, true);
    const [level, low, fault] = [await phone.find("Door", "68"), await phone.find("Door", "79"), await phone.find("Door", "77")];
    await level.becomes(19);
    await low.becomes(1);
    await assert.rejects(viewer.snapshot());
    await box.logged(/ring: motion detection is off, which stops snapshots/);
    await viewer.start().catch(() => {});
    await box.logged(/ring: live view is turned off for this camera/);

    await fake.ask("camera", 11, JSON.stringify({ battery_life: "20", alerts: { connection: "offline" } }));
    await fault.becomes(1);
    await low.becomes(0);
    await viewer.start().catch(() => {});
    await box.logged(/ring: camera offline/);
    assert.deepEqual((await received(fake, "request")).filter(({ path }) => /snapshots|ticket/.test(path)), []);

    const pin = async (...words) => (await box.command(["bridge", "pin", ...words])).stdout;
    const code = (await pin()).match(/setup code: \S+/)[0];
    assert.match(await pin(), /The cameras are all paired: Door\./);
    for (const wanted of ["dOOR", "11"]) assert.match(await pin("-camera", wanted), new RegExp(`Door.*${code}|${code}.*Door`, "s"));
});
