// Ring's alarm and lighting bridge, controlled by an independent HomeKit controller.

import { assert, eventually, trial } from "../trial.mjs";
import { assertKeptSecret, noResponse, received } from "../trial/driver.mjs";
import { hub, hubDevice, hubItem, panel, place, startRing } from "../trial/ring.mjs";

const active = { alarmStatus: "active" };
const wet = { faulted: true };

// The name, the type, the hub's next report, and the values in Home before and after it, by their types.
const everyKind = [
    ["Window", "sensor.contact", { faulted: true, batteryLevel: 19.9, batteryStatus: "low" }, { "6A": [0, 1], 68: [100, 19], 79: [0, 1] }],
    ["Hall", "sensor.motion", { faulted: true, tamperStatus: "tamper" }, { 22: [0, 1], 77: [0, 1] }],
    ["Cellar", "sensor.flood-freeze", { flood: wet, freeze: wet }, { 70: [0, 1], 71: [0, 1] }],
    ["Pipe", "sensor.freeze", wet, { 71: [0, 1] }],
    ["Room", "sensor.temperature", { celsius: 18.5, parentZid: "z-Heating" }, { 11: [0, 18.5] }],
    ["Smoke", "alarm.smoke", active, { 76: [0, 1] }],
    ["Gas", "alarm.co", active, { 69: [0, 1] }],
    ["Listener", "listener.smoke-co", { smoke: active, co: active }, { 76: [0, 1], 69: [0, 1] }],
    ["Lock", "lock.zwave", { locked: "locked" }, { "1D": [3, 1], "1E": [0, 1] }],
    ["Plug", "switch", { on: true }, { 25: [0, 1] }],
    ["Lamp", "switch.multilevel", { on: true, level: 0.456 }, { 25: [0, 1], 8: [100, 46] }],
    ["Mains", "valve.water", { valveState: "open" }, { B0: [0, 1], D2: [0, 1] }],
    ["Heating", "temperature-control.thermostat", { mode: "heat", setPoint: 21 }, { F: [0, 1], 33: [0, 1], 11: [0, 18.5], 35: [10, 21] }],
    ["Alarm", "security-panel", { mode: "some" }, { 66: [3, 0], 67: [3, 0] }],
    ["Path", "switch.beams", { on: true }, { 25: [0, 1] }],
    ["Drive", "switch.multilevel.beams", { level: 0.3, motionStatus: "faulted" }, { 8: [100, 30], 22: [0, 1] }],
];

const command = (commandType, data = {}) => ({ command: { v1: [{ commandType, data }] } });
const setting = fields => ({ device: { v1: fields } });

// The name, the type, the value, and the command with its hub.
const writes = [
    ["Lock", "1E", 0, command("lock.unlock")],
    ["Plug", "25", false, setting({ on: false })],
    ["Lamp", "8", 7, setting({ level: 0.07 })],
    ["Mains", "B0", 0, command("valve.close")],
    ["Heating", "33", 2, setting({ mode: "cool" })],
    ["Heating", "35", 19.5, setting({ setPoint: 19.5 })],
    ["Path", "25", false, command("light-mode.set", { lightMode: "default" }), "bridge"],
];

const characteristicsOf = (all, name) => all.find(accessory => accessory.name === name).services.flatMap(service => service.characteristics);

trial("a device of every kind is found, follows its document and takes commands", async home => {
    const devices = everyKind.map(([name, type]) => hubDevice(name, type, type.endsWith("beams") && { motionStatus: "clear" }));
    const hubs = [
        { uuid: hub, kind: "base_station_k1", devices: devices.slice(0, -2) },
        { uuid: "bridge", kind: "beams_bridge_v1", devices: devices.slice(-2) },
    ];
    const { fake, account } = await startRing(home, { locations: { [place]: { hubs } } });
    const box = home.box();
    box.save("bridge/accounts.json", { ring: [account()] });
    await box.command(["ring", "devices"]);
    await fake.heard({ hungUp: place });
    await box.start("-bridge");
    await fake.heard({ hub: { msg: { dst: "bridge" } } });
    const phone = await home.homekit(box);

    async function assertShown(when) {
        const all = await phone.accessories();
        for (const [name, , , values] of everyKind) {
            for (const [type, wanted] of Object.entries(values)) {
                assert.equal(Number(characteristicsOf(all, name).find(one => one.type === type).value), wanted[when], `${name}'s ${type}`);
            }
        }
        return true;
    }
    await assertShown(0);
    await fake.ask("report", JSON.stringify(Object.fromEntries(everyKind.map(([name, , fields]) => [`z-${name}`, fields]))));
    await eventually(() => assertShown(1));

    for (const [name, type, value, sent, dst = hub] of writes) {
        await (await phone.find(name, type)).write(value);
        const { msg } = (await fake.heard({ hub: { msg: { msg: "DeviceInfoSet" } } })).hub;
        assert.deepEqual([msg.dst, msg.body], [dst, [{ zid: `z-${name}`, ...sent }]]);
    }
});

