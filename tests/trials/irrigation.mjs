// Watering by the weather: the commands that reach a Rain Bird, and its file on the page.

import { existsSync, statSync } from "node:fs";
import { join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { visit } from "../trial/driver.mjs";
import { pageOf } from "../trial/page.mjs";
import { policy, startController, startGarden } from "../trial/rainbird.mjs";

const backup = "bridge/irrigation-0123456789ABCDEF-original.json";
const writesOf = (days, minutes, starts = "012CFFFF") =>
    ["210060FFFFFFFFFFFFFFFF", `210010${days}0203016400`, `21008000${minutes}0000000000${minutes}00000000`, `210060${starts}FFFFFFFF`];

async function july(home) {
    const garden = await startGarden(home, "july");
    const { box, controller } = garden;
    const { pages } = await controller.state();

    // Each of these stops any change.
    const usual = { running: null, serial: controller.account.serial, model: 5, pages };
    for (const [state, weather, line] of [
        [{}, { status: 500 }, /^irrigation: weather: HTTP 500; the controller keeps its last schedule$/],
        [{ serial: "00000000000000FF" }, {}, /is now serial 00000000000000FF, not 0123456789ABCDEF; not using it; the controller keeps/],
        [{ model: 10 }, {}, /only verified on the ESP-TM2 model 0005, not 000A/],
    ]) {
        await controller.set({ ...usual, ...state });
        assert.match((await garden.check(weather)).at(-1), line);
        assert.deepEqual(await controller.changes(), []);
    }

    await controller.set(usual);
    assert.deepEqual(await garden.check({ rain: 6 }), [
        "irrigation: forecast ET0 8.00 mm/day, next-24h rain at >=50% 6.00 mm; rain delay true",
        "irrigation: the controller's clock is 47007h28m52s off; setting it to 2026-07-14T20:34:59-07:00",
        "irrigation: controller clock set and read back",
        "irrigation: program A target: days 54, start 05:00, no evening start, zones 1 and 2 40 min each, budget 100%",
        "irrigation: program A written and read back",
        "irrigation: one-day rain delay set and read back",
    ]);
    assert.deepEqual(await controller.changes(), ["130E77EA", "1114223B", ...writesOf("54", "28"), "370001"]);
    assert.deepEqual(box.load(backup), pages);
    assert.equal(statSync(join(box.dir, backup)).mode & 0o777, 0o600);

    await controller.set({ delay: 3 });
    assert.deepEqual((await garden.check({ rain: 6 })).slice(1), [
        "irrigation: the schedule already matches", "irrigation: rain delay of 3 days left as it is",
    ]);
    for (const [state, line] of [
        [{ pages: { ...pages, 61: "a000610168ffffffffffff" } }, /program B or C has a start/],
        [{ pages, running: { zone: 2, seconds: 60 } }, /^irrigation: water is running; the schedule waits for the next check$/],
    ]) {
        await controller.set(state);
        assert.match((await garden.check()).at(-1), line);
    }
    assert.deepEqual(await controller.changes(), []);
}

async function season(home, name, options, writes) {
    const garden = await startGarden(home, name, options);
    await garden.check();
    assert.deepEqual((await garden.controller.changes()).slice(2), writes);
}

async function dryRun(home) {
    const garden = await startGarden(home, "dry", { dry_run: true });
    const lines = await garden.check({ rain: 6 });
    assert.match(lines.join("\n"), /^irrigation \(dry run\): forecast.*\n.*clock is.*\n.*target: days 54.*\n.*would set a one-day rain delay$/);
    assert.deepEqual(await garden.controller.changes(), []);
    assert(!existsSync(join(garden.box.dir, backup)));
}

trial("the program follows the season, and a dry run changes nothing", home => Promise.all([
    july(home),
    // In UTC it is already May.
    season(home, "april", { day: "2026-05-01" }, writesOf("44", "3C")),
    season(home, "january", { day: "2027-01-15", evening_start_minute: 1200 }, writesOf("40", "5A", "012C04B0")),
    dryRun(home),
]));

trial("the policy is written on the page, and counts from the next start", async home => {
    const box = home.box();
    box.save("bridge/accounts.json", { rainbird: [(await startController(home, "Lawn")).account] });
    await box.start("-bridge");
    const page = await visit(box, "/files/irrigation.json");
    assert.match(page.text, /Without it, the helper never changes a schedule/);
    const form = Object.fromEntries(Object.entries({ ...policy, dry_run: 1 }).map(([name, value]) => [`f.${name}`, value]));
    const save = async more => {
        const url = `${pageOf(box)}/files/irrigation.json`;
        return (await home.host("laptop").fetch(url, { form: { ...form, action: "form", ...more }, follow: true })).text;
    };
    assert.match(await save({ "f.latitude": 48 }), /irrigation.json: irrigation: the location must be in the Las Vegas valley/);
    assert.match(await save({ "f.timezone": "Mars/Olympus" }), /irrigation.json: .*Mars\/Olympus/);
    assert(!existsSync(join(box.dir, "bridge/irrigation.json")));
    assert.match(await save(), /Saved. Restart the helper to use it./);
    assert.deepEqual(box.load("bridge/irrigation.json"), { ...policy, dry_run: true });
    assert.deepEqual(box.process.lines.filter(line => / irrigation: /.test(line)), []);

    await box.restart();
    await box.logged(/irrigation: Rain Bird 0123456789ABCDEF, checks at minute 35 of each hour \(America\/Los_Angeles\), dry run$/);
});
