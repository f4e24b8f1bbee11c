// Recordings of a camera that plays footage, as a hub gets them and ffmpeg plays them.

import { readFileSync } from "node:fs";

import { assert, trial } from "../trial.mjs";
import { Hub, playCamera } from "../trial/camera.mjs";

const [normal, notAllowed, busy] = [0, 1, 2];

for (const [codec, name] of [["h264", "h264"], ["h265", "hevc"]]) {
    trial(`${codec}: a clip begins at the last key frame before the hub asked`, async home => {
        const { camera, footage, phone } = await playCamera(home, { codec });
        const hub = await Hub.connect(phone, { fragmentMS: 2000 });
        const motion = await (await phone.find("Porch", "motion-detected")).subscribe();

        await camera.ask("pause", 15);
        await camera.ask("motion", 1);
        await motion.event(true);
        await camera.heard({ paused: 15 });
        const recording = await hub.open();
        await assert.rejects(hub.open(), { reason: busy });
        await recording.pieces(1);
        await camera.ask("pause", 55);
        await camera.heard({ paused: 55 });
        await camera.ask("stop", 1);
        await camera.ask("pause", -1);

        const { codec: found, pictures, sound } = await recording.clip();
        assert.equal(found, name);
        assert.equal(footage.assertRun(pictures.map(({ hash }) => hash)), 10);
        assert.equal(pictures.length, 45);
        const firsts = pictures.filter(({ fragment }, n) => fragment !== pictures[n - 1]?.fragment);
        assert.deepEqual(firsts.map(({ time, key }) => [time, key]), [[0, true], [2, true], [4, true]]);

        // In the footage the clip's first picture is at 1 s.
        const frames = await footage.soundHashes();
        assert(sound.length >= 69, `${sound.length} frames of sound`);
        for (const { time, hash } of sound) {
            const late = time - (frames.indexOf(hash) * 0.064 - 1);
            assert(Math.abs(late) <= 0.05, `the sound at ${time} s is ${late} s late`);
        }
        await recording.close();
        await camera.logged(/recording ended after .*, 4 fragments sent: ok/);
        if (codec === "h265") assert.deepEqual(await hub.snapshot(), readFileSync(footage.picture));
    });
}

trial("Home's switch and the program's stop close a recording", async home => {
    const { camera, phone, quit } = await playCamera(home);
    const hub = await Hub.connect(phone, { sound: false });
    const active = await phone.find("Porch", "B0", "204");
    await camera.ask("pad", 60_000);  // so that a fragment takes several chunks

    const first = await hub.open();
    assert(readFileSync((await first.pieces(2))[1].file).length > 600_000);
    await active.write(0);
    assert.equal(await first.closed(), notAllowed);
    await assert.rejects(hub.open(), { reason: notAllowed });

    await active.write(1);
    const second = await hub.open();
    await second.pieces(1);
    await quit();
    assert.equal(await second.closed(), normal);
});
