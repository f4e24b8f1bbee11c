// An independent HomeKit controller starts and stops zones of Rain Bird controllers.

import { statSync } from "node:fs";
import { join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { startController } from "../trial/rainbird.mjs";

async function valveOf(phone, accessory, zone) {
    const kinds = ["active", "in-use", "set-duration", "remaining-duration"];
    const [active, inUse, duration, remaining] = await Promise.all(kinds.map(kind => phone.find(accessory, kind, `Zone ${zone}`)));
    return { active, inUse, duration, remaining };
}

async function stacking(phone, lawn) {
    const [one, two, three, four] = await Promise.all([1, 2, 3, 4].map(zone => valveOf(phone, "Lawn", zone)));
    for (const { inUse } of [one, three, four]) await inUse.subscribe();
    const write = async (valve, value, sip) => {
        await valve.active.write(value);
        await lawn.fake.heard({ sip });
    };
    await one.duration.write(61);
    await write(one, 1, "4B000102");
    await one.inUse.event(1);
    await one.remaining.becomes(120);
    await write(two, 1, "4B000205");
    await write(three, 1, "4B000305");

    // A zone that was stopped while it waited is skipped.
    await two.active.write(0);
    await write(one, 0, "4200");
    await three.inUse.event(1);
    await two.active.becomes(0);

    await lawn.set({ running: { zone: 4, seconds: 77 } });  // by hand
    await four.inUse.event(1);
    await three.inUse.event(0);
    await four.remaining.becomes(77);

    // A start isn't repeated if its answer is lost.
    await lawn.fake.ask("drop", "4B");
    await one.active.write(1);
    await phone.box.logged(/rainbird: zone 1: rainbird: unreachable/);
    assert.deepEqual(await lawn.changes(), ["4B000102", "4B000205", "4B000305", "4200", "4200", "4B000102"]);
}

async function queueing(phone, beds) {
    const [one, two] = await Promise.all([1, 2].map(zone => valveOf(phone, "Beds", zone)));
    const [active, fault] = await Promise.all(["active", "status-fault"].map(kind => phone.find("Beds", kind, "CF")));
    await one.active.write(1);
    await one.remaining.becomes(300);
    await two.active.write(1);
    await phone.box.logged(/Home queued zone 2 for 5 min behind zone 1/);
    await active.write(0);
    await active.becomes(1);
    assert.deepEqual(await beds.changes(), ["39000105"]);

    await beds.fake.ask("finish");
    await two.inUse.becomes(1);
    await fault.subscribe();
    await beds.set({ watering: false });
    await fault.event(1);
    await assert.rejects(one.active.write(1), { status: -70403 });
    await two.active.write(0);
    await two.inUse.becomes(0);
    assert.deepEqual(await beds.changes(), ["39000205", "4200", "40"]);
}

trial("zones water one after the other, at a controller that stacks them and at one that doesn't", async home => {
    const [lawn, beds] = await Promise.all([
        startController(home, "Lawn"),
        startController(home, "Beds", { serial: "00000000000000B2", supports: [0x3b] }),
    ]);
    const box = home.box({ hurry: true });
    box.save("bridge/accounts.json", { rainbird: [lawn.account, beds.account] });
    const written = () => statSync(join(box.dir, "bridge/accounts.json")).mtimeMs;
    const saved = written();
    await box.start("-bridge");
    const phone = await home.homekit(box);
    await Promise.all([stacking(phone, lawn), queueing(phone, beds)]);
    assert.equal(written(), saved);

    // Home was told that the write succeeded, so the command is still sent at the stop.
    await (await valveOf(phone, "Lawn", 2)).active.write(1);
    await (await valveOf(phone, "Lawn", 4)).active.write(0);
    await box.stop();
    assert.deepEqual((await lawn.changes()).sort(), ["4200", "4B000205"]);
});
