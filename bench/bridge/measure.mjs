// See `run` beside it.

import { once } from "node:events";
import { createServer } from "node:net";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

import { trial } from "../../tests/trial.mjs";
import { mosquitto } from "../../tests/trial/mosquitto.mjs";
import { controllerOf, median, several, timed, usage } from "../measure.mjs";

const virtual = several(100, n => ({ id: `v${n}`, name: `Virtual ${n}`, kind: "switch", auto_off_seconds: 86400 }));
const broker = (host, n) => ({
    id: `b${n}`,
    host: `${host}:1883`,
    things: [{ id: "t", name: `Thing ${n}`, type: "switch", get: "state", set: "set" }],
});

trial("idle: 100 virtual devices with running delays, mirrored; two doors; three brokers", async home => {
    const seconds = Number(process.env.SECONDS_EACH ?? 120);
    const hosts = several(3, n => `broker${n}`);
    for (const host of hosts) await mosquitto(home.host(host));
    const box = home.box();
    const running = { on: true, off_at: new Date(Date.now() + 80_000_000).toISOString() };
    box.save("bridge/accounts.json", { virtual, mqtt: hosts.map(broker) });
    box.save("bridge/virtual-state.json", { devices: Object.fromEntries(virtual.map(({ id }) => [id, running])) });
    box.save("bridge/doorwatch.json", { delay: "30m", doors: ["Garage", "Front"] });
    box.save("bridge/matter.json", { drivers: ["virtual"] });
    await box.start("-bridge");

    await (await (await home.homekit(box)).find("Virtual 1", "on")).subscribe();
    const hub = await home.matter(box);
    await hub.find("Virtual 100");
    await hub.subscribe();
    await sleep(20_000);  // the announcements and the first scan of the network are over

    const before = usage(box.process.pid);
    await sleep(seconds * 1000);
    const { sleeps, megabytes, threads } = usage(box.process.pid);
    const rate = (sleeps - before.sleeps) / seconds;
    console.log(`${seconds} s: ${rate.toFixed(2)} wake-ups a second, RssAnon ${megabytes.toFixed(1)} MB, ${threads} threads`);
});

// Controller and broker run in this process, so that one clock measures both ends.
trial("from a write to the packet at the broker", async home => {
    const server = createServer().listen(1883);
    const connected = once(server, "connection");
    home.atEnd(() => server.close());
    const box = home.box();
    box.save("bridge/accounts.json", { mqtt: [broker("router", 1)] });
    await box.start("-bridge");
    const [socket] = await connected;
    home.atEnd(() => socket.destroy());
    await once(socket, "data");
    socket.write(Buffer.from("20020000", "hex"));  // CONNACK
    await once(socket, "data");

    const phone = await home.homekit(box);
    const on = await phone.find("Thing 1", "on");
    const client = controllerOf(phone);

    const [reads, writes] = [[], []];
    for (let round = 0; round < 500; round++) {
        reads.push(await timed(() => client.getCharacteristics([on.id])));
        const [took] = await Promise.all([timed(() => once(socket, "data")), client.setCharacteristics({ [on.id]: true })]);
        writes.push(took);
    }
    const [read, write] = [reads, writes].map(median);
    console.log(`medians: a read ${read.toFixed(2)} ms, a write ${write.toFixed(2)} ms: ${(write / read).toFixed(2)} times`);
});

async function timeStart(box, accounts) {
    box.save("bridge/accounts.json", accounts);
    console.log(`${(await timed(() => box.start("-bridge"))).toFixed(0)} ms until HomeKit and Matter are served`);
    await box.logged(/HomeKit bridge on TCP port/);
}

trial("a first start with 100 devices, when each flush of the disk takes 200 ms", async home => {
    const box = home.box();
    box.env.LD_PRELOAD = join(dirname(box.program), "libslow-disk.so");
    box.save("bridge/matter.json", { drivers: ["virtual"] });
    await timeStart(box, { virtual });
});

trial("a first start without devices", home => timeStart(home.box(), {}));

trial("a first start with 20 brokers that never answer", async home => {
    home.host("gone").unplug();
    await timeStart(home.box(), { mqtt: several(20, n => broker("gone", n)) });
});
