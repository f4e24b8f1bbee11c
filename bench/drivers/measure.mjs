// See `run` beside it.

import { statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

import { trial } from "../../tests/trial.mjs";
import { matches } from "../../tests/trial/process.mjs";
import { controllerOf, median, several, timed, usage } from "../measure.mjs";
import { drivers } from "./table.mjs";

const named = process.argv.slice(3);
const rows = Object.entries(drivers).map(([name, row]) => ({ name, ...row }));
const chosen = rows.filter(({ name }) => named.length === 0 || named.includes(name));

const now = () => Number(process.hrtime.bigint()) / 1e6;  // the fakes' clock

// Prepares a box with `count` devices of the driver, and one fake for all of them.
async function setUp(home, { name, words = [], record, start }, { count = 1, others = {}, hurry = false } = {}) {
    const host = home.host(name);
    const { fake, saved } = start
        ? await start(home, count)
        : { fake: await host.fake(name, ...words), saved: several(count, n => record(host.address, n)) };
    // Same setting as the service's. Otherwise the threads' caches of freed memory grow for hours, which looks
    // like a leak.
    const box = home.box({ host: `box-${name}`, hurry, env: { GLIBC_TUNABLES: "glibc.malloc.tcache_count=0" } });
    box.save("bridge/accounts.json", { ...others, [name]: saved });
    return { box, fake };
}

async function timeWrites(home, driver, others) {
    const { find, values, heard } = driver.write;
    const { box, fake } = await setUp(home, driver, { others });
    const start = await timed(() => box.start("-bridge"));
    const phone = await home.homekit(box);
    const { id, description } = await phone.find(...find);
    const plainId = description.perms.includes("pr") ? id : (await phone.find(find[0], "serial-number")).id;
    const client = controllerOf(phone);

    const [reads, writes] = [[], []];
    for (let round = 0; round < 20; round++) {
        await sleep(70);  // measure both at rest
        reads.push(await timed(() => client.getCharacteristics([plainId])));
        await sleep(70);
        const begun = now();
        await client.setCharacteristics({ [id]: values[round % values.length] });
        writes.push((await fake.heard({ ...heard, at: at => at > begun })).at - begun);
    }
    const [read, write] = [reads, writes].map(median);
    console.log(`started in ${start.toFixed(0)} ms; medians: a read ${read.toFixed(2)} ms, ` +
        `a write ${write.toFixed(2)} ms: ${(write / read).toFixed(2)} times`);
}

const written = chosen.filter(({ write }) => write);
for (const driver of written) trial(`${driver.name}: from a write to the first octet at the device`, home => timeWrites(home, driver));

for (const driver of written.slice(0, 1)) {
    trial(`${driver.name}: the same beside 20 TVs of each kind that are off`, home => {
        const gone = home.host("gone");
        gone.unplug();
        const lists = rows.filter(({ television }) => television).map(({ name, record }) => [name, several(20, n => record(gone.address, n))]);
        return timeWrites(home, driver, Object.fromEntries(lists));
    });
}

// Many devices on a faster clock poll in rounds. The first two rounds fill the heap and don't count.
async function watchPolls(home, driver) {
    const { good, ready, ports, closed = [], meets = 1, devices = 125, settle = 0.5 } = driver.polls;
    const { box, fake } = await setUp(home, driver, { count: devices, hurry: true });
    for (const port of closed) await fake.ask("fail", "refuse", port);
    await box.start("-bridge");

    const readyOnes = () => fake.messages.filter(message => matches(message, ready)).length;
    if (ready) await fake.until(`the start of ${driver.name}`, () => readyOnes() >= devices || undefined);

    const failed = { failed: Boolean, port: ports[0] };
    async function round(command, said, each = 1) {
        await fake.ask(...command, ...ports);
        const first = fake.messages.length;
        const count = () => Math.floor(fake.messages.slice(first).filter(message => matches(message, said)).length / each);
        return fake.until(`a round of ${driver.name}`, () => (count() >= devices ? count() : undefined));
    }
    const pair = async failure => [await round(["fail", failure], failed, meets), await round(["heal"], good)];
    const saved = () => statSync(join(box.dir, "bridge/accounts.json")).mtimeMs;
    const settled = () => sleep(settle * 1000).then(() => ({ ...usage(box.process.pid), saved: saved() }));

    await pair("cut");
    const before = await settled();
    let [polls, failures] = [0, 0];
    for (let turn = 0; polls < 1000; turn++) {
        const [bad, well] = await pair(turn % 2 ? "cut" : "nonsense");
        failures += bad;
        polls += bad + well;
    }
    const after = await settled();
    console.log(`${driver.name}: ${polls} polls of ${devices} devices, ${failures} failed: ` +
        `descriptors ${before.descriptors} to ${after.descriptors}, threads ${before.threads} to ${after.threads}, ` +
        `RssAnon ${before.megabytes.toFixed(1)} to ${after.megabytes.toFixed(1)} MB, ` +
        `accounts.json ${before.saved === after.saved ? "untouched" : "rewritten"}`);
}

trial("a thousand polls of which half fail", home => Promise.all(chosen.filter(({ polls }) => polls).map(driver => watchPolls(home, driver))));

// The first hundred polls at each interval don't count.
async function countHandshakes(home, driver) {
    const { box, fake } = await setUp(home, driver, { count: 50, hurry: true });
    await box.start("-bridge");
    async function during(polls) {
        const first = fake.messages.length;
        const count = said => fake.messages.slice(first).filter(message => matches(message, said)).length;
        await fake.until(`${polls} polls`, () => count(driver.polls.good) >= polls || undefined);
        return `${count({ handshake: Boolean })} TLS handshakes for ${count(driver.polls.good)} polls`;
    }
    for (const [rhythm, command] of Object.entries(driver.handshakes)) {
        await fake.ask(...command);
        await during(100);
        console.log(`${driver.name}, ${rhythm}: ${await during(50)}`);
    }
}

for (const driver of chosen.filter(({ handshakes }) => handshakes)) trial(`${driver.name}: handshakes`, home => countHandshakes(home, driver));
