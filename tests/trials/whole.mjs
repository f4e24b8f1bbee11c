// One home with every driver, in which random things go wrong. Each device fails once. Run by hand, it goes on
// for MINUTES from the environment, and another SEED gives other faults:
//
//     MINUTES=60 SEED=2 tests/lan new tests/peers/node tests/trials/whole.mjs build/race/tarnwel-server

import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

import { assert, eventually, trial } from "../trial.mjs";
import { Viewer } from "../trial/camera.mjs";
import { layouts } from "../trial/driver.mjs";
import { failures, startEverything } from "../trial/everything.mjs";
import { pageOf, password, signedInBrowser, signIn } from "../trial/page.mjs";
import { usage } from "../trial/usage.mjs";

const minutes = Number(process.env.MINUTES ?? 0);
const seed = Number(process.env.SEED ?? 1);
const maxGrowth = 4;  // megabytes
const maxStop = 15_000;  // milliseconds, on a busy machine; bench/whole/run tells the real figure

const tell = text => console.log(`${(performance.now() / 1000).toFixed(0).padStart(4)} s  ${text}`);

let drawn = seed;
function random(count) {
    drawn = (Math.imul(drawn, 1664525) + 1013904223) >>> 0;
    return Math.floor((drawn / 2 ** 32) * count);
}

const shuffled = list => list.map(one => [random(1e9), one]).sort(([a], [b]) => a - b).map(([, one]) => one);
const all = (list, act) => Promise.all(list.map(act));

// A small disk for the box's state. Mount it before the box's host is made.
function mountDisk(home) {
    const dir = join(home.folder, "box");
    const ballast = join(dir, "ballast");
    mkdirSync(dir);
    execFileSync("mount", ["-t", "tmpfs", "-o", "size=8m,mode=700", "disk", dir]);
    home.atEnd(() => execFileSync("umount", ["--lazy", dir]));
    return {
        fill: () => assert.throws(() => writeFileSync(ballast, Buffer.alloc(8 << 20)), { code: "ENOSPC" }),
        free: () => rmSync(ballast),
        wipe: () => readdirSync(dir).forEach(name => rmSync(join(dir, name), { recursive: true })),
    };
}

// The box's calendar: see tests/hurry.
function makeCalendar(home) {
    const file = join(home.folder, "calendar");
    writeFileSync(file, new Int32Array(1));
    return { file, shift: seconds => writeFileSync(file, Int32Array.of(seconds), { flag: "r+" }) };
}

// Writes by Matter, and waits until subscribers in both HomeKit and Matter are told.
async function switchInBothHomes({ hub, phones }) {
    const [endpoint, on] = await Promise.all([hub.find("Guests"), phones.main.find("Guests", "on")]);
    const [value, before] = [!(await on.read()), on.events.length];
    const first = hub.peer.messages.length;
    await hub.invoke(endpoint, "OnOff", value ? "on" : "off");
    await phones.main.peer.until("the switch's event", () => on.events.slice(before).find(one => one === value));
    await hub.peer.until("the switch's report", () => hub.peer.messages.slice(first).find(said => said.reported && said.endpoint === endpoint));
}

// Begins a new live view. A box with faster timers ends a view after a second's silence, which a busy machine
// may cause.
function watch(viewer) {
    return eventually(async () => {
        await viewer.end().catch(() => {});
        await viewer.start({ decodes: "pictures" });
        return Promise.race([viewer.sees(3), sleep(15_000, false, { ref: false })]);
    });
}

// Some devices fail during a live view. The others must keep working, and at the end all must work again.
async function round(whole, struck, { name, begin, end }) {
    const { devices, viewer } = whole;
    const plan = struck.map(device => ({ device, how: failures[random(failures.length)] }));
    const lasting = 4000 + random(4000);
    if (name) tell(`${name}; ${plan.map(({ device, how }) => `${device.name}: ${how}`).join(", ")}`);
    await watch(viewer);

    await all(plan, ({ device, how }) => device.fail(how));
    await begin?.();
    await Promise.all([all(devices.filter(({ failure }) => !failure), device => device.works()), sleep(lasting)]);
    if (!struck.some(device => device.name === "reolink")) await watch(viewer);
    await viewer.end().catch(() => {});  // it may be over already

    await end?.();
    await all(struck, device => device.heal());
    await Promise.all([all(struck, device => device.works()), switchInBothHomes(whole)]);
}

// Polls come and go, so this gives the highest values of a second.
async function usualUsage(pid) {
    const samples = [];
    while (samples.length < 20) samples.push(await sleep(50).then(() => usage(pid)));
    return Object.fromEntries(Object.keys(samples[0]).map(key => [key, Math.max(...samples.map(sample => sample[key]))]));
}

const inWords = ({ threads, descriptors, megabytes }) => `${threads} threads, ${descriptors} descriptors, ${megabytes.toFixed(1)} MB`;

function backAt(before, pid) {
    const sanitized = /^VmSize:\s+\d{10}/m.test(readFileSync(`/proc/${pid}/status`, "utf8"));  // sanitizers free memory late
    return eventually(() => {
        const now = usage(pid);
        const level = now.threads <= before.threads && now.descriptors <= before.descriptors;
        assert(level && (sanitized || now.megabytes <= before.megabytes + maxGrowth), `${inWords(before)} have become ${inWords(now)}`);
        return now;
    });
}

