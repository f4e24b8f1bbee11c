// Pictures and live views of Reolink cameras, as a phone and ffmpeg see them.

import { readFileSync } from "node:fs";

import { assert, trial } from "../trial.mjs";
import { Viewer } from "../trial/camera.mjs";
import { assertKeptSecret, received } from "../trial/driver.mjs";
import { password, startBox, startCamera, uid } from "../trial/reolink.mjs";

trial("a wired camera's main stream is passed through", async home => {
    const { fake, account, main } = await startCamera(home, "Porch", { cipher: "start", keepAliveMS: 300, nonce: "0123456789" });
    const { box, phone } = await startBox(home, { ...account, stream: "mainStream" });
    const viewer = new Viewer(phone);
    assert.deepEqual(await received(fake, "connected"), []);

    assert.deepEqual(await viewer.snapshot(), readFileSync(main.picture));
    await fake.heard({ loggedOut: true });

    await viewer.start();
    await fake.heard({ live: "mainStream" });
    await fake.heard({ command: 234 });
    await viewer.hears(main.hertz);
    assert.equal(main.assertRun(await viewer.sees(25)), 0);  // by then the camera's clock has wrapped round
    assert.deepEqual(viewer.complaints, []);
    await viewer.end();
    await fake.heard({ stopped: "mainStream" });
    await fake.heard({ disconnected: 9000 });

    // The program stops without an error during a view.
    await viewer.start();
    await viewer.sees(1);
    await assertKeptSecret(box, password);
    const program = box.process;
    await box.stop();
    await fake.heard({ stopped: "mainStream" });
    await program.logged(/camera Porch: live view ended after .+ \(the helper stopped\);/);
});

trial("a battery camera's H.265 is transcoded; once the transcoder has died, the sub stream is shown", async home => {
    const { fake, account, main, sub } = await startCamera(home, "Shed", { uid, codec: "h265", cipher: "all" });
    const { box, phone } = await startBox(home, account);
    const viewer = new Viewer(phone);
    await (await phone.find("Shed", "battery-level")).becomes(87);
    assert.deepEqual(await viewer.snapshot(), readFileSync(main.picture));

    await viewer.start({ width: 320, height: 240 });
    await fake.heard({ live: "mainStream" });
    await viewer.hears(main.hertz);
    assert.equal(new Set(await viewer.sees(15)).size, 15);
    assert.deepEqual(viewer.complaints, []);

    const children = (await box.host.run(["ps", "-ww", "-o", "pid,args", "--ppid", box.process.pid])).stdout;
    process.kill(Number(children.match(/^ *(\d+) .*hevc/m)[1]), "SIGKILL");
    await box.logged(/reolink Shed: the sharper picture stopped \(.+\); showing the camera's own smaller one from now on$/);
    await fake.heard({ goodbye: true });
    await (await phone.find("Shed", "120")).becomes("AQEA");

    const next = new Viewer(phone);
    await next.start();
    await fake.heard({ live: "subStream" });
    assert.equal(sub.assertRun(await next.sees(10)), 0);
    await fake.ask("hangUp");
    await box.logged(/reolink Shed: live view ended: reolink: the camera ended the connection$/);
});

trial("a secure-video camera shows H.265 as it comes, and learns its size", async home => {
    const { account, main } = await startCamera(home, "Shed", { uid, codec: "h265" });
    const { box, phone } = await startBox(home, { ...account, secure_video: true });
    const viewer = new Viewer(phone);
    await viewer.start();
    assert.equal(main.assertRun(await viewer.sees(15)), 0);
    await viewer.hears(main.hertz);
    assert.deepEqual(viewer.complaints, []);

    await box.logged(/reolink Shed: its picture is 320x192 at 10 fps, not what Home was offered/);
    await box.stop();
    assert.deepEqual(box.load("bridge/accounts.json").reolink, [{ ...account, secure_video: true, main_width: 320, main_height: 192, main_fps: 10 }]);
});
