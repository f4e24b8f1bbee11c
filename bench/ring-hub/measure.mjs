// See `run` beside it.

import { readFileSync } from "node:fs";

import { trial } from "../../tests/trial.mjs";
import { received } from "../../tests/trial/driver.mjs";
import { camera, cloudItem, hubDevice, hubItem, panel, startRing } from "../../tests/trial/ring.mjs";
import { several, timed, usage } from "../measure.mjs";

const yard = camera(12, "Yard", { led_status: "off" });

// User and system time together, in milliseconds.
function processorTime(pid) {
    const fields = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ")[1].split(" ");
    return (Number(fields[11]) + Number(fields[12])) * 10;
}

async function setUp(home, items, options) {
    const ring = await startRing(home, { listing: { stickup_cams: [yard] }, devices: options?.devices ?? [panel] });
    const box = home.box(options);
    box.save("bridge/accounts.json", { ring: [ring.account(...items)] });
    return { ...ring, box };
}

trial("140 devices of a hub, 50 reports a second", async home => {
    const kinds = [
        ["contact", "sensor.contact", { faulted: false, batteryLevel: 80.5 }],
        ["temperature", "sensor.temperature", { celsius: 20.37 }],
        ["dimmer", "switch.multilevel", { on: true, level: 0.456 }],
        ["lock", "lock", { locked: "locked" }],
    ];
    const kindOf = n => kinds[n % kinds.length];
    const devices = several(140, n => hubDevice(`Device ${n}`, ...kindOf(n).slice(1)));
    const { fake, box } = await setUp(home, devices.map((device, i) => hubItem(kindOf(i + 1)[0], device)), { devices });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const last = await phone.find("Device 140", "contact-state");
    await (await phone.find("Device 140", "battery-level")).becomes(80);
    const ids = (await phone.accessories()).flatMap(({ aid, services }) =>
        services.flatMap(service => service.characteristics).filter(({ perms }) => perms.includes("ev")).map(({ iid }) => `${aid}.${iid}`));
    await phone.ask("subscribe", ...ids);

    const seconds = 10;
    const { pid } = box.process;
    const before = processorTime(pid);
    await fake.ask("chatter", 50, seconds);
    const lag = await timed(() => fake.ask("report", JSON.stringify({ "z-Device 140": { faulted: true } })).then(() => last.event(1)));
    const events = phone.peer.messages.flatMap(({ event }) => event ?? []).length - 1;
    console.log(`${events} events of ${ids.length} subscribed values; ${((processorTime(pid) - before) / seconds / 10).toFixed(1)} % of a core, ` +
        `${usage(pid).megabytes.toFixed(1)} MB; a change behind them took ${lag.toFixed(0)} ms`);
});

// Uses the real clock: the HTTP client's can't run faster.
trial("connections of the polls", async home => {
    const { fake, box } = await setUp(home, [cloudItem("light", yard)]);
    await box.start("-bridge");
    const nextPoll = () => fake.heard({ request: { path: /ring_devices/ } });
    await fake.heard({ session: Boolean });
    await nextPoll();
    const before = (await received(fake, "connected")).length;
    for (let poll = 0; poll < 2; poll++) await nextPoll();
    console.log(`${(await received(fake, "connected")).length - before} new connections for the 2 polls after the first`);
});

for (const [what, path, item] of [
    ["the start waits for a token", "/oauth/token", cloudItem("camera", yard)],
    ["the start waits for the devices", "/clients_api/ring_devices", cloudItem("camera", yard)],
    ["a poll waits for a token", "/oauth/token", cloudItem("light", yard)],
    ["the hub's socket is not accepted", "/ws", hubItem("security-panel", panel)],
]) {
    trial(`a stop while ${what}`, async home => {
        const { fake, box } = await setUp(home, [item]);
        await fake.ask("hold", path);
        box.launch("-bridge");
        await fake.heard({ request: { path } });
        console.log(`${(await timed(() => box.stop())).toFixed(0)} ms`);
    });
}
