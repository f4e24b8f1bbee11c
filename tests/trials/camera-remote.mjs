// Remote views of a secure-video camera: requested over HomeKit, carried by WebRTC, protected by SFrame.

import { execFileSync } from "node:child_process";

import { assert, eventually, trial } from "../trial.mjs";
import { playCamera, RemoteViewer } from "../trial/camera.mjs";
import { lan } from "../trial/host.mjs";

const said = (camera, what) => camera.messages.filter(message => what in message);
const fragment = sdp => sdp.match(/ice-ufrag:(\S+)/)[1];

// The camera holds its first picture back until the viewer has the keys.
async function watch(camera, viewer, ...options) {
    await camera.ask("pause", 0);
    const offer = await viewer.start(...options);
    await camera.heard({ paused: 0 });
    await camera.ask("pause", -1);
    return offer;
}

trial("picture and sound reach the viewer, through losses and new offers, until he ends it", async home => {
    const { camera, footage, phone } = await playCamera(home, { codec: "h265" });
    const sessions = await phone.find("Porch", "8057");
    const viewer = new RemoteViewer(phone);

    const { sdp, candidates } = await watch(camera, viewer);
    assert.match(sdp, /^m=video.* 99\r\nc=.*\r\nb=AS:4500\r\nb=TIAS:4500000\r\n/m);
    assert.match(sdp, /^a=rid:1 send max-width=2560;max-height=1440;.*\r\na=simulcast:send 1\r\nm=audio.* 110\r/m);
    assert.deepEqual(candidates.map(text => text.match(/(\S+) \d+ typ host/)[1]), [home.host("camera").address]);
    assert.equal(await sessions.read(), 1);

    // Without a request, the camera's third key frame would come only with the 200th picture.
    await eventually(async () => (await viewer.askForKeyFrame(), said(camera, "keyFrame").length >= 3));
    assert(viewer.pictures.length < 190);
    await viewer.hears(footage.hertz);
    for (const senderReport of ["video", "audio"]) await viewer.peer.heard({ senderReport });

    const renewed = async (...how) => fragment((await viewer.peer.ask("reoffer", ...how)).find(one => one.sdp).sdp);
    assert.equal(await renewed(), fragment(sdp));
    await viewer.sees(viewer.pictures.length + 5);
    assert.notEqual(await renewed("restart"), fragment(sdp));
    await viewer.sees(viewer.pictures.length + 10);
    assert.deepEqual(viewer.complaints, []);

    home.atEnd(() => phone.host.plug());
    execFileSync(lan, ["link", phone.host.name, "loss", "5"]);
    const seen = await viewer.sees(viewer.pictures.length + 30);
    phone.host.plug();
    assert.equal(footage.assertRun(seen), 0);
    assert.equal(said(camera, "live").length, 1);

    await viewer.end();
    await camera.logged(/remote view \w{32} ended \(Home closed it\), [1-9]\d+ frames/);
    await camera.heard({ ended: true });
    await sessions.becomes(0);
    await assert.rejects(viewer.end(), /status 1$/);
});

trial("the viewer hangs up or vanishes, the camera's stream ends or doesn't start, the helper stops", async home => {
    const { camera, phone, quit } = await playCamera(home, { codec: "h265" });
    const sessions = await phone.find("Porch", "8057");
    const tablet = home.host("tablet");
    const viewer = new RemoteViewer(phone, { host: tablet });

    for (const [reason, cause] of [
        ["the connection closed", () => viewer.peer.ask("hangup")],
        ["the camera ended it", () => camera.ask("stop", 1)],
        ["the viewer went away", () => tablet.unplug()],
    ]) {
        await watch(camera, viewer);
        await viewer.sees(1);
        await cause();
        assert.equal((await camera.next(/ended \((.*)\)/))[1], reason);
        await camera.heard({ ended: true });
        await sessions.becomes(0);
    }
    tablet.plug();

    await camera.ask("fail", 1);
    for (const command of ["solicit", "answer"]) await viewer.peer.ask(command);
    await camera.next(/ended \(the camera didn't start it\)/);

    // One viewer takes the simulcast layer, another never answers.
    await viewer.start("layers");
    assert.match(said(viewer.peer, "answer").at(-1).answer, /a=simulcast:recv 1/);
    await camera.next(/remote view \w+ connected/);
    await viewer.peer.ask("crowd", 1);
    await quit();
    assert.equal(camera.lines.filter(line => line.includes("ended (the helper stopped)")).length, 2);
});

trial("the seventh is refused, also when seven ask at once", async home => {
    const { camera, footage, phone } = await playCamera(home, { codec: "h265" });
    const sessions = await phone.find("Porch", "8057");
    const viewer = new RemoteViewer(phone);
    const crowd = async count => (await viewer.peer.ask("crowd", count)).find(one => one.statuses).statuses;

    assert.deepEqual(await crowd(7), [0, 0, 0, 0, 0, 0, 2]);
    await camera.logged(/camera remote view: 6 already/);
    assert.equal(await sessions.read(), 6);
    await assert.rejects(viewer.start(), /status 2$/);

    // A place is free again after its viewer has given up.
    const [, id] = await camera.logged(/remote view (\w+) offered/);
    await viewer.peer.ask("end", id);
    await watch(camera, viewer);
    footage.assertRun(await viewer.sees(3));
    assert.deepEqual(await crowd(2), [2, 2]);
});
