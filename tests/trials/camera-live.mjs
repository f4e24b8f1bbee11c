// Live views of a camera that plays footage, as a phone and ffmpeg see them.

import { readFileSync } from "node:fs";

import { assert, trial } from "../trial.mjs";
import { playCamera, Viewer } from "../trial/camera.mjs";

const said = (camera, what) => camera.messages.filter(message => what in message);

for (const codec of ["h264", "h265"]) {
    trial(`${codec}: picture and sound reach one viewer, and his talk the camera`, async home => {
        const { camera, footage, phone } = await playCamera(home, { codec });
        const [viewer, second] = [new Viewer(phone), new Viewer(phone, { host: home.host("tablet") })];
        assert.deepEqual(await viewer.snapshot(), readFileSync(footage.picture));

        await second.setUp();
        await viewer.start();
        await camera.heard({ live: codec === "h264" ? "1280x720 at 299 kbit/s" : "2560x1440 at 3000 kbit/s" });
        const busy = codec === "h264" ? /status -70403$/ : /status 4$/;
        await assert.rejects(second.start({ setUp: false, decodes: "nothing" }), busy);
        await assert.rejects(second.setUp(), /status 1$/);

        await viewer.hears(footage.hertz);
        await viewer.peer.heard({ senderReport: "video", packets: count => count > 0 });
        await viewer.peer.heard({ senderReport: "audio", packets: count => count > 0 });

        // More than the camera is asked for anyway while the trial waits.
        const before = said(camera, "keyFrame").length;
        for (let n = 0; n < 10; n++) await viewer.askForKeyFrame();
        await camera.until("requests for key frames", () => said(camera, "keyFrame")[before + 9]);

        await viewer.talk(Buffer.from("b80102", "hex"), Buffer.from("b80304", "hex"));
        const [first, next] = [await camera.heard({ talk: "b80102" }), await camera.heard({ talk: "b80304" })];
        assert.equal((next.time - first.time) >>> 0, 960);

        assert.equal(footage.assertRun(await viewer.sees(40)), 0);  // by then the source's time has wrapped round
        assert.deepEqual(viewer.complaints, []);
        await viewer.end();
        await camera.heard({ ended: true });
        await camera.logged(/Home closed it/);

        await second.start({ decodes: "pictures" });
        footage.assertRun(await second.sees(3));
    });
}

trial("a source that changes, loses packets, stops, or doesn't start", async home => {
    const { camera, footage, phone } = await playCamera(home);
    const status = await phone.find("Porch", "120");
    const [available, inUse] = ["AQEA", "AQEB"];
    const viewer = new Viewer(phone);

    await camera.ask("pause", 10);
    await viewer.start();
    await camera.heard({ paused: 10 });
    assert.equal(await status.read(), inUse);
    await camera.ask("source", 2);
    await camera.ask("pause", 25);
    assert.equal(footage.assertRun(await viewer.sees(22)), 0);
    assert.deepEqual(viewer.complaints, []);

    // The picture is whole again with the next key frame.
    await camera.ask("lose", 1);
    await camera.ask("pause", -1);
    await viewer.peer.heard({ picture: footage.hashes[32] });

    await camera.ask("stop", 1);
    await camera.logged(/the camera ended it/);
    await status.becomes(available);

    await camera.ask("fail", 1);
    await viewer.start({ decodes: "nothing" });
    await camera.logged(/camera live view: player: out of order/);
    await status.becomes(available);

    // A viewer that gives up on a slow start ends that too.
    await camera.ask("delay", 600_000);
    await viewer.start({ decodes: "nothing" });
    await camera.until("the third start", () => said(camera, "live")[2]);
    await viewer.end();
    await camera.until("its end", () => said(camera, "ended")[1]);
    await status.becomes(available);
});
