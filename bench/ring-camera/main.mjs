// Rings and live views of Ring's cameras, with fakes for the cloud and the push service.

import { execFileSync } from "node:child_process";
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

import { trial } from "../../tests/trial.mjs";
import { Hub, Viewer } from "../../tests/trial/camera.mjs";
import { lan, peers } from "../../tests/trial/host.mjs";
import { camera, cameraItem } from "../../tests/trial/ring.mjs";
import { notice, quietIsOver, startCameras, watchDoor } from "../../tests/trial/ring-cameras.mjs";
import { median, several, timed } from "../measure.mjs";

const seconds = 10;
const tell = line => console.log(`ring: ${line}`);

// The average load of one processor over the next seconds, in percent.
async function load(pid) {
    const ticks = () => readFileSync(`/proc/${pid}/stat`, "utf8").split(") ")[1].split(" ").slice(11, 13).reduce((sum, n) => sum + Number(n), 0);
    const before = ticks();
    await sleep(seconds * 1000);
    return (ticks() - before) / seconds;
}

trial("rings and starts", async home => {
    const { fake, door, push, box, phone, viewer } = await watchDoor(home, { pushes: true });
    const bell = await (await phone.find("Door", "73")).subscribe();
    await quietIsOver(box, push);
    const rings = [];
    for (const _ of several(9, Number)) rings.push(await timed(() => Promise.all([push.send(notice("ding", door)), bell.event(0)])));
    tell(`from a push to the phone's event: ${median(rings).toFixed(0)} ms, at worst ${Math.max(...rings).toFixed(0)}`);

    for (const round of several(4, Number)) {
        await viewer.start();
        let { at: last } = await viewer.peer.heard({ starting: true });
        const [begun, steps] = [last, []];
        for (const [step, peer, wanted] of [
            ["ticket asked for", fake, { request: { path: /signalsocket$/ } }],
            ["socket dialled", fake, { request: { path: "/ws" } }],
            ["offer", fake, { signal: "live_view" }],
            ["the fake's answer", fake, { answered: true }],
            ["ICE and DTLS", fake, { joined: true }],
            ["first packet", viewer.peer, { firstPacket: "video" }],
        ]) {
            const { at } = await peer.heard(wanted);
            steps.push(`${step} ${(at - last).toFixed(0)}`);
            last = at;
        }
        tell(`start ${round} to the first SRTP packet: ${(last - begun).toFixed(0)} ms (${steps.join(", ")})`);
        await viewer.end();
    }
});

trial("three views", async home => {
    const doorbots = several(3, n => camera(n, `Door${n}`));
    const { fake, footage, account } = await startCameras(home, { listing: { doorbots }, film: { size: "1920x1080", seconds: 2 } });
    const box = home.box();
    box.save("bridge/accounts.json", { ring: [account(...doorbots.map(record => cameraItem(record)))] });
    await box.start("-bridge");
    const viewers = await Promise.all(doorbots.map(async ({ description }) => new Viewer(await home.homekit(box, { bridge: description }))));
    await Promise.all(viewers.map(viewer => viewer.start({ width: 1920, height: 1080 }).then(() => viewer.sees(5))));
    const ours = await load(box.process.pid);
    await Promise.all(viewers.map(viewer => viewer.sees(seconds * 5).then(() => viewer.end())));

    const tickets = [];
    for (const _ of doorbots) tickets.push((await fake.ask("ticket")).find(said => said.ticket).ticket);
    const receiver = box.host.start([join(peers, "node"), join(import.meta.dirname, "receiver.mjs"), ...tickets], { env: { NODE_EXTRA_CA_CERTS: box.host.trusted } });
    for (const _ of doorbots) await receiver.next(/^receiving$/);
    const theirs = await load(receiver.pid);
    const megabits = (statSync(footage.video).size * 8) / 2e6;
    tell(`three views of 1080p at ${megabits.toFixed(1)} Mbit/s each: ${ours.toFixed(1)} % of a processor; werift, only receiving: ${theirs.toFixed(1)} %`);
});

trial("a clip from far away", async home => {
    const film = { size: "1920x1080", seconds: 16, kbps: 4000 };
    const { host, footage, door, push, box, phone } = await watchDoor(home, { pushes: true, film, delay: 150 });
    const hub = await Hub.connect(phone);
    const motion = await (await phone.find("Door", "motion-detected")).subscribe();
    await quietIsOver(box, push);
    await push.send(notice("motion", door));
    await motion.event(true);
    const recording = await hub.open();
    await recording.pieces(2);
    execFileSync(lan, ["link", host.name, "loss", "1"]);
    const pieces = await recording.pieces(17);
    const clip = join(home.folder, "clip.mp4");
    writeFileSync(clip, Buffer.concat(pieces.map(({ file }) => readFileSync(file))));
    const { stdout } = await hub.host.run(["ffmpeg", "-v", "quiet", "-i", clip, "-an", ..."-fps_mode passthrough -f framemd5 -".split(" ")]);
    const hashes = stdout.split("\n").filter(line => /^\d/.test(line)).map(line => line.split(" ").at(-1));
    const broken = hashes.filter(hash => !footage.hashes.includes(hash)).length;
    tell(`a clip with 1 % of the packets lost and a round trip of 150 ms: ${broken} of ${hashes.length} pictures are broken`);
});
