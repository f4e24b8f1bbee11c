// Virtual switches also appear in Matter: with the same state in both homes, and under permanent numbers.

import { assert, eventually, trial } from "../trial.mjs";
import { mosquitto } from "../trial/mosquitto.mjs";

const [one, two, three] = ["One", "Two", "Three"].map(name => ({ id: name.toLowerCase(), name, kind: "switch" }));

async function mirroring(home, devices) {
    const box = home.box();
    box.save("bridge/accounts.json", { virtual: devices });
    box.save("bridge/matter.json", { drivers: ["virtual"] });
    await box.start("-bridge");
    await box.logged(new RegExp(`matter: ${devices.length} bridged devices from \\[virtual\\]`));
    return box;
}

trial("three switches are the same in both homes, and keep their endpoints", async home => {
    const box = await mirroring(home, [one, two, three]);
    const [phone, hub] = await Promise.all([home.homekit(box), home.matter(box)]);
    const endpoints = [1000, 1050, 1051];
    const switches = [];
    for (const [index, { name }] of [one, two, three].entries()) {
        assert.equal(await hub.find(name), endpoints[index]);
        switches.push(await phone.find(name, "on"));
    }
    const about = "BridgedDeviceBasicInformation";
    assert.equal(await hub.read(1000, about, "uniqueId"), "91b1468dc4c4d7c05b44921dd480d25b");

    // Each side's subscribers are told of the other side's changes.
    await switches[0].subscribe();
    await hub.subscribe(1050, "OnOff", "onOff");
    await hub.invoke(1000, "OnOff", "on");
    await switches[0].event(true);
    await switches[1].write(true);
    await hub.reported({ endpoint: 1050, attribute: "onOff", value: true });

    const random = count => Math.floor(Math.random() * count);
    const hundredTimes = async act => {
        for (let i = 0; i < 100; i++) await act(random(3));
    };
    await Promise.all([
        hundredTimes(which => hub.invoke(endpoints[which], "OnOff", "toggle")),
        hundredTimes(which => switches[which].write(random(2) === 1)),
    ]);
    for (const [index, endpoint] of endpoints.entries()) {
        await eventually(async () => (await switches[index].read()) === (await hub.read(endpoint, "OnOff", "onOff")));
    }

    // A driver that can't save refuses the write, and Matter goes back to the old state.
    await switches[2].write(false);
    await hub.becomes(1051, "OnOff", "onOff", false);
    const writable = await box.readOnly();
    await hub.invoke(1051, "OnOff", "on");
    await box.logged(/matter endpoint 1051: turning on: /);
    await hub.becomes(1051, "OnOff", "onOff", false);
    await writable();

    await box.stop();
    box.save("bridge/accounts.json", { virtual: [one, three, { id: "four", name: "Four", kind: "outlet" }] });
    await box.restart();
    assert.deepEqual([await hub.find("One"), await hub.find("Three"), await hub.find("Four")], [1000, 1051, 1052]);
    await assert.rejects(hub.read(1050, "OnOff", "onOff"), { status: "UnsupportedEndpoint" });
});

trial("at a restart no hub is told that the devices are gone", async home => {
    const box = await mirroring(home, [one]);
    const hub = await home.matter(box);
    await hub.subscribe(1, "Descriptor", "partsList");
    await hub.reported({ attribute: "partsList" });
    await box.logged(/state saved: 1 subscriptions/);
    await box.restart();
    const resumed = await hub.reported({ attribute: "partsList" });
    assert(resumed.value.includes(1000), `the parts are ${resumed.value}`);
});

trial("after a restart a hub hears only what has changed meanwhile", async home => {
    const broker = home.host("broker");
    await mosquitto(broker);
    const publish = (topic, text, ...flags) => broker.run(["mosquitto_pub", "-t", topic, "-m", text, ...flags]);
    const things = [["Stairs", "motion"], ["Cellar", "temperature"], ["Gate", "contact"]]
        .map(([name, type]) => ({ id: name, name, type, get: name }));
    const box = home.box();
    box.save("bridge/accounts.json", { mqtt: [{ id: "b", host: `${broker.address}:1883`, things }] });
    box.save("bridge/matter.json", { drivers: ["mqtt"] });
    await box.start("-bridge");
    const hub = await home.matter(box);
    const [stairs, cellar, gate] = await Promise.all(things.map(({ name }) => hub.find(name)));
    await publish("Stairs", "true");  // these two speak only when something changes
    await publish("Cellar", "12");
    await publish("Gate", "false", "-r");
    await hub.becomes(stairs, "OccupancySensing", "occupancy", { occupied: true });
    await hub.becomes(cellar, "TemperatureMeasurement", "measuredValue", 1200);
    await hub.becomes(gate, "BooleanState", "stateValue", true);
    await hub.subscribe("*", "*", "*");
    await box.logged(/state saved: 1 subscriptions/);

    await box.stop();
    await publish("Gate", "true", "-r");
    const first = hub.peer.messages.length;
    await box.start("-bridge");
    await hub.reported({ endpoint: gate, attribute: "stateValue", value: false });
    const told = (endpoint, attribute) => hub.peer.messages.slice(first)
        .filter(one => one.reported && one.endpoint === endpoint && one.attribute === attribute).map(({ value }) => value);
    assert.deepEqual(told(gate, "stateValue"), [false]);
    assert.deepEqual(told(stairs, "occupancy"), [{ occupied: true }]);
    assert.deepEqual(told(cellar, "measuredValue"), [1200]);
    for (const one of [stairs, cellar, gate]) assert.deepEqual(told(one, "reachable"), [true]);
});

trial("a faulty choice of drivers costs only the mirror", async home => {
    const box = home.box();
    box.save("bridge/matter.json", { drivers: ["reolink"] });
    await box.start("-bridge");
    await box.logged(/matter bridge: matter.json: no driver "reolink"; the bridged devices aren't in Matter/);
    await box.logged(/HomeKit bridge on TCP port/);
});

trial("after a typo in the choice of drivers, the devices stay unreachable and the rest works", async home => {
    const box = await mirroring(home, [one]);
    const hub = await home.matter(box);
    await box.stop();
    box.save("bridge/matter.json", { drivers: ["virtual", "vitrual"] });
    await box.restart();
    await box.logged(/no driver "vitrual"; the bridged devices are unreachable until that is fixed/);
    assert.equal(await hub.read(1000, "BridgedDeviceBasicInformation", "reachable"), false);
    assert.equal(await hub.read(102, "OnOff", "onOff"), false);
});
