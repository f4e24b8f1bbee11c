// Live views of Ring's cameras, from the package "werift" through the box to ffmpeg.

import { execFileSync } from "node:child_process";

import { assert, trial } from "../trial.mjs";
import { received } from "../trial/driver.mjs";
import { lan } from "../trial/host.mjs";
import { watchDoor } from "../trial/ring-cameras.mjs";

// Whether the hashes contain that many consecutive pictures of the footage.
function hasRun(footage, seen, count) {
    const numbers = seen.map(hash => footage.hashes.indexOf(hash));
    let run = 0;
    return numbers.some((number, n) => (run = number >= 0 && number === (numbers[n - 1] + 1) % footage.hashes.length ? run + 1 : 0) >= count);
}

trial("picture, sound and talk-back, also with 5 % loss", async home => {
    const { host, fake, footage, box, viewer } = await watchDoor(home, { film: { size: "320x192" } });
    await viewer.start();
    const { body: { sdp } } = await fake.heard({ signal: "live_view", body: { doorbot_id: 11 } });
    for (const line of [/^m=audio .* 111 0\r/m, /^a=sendrecv/m, /^a=msid:tarnwel audio/m, /^m=video .* 102 103\r/m, /^a=recvonly/m]) assert.match(sdp, line);
    await fake.heard({ signal: "activate_session" });
    await fake.heard({ signal: "stream_options", body: { audio_enabled: true, video_enabled: true } });
    await fake.heard({ keyFrameRequest: true });
    footage.assertRun(await viewer.sees(15));
    await viewer.hears(footage.hertz);
    assert.deepEqual(viewer.complaints, []);

    await viewer.askForKeyFrame();
    await fake.heard({ keyFrameRequest: true });
    const words = [1, 2, 3].map(n => Buffer.of(0x48, n, n, n));
    await viewer.talk(...words);
    await fake.heard({ talk: words[2].toString("hex") });
    assert.deepEqual(await received(fake, "talk"), words.map(packet => packet.toString("hex")));
    await fake.ask("signal", "ping");
    await fake.heard({ signal: "pong" });
    await fake.heard({ signal: "ping" });
    assert.deepEqual(fake.messages.filter(said => said.signal === "camera_options").map(({ body }) => body.stealth_mode), [false]);

    // More than 200 packets: all of them would arrive by chance only once in 30,000 runs.
    home.atEnd(() => host.plug());
    execFileSync(lan, ["link", host.name, "loss", "5"]);
    const before = viewer.pictures.length;
    await viewer.peer.until("50 whole pictures in a row", () => hasRun(footage, viewer.pictures.slice(before), 50) || undefined);
    host.plug();

    await viewer.end();
    await fake.heard({ signal: "close", body: { reason: { code: 0, text: "" } } });
    await fake.heard({ signallingClosed: 1000 });
    assert.deepEqual(box.process.lines.filter(line => /ring 11:|secret-/.test(line)), []);
});

trial("a camera without Opus shows its picture, and is not played Opus as if it were something else", async home => {
    const { fake, footage, box, viewer } = await watchDoor(home, { pcmu: true });
    await viewer.start();
    await box.logged(/ring 11: audio is audio\/PCMU, not Opus; no sound$/);
    await viewer.talk(Buffer.of(0x48, 1));
    await fake.heard({ signal: "camera_options" });
    footage.assertRun(await viewer.sees(viewer.pictures.length + 5));
    assert.deepEqual(await received(fake, "talk"), []);
    assert(!viewer.peer.messages.some(said => said.firstPacket === "audio"));
});