// Gets every page that can be reached by links from the dashboard, by its path.
async function allPages(box, page) {
    const pages = new Map(["/", "/logs.txt", "/healthz"].map(path => [path]));
    for (const path of pages.keys()) {
        const answer = await page.request.get(pageOf(box) + path);
        assert(answer.ok(), `${path}: status ${answer.status()}`);
        pages.set(path, await answer.text());
        for (const [, link] of pages.get(path).matchAll(/ (?:href|hx-get)="(\/(?!static\/)[^"#?]*)/g)) {
            if (!pages.has(link)) pages.set(link);
        }
    }
    return pages;
}

async function demoPages(box) {
    const site = join(box.host.home.folder, "demo");
    await box.run(["demo", "-out", site]);
    const names = readdirSync(site, { recursive: true }).filter(name => name.endsWith(".html"));
    return names.map(name => [`the demo's ${name}`, readFileSync(join(site, name), "utf8")]);
}

// `texts` are pairs of a place and its text.
function assertNoSecrets({ devices }, texts) {
    const secrets = [password, ...devices.flatMap(device => device.secrets)];
    const forms = secrets.flatMap(secret => [secret, encodeURIComponent(secret), secret.replaceAll("&", "&amp;")]);
    assert.deepEqual(texts.flatMap(([place, text]) => forms.filter(form => text.includes(form)).map(form => `${form} in ${place}`)), []);
}

// The accessories' ids at the controllers. Reading them proves that they are still paired.
async function ids({ phones, hub }) {
    const endpoints = hub.readAll("*", "BridgedDeviceBasicInformation", "uniqueId");
    return Promise.all([endpoints.then(list => list.map(({ endpoint, value }) => `${endpoint} ${value}`)), ...Object.values(phones).map(layouts)]);
}

// Restarts the program, which stays the same process. Gives the earlier lines of its log.
async function restartByPage({ box, phones, hub }, page) {
    const before = box.process.lines.splice(0);
    assert.match(await (await page.request.post(`${pageOf(box)}/restart`)).text(), /Restarting/);
    await Promise.all([box.logged(/paired; serving/), box.logged(/HomeKit bridge on TCP port/)]);
    for (const controller of [hub, ...Object.values(phones)]) controller.hangUp();
    return before;
}

trial("a home with everything in it gets over every fault", async home => {
    tell(`seed ${seed}`);
    const [disk, calendar] = [mountDisk(home), makeCalendar(home)];
    const whole = await startEverything(home, { hurry: true, env: { HURRY_TCP: "1", CALENDAR_SHIFT: calendar.file } });
    const { box, devices } = whole;
    const { pid } = box.process;
    whole.viewer = new Viewer(whole.phones.Porch);
    const [page, known] = await Promise.all([signedInBrowser(box), ids(whole)]);
    tell("all are paired");

    await round(whole, [], {});  // memory that is taken at the first use is no leak
    const before = await usualUsage(pid);
    tell(inWords(before));

    // The clouds send new tokens exactly when they can't be saved.
    const clouds = devices.filter(({ name }) => ["flo", "ring", "simplisafe"].includes(name));
    const fullDisk = { name: "the disk is full", begin: () => (disk.fill(), all(clouds, ({ fake }) => fake.ask("expire"))), end: disk.free };
    const clockStep = seconds => ({ name: `the clock steps by ${seconds} s`, begin: () => calendar.shift(seconds), end: () => calendar.shift(0) });
    const until = performance.now() + minutes * 60_000;
    do {
        const order = shuffled(devices);
        await round(whole, order.splice(0, order.length / 2), clockStep(random(2 * 86400) - 86400));
        await round(whole, order, fullDisk);
    } while (performance.now() < until);
    tell(inWords(await backAt(before, pid)));
    assert.deepEqual(page.problems, []);

    await page.request.post(`${pageOf(box)}/login`, { form: { password } });  // a session ends after an hour
    const texts = [...await allPages(box, page), ...await demoPages(box)];
    tell(`${texts.length} pages are read; a restart`);
    const logs = [await restartByPage(whole, page), box.process.lines];
    const [afterRestart] = await Promise.all([ids(whole), all(clouds, device => device.works())]);
    assert.deepEqual(afterRestart, known);
    const snapshot = await (await page.request.post(`${pageOf(box)}/snapshot/download`, { form: { password } })).body();

    await all(devices, device => device.fail("stall"));
    await sleep(1000 + random(2000));
    const begun = performance.now();
    await box.stop();
    const took = performance.now() - begun;
    tell(`stopped in ${took.toFixed(0)} ms while all devices stall`);
    assert(took < maxStop);
    await all(devices, device => device.heal());

    disk.wipe();
    await box.restart();
    await signIn(box, home.host("laptop"));
    await page.request.post(`${pageOf(box)}/login`, { form: { password } });
    const file = { name: "snapshot.json", mimeType: "application/json", buffer: snapshot };
    assert((await page.request.post(`${pageOf(box)}/snapshot/restore`, { multipart: { file, password } })).ok());
    logs.push(await restartByPage(whole, page), box.process.lines);
    assert.deepEqual(await ids(whole), known);
    tell("the snapshot is restored");

    assertNoSecrets(whole, [...texts, ["the log", logs.flat().join("\n")]]);
});
