// SimpliSafe's cameras, as a phone and ffmpeg see them: one sends FLV, the other plays in a LiveKit room.

import { readFileSync } from "node:fs";

import { assert, eventually, trial } from "../trial.mjs";
import { Viewer } from "../trial/camera.mjs";
import { assertKeptSecret, layouts, received } from "../trial/driver.mjs";
import { cameraEvent, doorbell, outdoorCamera, picturesPerBeep, secret, startSimpliSafe } from "../trial/simplisafe.mjs";

async function watch(home, camera, room) {
    const { fake, account, footage } = await startSimpliSafe(home, { cameras: [camera], room });
    const box = home.box();
    box.save("bridge/accounts.json", { simplisafe: [account] });
    await box.start("-bridge");
    const phone = await home.homekit(box, { bridge: camera.cameraSettings.cameraName });
    await fake.heard({ identified: true });
    await (await (await home.homekit(box)).find("Cellar", "temperature.current")).becomes(20);  // after the first poll
    return { fake, footage, box, phone, viewer: new Viewer(phone) };
}

async function children(box) {
    const { stdout } = await box.host.run(["ps", "-o", "pid=", "--ppid", box.process.pid], { mayFail: true });
    return stdout.match(/\d+/g)?.map(Number) ?? [];
}

// Waits for another beep within 250 ms of its picture. On a busy machine not every beep is decoded in time.
function inStep({ peer }, { hashes }) {
    const first = peer.messages.length;
    return peer.until("a beep in step with its picture", () => {
        const said = peer.messages.slice(first);
        const pictures = said.filter(({ picture }) => hashes.indexOf(picture) % picturesPerBeep === 0);
        return said.filter(({ beep }) => beep).flatMap(beep => pictures.map(({ at }) => beep.at - at)).find(ms => Math.abs(ms) <= 250);
    });
}

const availableAgain = async (phone, name) => (await phone.find(name, "120")).becomes("AQEA");

trial("a doorbell rings, shows a picture, and plays FLV, also when ffmpeg dies", async home => {
    const { fake, footage, box, phone, viewer } = await watch(home, doorbell);
    const [button, motion] = [await phone.find("Stoop", "73"), await phone.find("Stoop", "motion-detected")];
    for (const one of [button, motion]) await one.subscribe();
    await fake.ask("event", JSON.stringify(cameraEvent(1458, doorbell)));
    await button.event(0);
    await motion.event(true);

    await fake.ask("expire");
    assert.deepEqual(await viewer.snapshot(), readFileSync(footage.picture));

    await viewer.start({ width: 640, height: 360 });
    await fake.heard({ woken: true });
    await fake.heard({ film: 640 });
    await viewer.hears(footage.hertz);
    await inStep(viewer, footage);
    await motion.event(false);
    assert.deepEqual(button.events, [0]);

    const [ffmpeg] = await children(box);
    process.kill(ffmpeg, "SIGKILL");
    await box.logged(/simplisafe camera c-stoop: ffmpeg stopped making the live view's sound \(.+\); making it without ffmpeg$/);
    await inStep(viewer, footage);
    assert.equal(footage.assertRun(viewer.pictures), 0);
    assert.deepEqual(viewer.complaints, []);
    await viewer.end();
    await fake.heard({ filmEnded: true });
    assert.deepEqual(await children(box), []);

    await viewer.start();
    await viewer.hears(footage.hertz);
    await fake.ask("fail", "cut");
    await box.logged(/simplisafe camera c-stoop: live view ended: /);
    await availableAgain(phone, "Stoop");
    await eventually(async () => (await children(box)).length === 0);
    await fake.ask("heal");

    // No view outlives the bridge.
    const ids = await layouts(phone);
    await viewer.start();
    await viewer.hears(footage.hertz);
    const [last] = await children(box);
    await box.restart();
    assert.throws(() => process.kill(last, 0), { code: "ESRCH" });
    assert.deepEqual(await layouts(phone), ids);
});

trial("a LiveKit room plays once its data channel is open, also after a second join", async home => {
    const { fake, footage, box, phone, viewer } = await watch(home, outdoorCamera, { late: true, joinSeconds: 5 });
    await assert.rejects(viewer.snapshot());

    await viewer.start();
    await fake.heard({ woken: true });
    await fake.heard({ keyFrameRequest: true });
    await fake.until("a request to the room's STUN server", () => fake.messages.find(({ stun }) => stun));
    await fake.heard({ signal: "pingReq", octets: /^82010708[0-9a-f]{12}$/ });
    await viewer.hears(footage.hertz);
    footage.assertRun(await viewer.sees(15));
    assert.deepEqual(viewer.complaints, []);

    await fake.ask("rejoin");
    await fake.heard({ playing: true });
    await viewer.sees(viewer.pictures.length + 15);
    await viewer.end();
    await fake.heard({ signal: "leave", octets: "4200" });
    await fake.heard({ roomClosed: true });

    await viewer.start();
    await viewer.sees(1);
    await fake.ask("evict");
    await fake.heard({ roomClosed: true });
    await availableAgain(phone, "Yard");

    // The room's address contains a token.
    await fake.ask("answer", "livestream", 401, 1);
    await viewer.start().catch(() => {});
    await box.logged(/camera live view: ws: handshake: 401/);
    await assertKeptSecret(box, secret);

    await viewer.start();
    await viewer.sees(1);
    await box.stop();
    await fake.heard({ signal: "leave" });
    assert.equal((await received(fake, "signal")).filter(kind => kind === "leave").length, 2);
});
