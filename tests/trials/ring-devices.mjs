// Devices that are polled in Ring's cloud: cameras' lights and sirens, chimes, intercoms and modes.

import { assert, trial } from "../trial.mjs";
import { assertKeptSecret, noResponse, received } from "../trial/driver.mjs";
import { camera, cameraItem, startRing } from "../trial/ring.mjs";

const place = "cabin/1?";  // an id must not change a path
const at = { location_id: place };
const yard = camera(12, "Yard", { ...at, led_status: "off", siren_status: { seconds_remaining: 0 } });
const listing = {
    stickup_cams: [yard],
    chimes: [{ ...at, id: 21, description: "Chime", do_not_disturb: { seconds_left: 0 } }],
    other: [camera(31, "Gate", { ...at, kind: "intercom_handset_audio", battery_life: "15" })],
};

const unlock = { command_name: "device_rpc", request: { jsonrpc: "2.0", method: "unlock_door", params: { door_id: 0, user_id: 0 } } };

// The characteristic, the value, and the request.
const writes = [
    [["Yard Light", "on"], true, "PUT /clients_api/doorbots/12/floodlight_light_on"],
    [["Yard Siren", "on"], true, "PUT /clients_api/doorbots/12/siren_on"],
    [["Chime", "on", "Chime Snooze"], true, "POST /clients_api/chimes/21/do_not_disturb", { time: 1440 }],
    [["Chime", "on", "Chime Snooze"], false, "POST /clients_api/chimes/21/do_not_disturb"],
    [["Chime", "on", "Chime Play Ding"], true, "POST /clients_api/chimes/21/play_sound", { kind: "ding" }],
    [["Gate", "1E"], 0, "PUT /commands/v1/devices/31/device_rpc", unlock],
    [["Cabin Mode", "67"], 1, "POST /api/v1/mode/location/cabin%2F1%3F", { mode: "away" }],
];

trial("writes reach the cloud, polls reach Home, and both go on after the cloud has failed", async home => {
    const { fake, account, secrets } = await startRing(home, { listing, locations: { [place]: { name: "Cabin", mode: "home" } } });
    const box = home.box({ hurry: true });
    box.save("bridge/accounts.json", { ring: [account(cameraItem(yard, { hidden: true }))] });
    await box.command(["ring", "devices"]);
    await box.start("-bridge");
    const phone = await home.homekit(box);
    await (await phone.find("Cabin Mode", "66")).becomes(0);
    assert.equal(await (await phone.find("Gate", "status-lo-batt")).read(), 1);

    const isWrite = ({ method, path } = {}) => ["PUT", "POST"].includes(method) && !/token|session/.test(path);
    for (const [which, value, line, body] of writes) {
        await (await phone.find(...which)).write(value);
        const { method, path, text } = (await fake.heard({ request: isWrite })).request;
        assert.deepEqual([`${method} ${path}`, text ? JSON.parse(text) : undefined], [line, body]);
    }
    await (await phone.find("Gate", "1D")).becomes(1);

    const snooze = await phone.find("Chime", "on", "Chime Snooze");
    await fake.ask("expire");
    await fake.ask("forget");
    await fake.heard({ session: Boolean });
    await fake.ask("camera", 21, JSON.stringify({ do_not_disturb: { seconds_left: 60 } }));
    await snooze.becomes(true);
    assert.deepEqual(box.process.lines.filter(line => line.includes("polls failed")), []);

    const light = await phone.find("Yard Light", "on");
    for (const failure of ["cut", "nonsense", "refuse"]) {
        await fake.ask("fail", failure);
        await light.becomes(noResponse);
        await assert.rejects(light.write(false), noResponse);
        await fake.ask("heal");
        await light.becomes(true);
    }
    assert.deepEqual(await received(fake, "refused"), []);
    for (const secret of secrets) await assertKeptSecret(box, secret);
});
