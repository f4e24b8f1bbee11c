// A virtual outlet keeps its state and its delay through power cuts and with a read-only disk.

import { assert, eventually, trial } from "../trial.mjs";

const states = "bridge/virtual-state.json";

function withOutlet(home, seconds, options) {
    const box = home.box(options);
    box.save("bridge/accounts.json", { virtual: [{ id: "fan", name: "Fan", kind: "outlet", auto_off_seconds: seconds }] });
    return box;
}

trial("a delay survives power cuts, and ends", async home => {
    const box = withOutlet(home, 3600, { hurry: true });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const on = await phone.find("Fan", "on");
    const inUse = await phone.find("Fan", "outlet-in-use");
    await on.write(true);
    await box.kill();
    const saved = box.load(states);

    await box.restart();
    assert.deepEqual([await on.read(), await inUse.read()], [true, true]);
    await box.kill();
    assert.deepEqual(box.load(states), saved);

    // This time the power comes back only after the end of the delay.
    box.save(states, { devices: { fan: { ...saved.devices.fan, off_at: "2020-01-01T00:00:00Z" } } });
    await box.restart();
    await eventually(() => !box.load(states).devices.fan);
    await on.becomes(false);
    await inUse.becomes(false);
});

trial("nothing is written while it can't be saved, but the delay ends in time", async home => {
    const box = withOutlet(home, 50, { hurry: true });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const on = await phone.find("Fan", "on");
    await on.subscribe();
    await on.write(true);

    const makeWritable = await box.readOnly();
    await on.event(false);
    await box.logged(/virtual: Fan: .*; saved as soon as the disk works/);
    await assert.rejects(on.write(true), { status: -70402 });
    assert.equal(await on.read(), false);

    await makeWritable();
    await eventually(() => !box.load(states).devices.fan);
});

trial("what a Matter hub was answered survives a power cut", async home => {
    const names = ["Night", "Guests", "Party", "Holiday"];
    const box = home.box();
    box.save("bridge/accounts.json", { virtual: names.map(name => ({ id: name, name, kind: "switch" })) });
    box.save("bridge/matter.json", { drivers: ["virtual"] });
    await box.start("-bridge");
    const hub = await home.matter(box);
    for (const name of names) await hub.invoke(await hub.find(name), "OnOff", "on");
    await box.kill();
    assert.deepEqual(Object.keys(box.load(states).devices), names.toSorted());
});
