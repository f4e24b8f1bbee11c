// From a Reolink camera's motion to a clip at the hub.

import { assert, trial } from "../trial.mjs";
import { Hub } from "../trial/camera.mjs";
import { hook, postMotion, startBox, startCamera, uid } from "../trial/reolink.mjs";

const battery = { uid, codec: "h265" };

for (const [name, camera, saved, codec] of [
    ["a wired camera that is kept awake", {}, { keep_awake: true, stream: "mainStream" }, "h264"],
    ["a battery camera", battery, { hook }, "hevc"],
    ["a secure-video camera", battery, { hook, secure_video: true }, "hevc"],
]) {
    trial(name, async home => {
        const { fake, account, main } = await startCamera(home, "Yard", camera);
        const { box, phone } = await startBox(home, { ...account, ...saved });
        const hub = await Hub.connect(phone);
        const motion = await (await phone.find("Yard", "motion-detected")).subscribe();

        if (saved.hook) {
            await postMotion(box);
        } else {
            await box.logged(/reolink Yard: kept awake, listening for motion$/);
            await fake.ask("alarm", "MD");
        }
        await motion.event(true);
        await fake.heard({ live: "mainStream" });

        const clip = await (await hub.open()).clip(2);
        assert.equal(clip.codec, codec);
        main.assertRun(clip.pictures.map(({ hash }) => hash));
        assert.deepEqual(clip.pictures.filter(({ key }) => key).map(({ time }) => time), [0, 1]);
        assert(clip.sound.length >= 28, `${clip.sound.length} frames of sound`);
    });
}

trial("a camera that Home has switched off and removed is on when it is added again", async home => {
    const { account } = await startCamera(home, "Shed", { uid });
    const { box, phone } = await startBox(home, { ...account, hook });
    const active = await phone.find("Shed", "21B");
    await active.write(0);
    await phone.ask("remove");
    const next = await home.homekit(box, { bridge: "Shed", host: "tablet" });
    assert.equal(await (await next.find("Shed", "21B")).read(), 1);
});
