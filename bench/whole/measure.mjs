// See `run` beside it.

import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";

import { trial } from "../../tests/trial.mjs";
import { Viewer } from "../../tests/trial/camera.mjs";
import { startEverything } from "../../tests/trial/everything.mjs";
import { signedInBrowser } from "../../tests/trial/page.mjs";
import { timed, usage } from "../measure.mjs";

const seconds = Number(process.env.SECONDS_EACH ?? 60);

// The processor time of all current threads.
function secondsSpent(pid) {
    const nanoseconds = id => Number(readFileSync(`/proc/${pid}/task/${id}/schedstat`, "utf8").split(" ")[0]);
    return readdirSync(`/proc/${pid}/task`).map(nanoseconds).reduce((a, b) => a + b) / 1e9;
}

trial("every driver, with both controllers subscribed to everything and a browser on the dashboard", async home => {
    const { box, devices, phones } = await startEverything(home);
    const { pid } = box.process;
    await signedInBrowser(box);
    await sleep(20_000);  // the announcements and the first scan of the network are over

    const [before, spent] = [usage(pid), secondsSpent(pid)];
    await sleep(seconds * 1000);
    const { sleeps, megabytes, threads, descriptors } = usage(pid);
    console.log(`idle for ${seconds} s: ${((sleeps - before.sleeps) / seconds).toFixed(1)} wake-ups a second, ` +
        `${((100 * (secondsSpent(pid) - spent)) / seconds).toFixed(2)} % of a core, RssAnon ${megabytes.toFixed(1)} MB, ` +
        `${threads} threads, ${descriptors} descriptors`);

    const viewer = new Viewer(phones.Porch);
    await viewer.start({ decodes: "pictures" });
    await viewer.sees(1);
    await Promise.all(devices.map(device => device.fail("stall")));
    await sleep(10_000);  // most are in the middle of a poll by then
    console.log(`a stop during a live view, while all devices stall: ${(await timed(() => box.stop())).toFixed(0)} ms`);
});