async function alarm(home, { before = () => {}, ...options }) {
    const ring = await startRing(home, { devices: [panel] });
    const box = home.box(options);
    box.save("bridge/accounts.json", { ring: [ring.account(hubItem("security-panel", panel))] });
    await before(ring.fake);
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const [current, target, fault] = [await phone.find("Alarm", "66"), await phone.find("Alarm", "67"), await phone.find("Alarm", "77")];
    return { ...ring, box, current, target, fault };
}

trial("the alarm is armed and goes off, and a hub whose packets are lost shows as a fault", async home => {
    const { host, fake, box, current, target, fault } = await alarm(home, { hurry: true });
    await fake.heard({ hub: { msg: { msg: "DeviceInfoDocGetList", dst: hub, seq: 1 } } });
    for (const one of [current, target, fault]) await one.subscribe();

    await target.write(1);
    const body = [{ zid: panel.zid, ...command("security-panel.switch-mode", { mode: "all", bypass: [] }) }];
    assert.deepEqual((await fake.heard({ hub: Boolean })).hub,
        { channel: "message", msg: { msg: "DeviceInfoSet", datatype: "DeviceInfoSetType", dst: hub, body, seq: 2 } });
    await current.event(1);

    const report = fields => fake.ask("report", JSON.stringify({ [panel.zid]: fields }));
    await report({ mode: "some" });
    await target.event(0);
    await fake.ask("chatter", 50, 0.2);
    await report({ alarmInfo: { state: "fire-alarm" } });
    await current.event(4);
    assert.deepEqual([current.events, fault.events], [[1, 0, 4], []]);

    host.unplug();
    await fault.event(1);
    await box.logged(/ring location place-1: .*: connection timed out/);
    await assert.rejects(target.write(3), noResponse);
    await report({ mode: "none", alarmInfo: null });
    host.plug();
    await current.event(3);
    await fault.event(0);
    assert(!(await received(fake, "request")).some(({ path }) => path.endsWith("ring_devices")), "hubs alone need no polls");
});

trial("a command that Home was told has failed isn't carried out when the network is back", async home => {
    const { host, fake, target } = await alarm(home, { hurry: true, env: { HURRY_TCP: "1" } });
    await target.becomes(3);
    host.unplug();
    await assert.rejects(target.write(0), noResponse);
    host.plug();
    await eventually(() => target.write(1).then(() => true));
    const modes = (await received(fake, "hub")).filter(({ msg }) => msg.msg === "DeviceInfoSet").map(({ msg }) => msg.body[0].command.v1[0].data.mode);
    assert.deepEqual(modes, ["all"]);
});

trial("a hub that can't be reached from the start is a fault too, and no failure tells the ticket", async home => {
    const before = fake => fake.ask("answer", "/ws", 403, "always");
    const { fake, box, secrets, target, fault } = await alarm(home, { hurry: true, before });
    await box.next(/ring location place-1: ws: handshake: 403/);
    await fault.becomes(1);
    await assert.rejects(target.write(1), noResponse);

    await fault.subscribe();
    await fake.ask("resume");
    await fault.event(0);
    await fake.ask("frame", JSON.stringify({ channel: "message", msg: { datatype: "HubDisconnectionEventType" } }));
    await box.next(/ring location place-1: ring: hub disconnected/);
    await fault.event(1);
    for (const secret of secrets) await assertKeptSecret(box, secret);
});
