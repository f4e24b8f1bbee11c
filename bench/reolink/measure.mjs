// See `run` beside it.

import { randomBytes } from "node:crypto";
import { createSocket } from "node:dgram";
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

import { assert, trial } from "../../tests/trial.mjs";
import { makeFootage, Viewer } from "../../tests/trial/camera.mjs";
import { received } from "../../tests/trial/driver.mjs";
import { hook, password, startBox, startCamera } from "../../tests/trial/reolink.mjs";
import { controllerOf, median, several, timed, usage } from "../measure.mjs";

const seconds = 10;  // for each measurement

// The processor time of all current threads, in milliseconds.
function processorTime(pid) {
    const nanoseconds = thread => Number(readFileSync(`/proc/${pid}/task/${thread}/schedstat`, "utf8").split(" ")[0]);
    return readdirSync(`/proc/${pid}/task`).reduce((sum, thread) => sum + nanoseconds(thread), 0) / 1e6;
}

// How much `count` grows in a second.
async function rateOf(count) {
    const before = count();
    await sleep(1000 * seconds);
    return (count() - before) / seconds;
}

trial("a live view of 8 Mbit/s", async home => {
    const main = await makeFootage(home, { seconds: seconds + 5, size: "480x272", kbps: 8000 });
    const { fake, account } = await startCamera(home, "Porch", { main: { ...main, sound: undefined } });
    const { box, phone } = await startBox(home, { ...account, stream: "mainStream" });
    console.log(`the stream has ${((8 * statSync(main.video).size) / (seconds + 5) / 1e6).toFixed(1)} Mbit/s`);

    for (const cipher of ["none", "all"]) {
        await fake.ask("set", JSON.stringify({ cipher }));
        const viewer = new Viewer(phone);
        await viewer.start();
        await viewer.sees(10);
        const rate = await rateOf(() => processorTime(box.process.pid));
        main.assertRun(viewer.pictures);
        console.log(`passed through, ${cipher} of it enciphered by the camera: ${rate.toFixed(1)} ms of processor time a second`);
        await viewer.end();
        await fake.heard({ stopped: "mainStream" });
    }

    // Send the same stream over the same cable, in packets of the same size.
    const sink = createSocket("udp6").bind(5004);
    home.atEnd(() => sink.close());
    let octets = 0;
    sink.on("message", datagram => (octets += datagram.length));
    const film = join(home.folder, "film.mp4");
    await box.host.run(["ffmpeg", "-r", "10", "-i", main.video, "-c", "copy", film]);
    const ffmpeg = box.host.start([
        ..."ffmpeg -v error -nostdin -re -i".split(" "), film, ..."-c copy -f rtp -srtp_out_suite AES_CM_128_HMAC_SHA1_80".split(" "),
        "-srtp_out_params", randomBytes(30).toString("base64"), "srtp://router:5004?pkt_size=1200",
    ]);
    await sleep(2000);
    const [rate, sent] = await Promise.all([rateOf(() => processorTime(ffmpeg.pid)), rateOf(() => octets)]);
    console.log(`ffmpeg -c copy, sending ${((8 * sent) / 1e6).toFixed(1)} Mbit/s as SRTP: ${rate.toFixed(1)} ms a second`);
});

trial("a cached picture", async home => {
    const { fake, account, main } = await startCamera(home, "Porch");
    writeFileSync(main.picture, Buffer.concat([readFileSync(main.picture)], 200_000));
    const { box, phone } = await startBox(home, account);
    const client = controllerOf(phone);
    const [rounds, times] = [20, []];
    const first = await timed(() => client.getImage(640, 360));
    const before = processorTime(box.process.pid);
    while (times.length < rounds) times.push(await timed(() => client.getImage(640, 360)));
    const own = (processorTime(box.process.pid) - before) / rounds;
    assert.deepEqual(await received(fake, "snapshot"), ["main"]);
    console.log(`200 kB: the first in ${first.toFixed(1)} ms, then a median of ${median(times).toFixed(1)} ms ` +
        `with the controller's deciphering; of that ${own.toFixed(1)} ms are the program's processor time`);
});

trial("wired cameras that nobody watches", async home => {
    const boxes = [0, 8].map(count => {
        const box = home.box({ host: `box-${count}` });
        const camera = n => ({ serial: `${n}`, address: home.host("porch").address, name: `Camera ${n}`, password, hook: hook + n });
        box.save("bridge/accounts.json", { reolink: several(count, camera) });
        return { box, count };
    });
    await Promise.all(boxes.map(({ box }) => box.start("-bridge")));
    await boxes[1].box.logged(/for 8 camera\(s\) waking/);
    await sleep(10_000);  // until the announcements are over
    await Promise.all(boxes.map(async ({ box, count }) => {
        const rate = await rateOf(() => usage(box.process.pid).sleeps);
        console.log(`${count} cameras: ${rate * seconds} wake-ups in ${seconds} s, ${usage(box.process.pid).threads} threads`);
    }));
});
