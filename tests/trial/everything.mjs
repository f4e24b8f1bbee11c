// A home with everything: a fake for every driver, the page, discovery, the mirror and a child bridge.
//
//     const { box, devices, phones, hub } = await startEverything(home, { hurry: true });
//     await devices[0].fail("stall");                        // or any other of `failures`
//     await devices[0].heal();
//     await devices[0].works();                              // something new gets through between it and Home

import { startEnlighten, startGateway } from "./enphase.mjs";
import { detector, shutoff, startFlo } from "./flo.mjs";
import { mosquitto } from "./mosquitto.mjs";
import { eventually } from "./process.mjs";
import { startController } from "./rainbird.mjs";
import { startBoard } from "./ratgdo.mjs";
import { hook, startCamera } from "./reolink.mjs";
import { notice, startCameras, startPush } from "./ring-cameras.mjs";
import { camera, cameraItem, hubDevice, hubItem, panel } from "./ring.mjs";
import { doorbell, startSimpliSafe } from "./simplisafe.mjs";
import { startConsole } from "./unifiprotect.mjs";

export const failures = ["refuse", "stall", "cut", "nonsense", "flood", "unplug"];

const child = { name: "Attic", drivers: ["mqtt", "sonos"] };
const mirrored = ["virtual", "mqtt", "ring", "simplisafe", "flo", "rainbird"];
const cameras = ["Porch", "Door", "Stoop"];

const mac = "02:00:00:00:00:01";
const bareMAC = mac.replaceAll(":", "");
const activities = [{ id: "31000001", label: "Watch TV" }, { id: "31000002", label: "Music" }];
const brokerLogin = { user: "helper", password: "broker-word" };
const ringRoom = hubDevice("Pantry", "sensor.temperature", { celsius: 0 });

const odd = turn => turn % 2 === 1;
const level = turn => 1 + (turn % 9);

// For a fake that only needs its arguments.
const plain = (name, words, record, secrets = []) => async home => {
    const host = home.host(name);
    return { host, fake: await host.fake(name, ...words), account: record(host.address), secrets };
};

// The broker is a real one: it stalls by being suspended, and every other failure ends it.
async function startBroker(home) {
    const host = home.host("broker");
    let broker = await mosquitto(host, brokerLogin);
    const fake = {
        async ask(command, how) {
            if (how === "stall") process.kill(broker.pid, "SIGSTOP");
            else if (command === "fail") await broker.kill();
            else if (broker.status === undefined) process.kill(broker.pid, "SIGCONT");
            else broker = await mosquitto(host, brokerLogin);
        },
    };
    const things = [{ id: "t1", name: "Loft", type: "temperature", get: "loft" }];
    return { host, fake, account: { id: "b1", host: `${host.address}:1883`, ...brokerLogin, things }, secrets: [brokerLogin.password] };
}

async function startRing(home) {
    const door = camera(11, "Door");
    const ring = await startCameras(home, { listing: { doorbots: [door] }, devices: [panel, ringRoom], forgives: true });
    const items = [cameraItem(door, { doorbell: true }), hubItem("security-panel", panel), hubItem("temperature", ringRoom)];
    return { ...ring, account: ring.account(...items) };
}

// The device gets a new state, and Home must show it.
const shows = (where, change, value) => async ({ fake, find }, turn) => {
    await fake.ask(...change(turn).map(word => (typeof word === "object" ? JSON.stringify(word) : word)));
    await (await find(...where)).becomes(value(turn));
};

// Home writes as soon as it may, and the device must receive it.
const obeys = (where, value, heard) => async ({ fake, find }, turn) => {
    const characteristic = await find(...where);
    const first = fake.messages.length;
    await eventually(() => characteristic.write(value(turn)).then(() => true));
    await fake.until("the command", () => fake.messages.slice(first).find(heard));
};

// One row for each driver, by the name of its list in the accounts. Clouds that reject a used refresh token are
// tolerant here. Otherwise a pulled cable that swallows their answer would end the sign-in for good.
//
//     start(home)           gives {host, fake, account, secrets}
//     works(device, turn)   waits until something that differs from turn to turn has got through
//     bridge                the camera that it is on, if any
const drivers = {
    broadlink: {
        start: plain("broadlink", [bareMAC, "520b", "Blaster"],
            ip => ({ mac: bareMAC, ip, type: 0x520b, name: "Blaster", sensors: true, codes: [{ name: "Fan", on: "2601", off: "2600" }] })),
        works: obeys(["Fan", "on"], odd, ({ sent }) => sent),
    },
    denon: {
        start: plain("denon", [mac], host => ({ id: "r1", host, name: "Receiver" })),
        works: shows(["Receiver", "volume"], turn => ["report", `MV1${level(turn)}`], turn => 10 + level(turn)),
    },
    enphase: {
        start: async home => (await Promise.all([startGateway(home, "Roof"), startEnlighten(home)]))[0],
        works: shows(["Roof", "6B", "Roof Production"], turn => ["watts", level(turn)], level),
    },
    flo: {
        start: home => startFlo(home, [shutoff, { ...detector, nickname: "Laundry" }]),
        works: shows(["Laundry", "68"], turn => ["set", "d1", { battery: { level: 50 + level(turn) } }], turn => 50 + level(turn)),
    },
    harmony: {
        start: plain("harmony", [111], host => ({ id: "111", host, name: "Remote", activities })),
        works: shows(["Remote", "on", "Music"], turn => ["notify", activities[turn % 2].id, 2], odd),
    },
    lgwebos: {
        start: plain("lgwebos", [mac], ip => ({ id: bareMAC, name: "LG", ip, mac, client_key: `key-of-${bareMAC}` }), [`key-of-${bareMAC}`]),
        works: shows(["LG", "volume"], turn => ["set", { volume: level(turn) }], level),
    },
    mqtt: {
        start: startBroker,
        async works({ host, find }, turn) {
            const { user, password } = brokerLogin;
            await host.run(["mosquitto_pub", "-u", user, "-P", password, "-r", "-q", 1, "-t", "loft", "-m", level(turn)]);
            await (await find("Loft", "temperature.current")).becomes(level(turn));
        },
    },
    rainbird: {
        start: home => startController(home, "Lawn"),
        works: obeys(["Lawn", "active", "Zone 1"], turn => turn % 2, ({ sip }) => /^(39|4B|40|42)/.test(sip)),
    },
    ratgdo: {
        start: home => startBoard(home, "Garage", { user: "admin", password: "garage-word" }),
        works: shows(["Garage", "E"], turn => ["set", "door", { state: odd(turn) ? "OPEN" : "CLOSED" }], turn => (odd(turn) ? 0 : 1)),
    },
    reolink: {
        async start(home) {
            const porch = await startCamera(home, "Porch", { keepAliveMS: 5000 });
            const account = { ...porch.account, hook, keep_awake: true, stream: "mainStream" };  // no transcoder
            return { ...porch, account, secrets: [...porch.secrets, hook] };
        },
        bridge: "Porch",
        async works({ fake, find }) {
            const motion = await find("Porch", "motion-detected");
            await motion.becomes(false);
            await eventually(() => fake.ask("alarm", "MD").then(() => motion.read()));  // may be lost at first
            await fake.ask("alarm", "none");
        },
    },
    ring: {
        start: startRing,
        works: shows(["Pantry", "11"], turn => ["report", { [ringRoom.zid]: { celsius: level(turn) } }], level),
    },
    // Not a driver, but it can fail too.
    push: {
        start: startPush,
        async works({ send, box }, turn) {
            const stranger = { id: 9000 + turn };
            await eventually(async () => {
                await send(notice("motion", stranger));
                return box.process.lines.some(line => line.endsWith(`push for camera ${stranger.id}, not in Home`));
            });
        },
    },
    samsungtv: {
        start: plain("samsungtv", [mac], ip => ({ name: "Samsung", ip, mac, token: "73918264" }), ["73918264"]),
        works: shows(["Samsung", "active", "television"], turn => ["set", { power: odd(turn) ? "on" : "standby" }], turn => turn % 2),
    },
    simplisafe: {
        start: home => startSimpliSafe(home, { cameras: [doorbell], forgives: true }),
        works: shows(["Back Door", "6A"], turn => ["change", "s-door", { status: { triggered: odd(turn) } }], turn => turn % 2),
    },
    sonos: {
        start: plain("sonos", ["RINCON_1"], host => ({ id: "RINCON_1", host, players: [{ id: "RINCON_1", room: "Study", host }] })),
        works: shows(["Study", "brightness"], turn => ["set", { volume: level(turn) }], level),
    },
    unifiprotect: {
        start: home => startConsole(home, "Console", [{ id: "c1", name: "Yard" }]),
        works: shows(["Yard", "75"], turn => ["set", "c1", { isConnected: odd(turn) }], odd),
    },
    xbox: {
        start: plain("xbox", ["FD00123456789ABC"], address => ({ id: "FD00123456789ABC", name: "Xbox", address: `${address}:5050` })),
        works: shows(["Xbox", "active"], turn => ["power", odd(turn) ? "on" : "off"], turn => turn % 2),
    },
};

// Has everything that its row's `start` gives, and `name`, `box` and `phone`.
class Device {
    failure;
    #turn = 0;
    #found = new Map();

    async fail(how) {
        this.failure = how;
        await (how === "unplug" ? this.host.unplug() : this.fake.ask("fail", how));
    }

    async heal() {
        await (this.failure === "unplug" ? this.host.plug() : this.fake.ask("heal"));
        this.failure = undefined;
    }

    works() {
        return drivers[this.name].works(this, ++this.#turn).catch(cause => {
            throw new Error(`${this.name} doesn't work: ${cause.message}`, { cause });
        });
    }

    find = (...where) => {
        if (!this.#found.has(`${where}`)) this.#found.set(`${where}`, this.phone.find(...where));
        return this.#found.get(`${where}`);
    };
}

function save(box, devices) {
    const accounts = Object.fromEntries(devices.filter(({ account }) => account).map(({ name, account }) => [name, [account]]));
    accounts.ring[0].fcm = devices.find(({ name }) => name === "push").credentials;
    box.save("bridge/accounts.json", { ...accounts, virtual: [{ id: "guests", name: "Guests", kind: "switch" }] });
    box.save("bridge/doorwatch.json", { delay: "1m", doors: ["Gate"] });
    box.save("bridge/bridges.json", { bridges: [child] });
    box.save("bridge/matter.json", { drivers: mirrored });
}

async function subscribeToAll(phone) {
    const ids = (await phone.accessories()).flatMap(({ aid, services }) => services
        .flatMap(({ characteristics }) => characteristics)
        .filter(({ perms }) => perms.includes("ev"))
        .map(({ iid }) => `${aid}.${iid}`));
    await phone.ask("watch", ...ids);
}

// The options are the box's. Gives {box, devices, hub, phones: by bridge or camera, including "main"}. All
// controllers are subscribed to everything.
export async function startEverything(home, { env, ...options } = {}) {
    const devices = await Promise.all(Object.entries(drivers).map(async ([name, { start }]) =>
        Object.assign(new Device(), await start(home), { name })));
    const box = home.box({ ...options, env: Object.assign({}, ...devices.map(device => device.env), env) });
    save(box, devices);
    await box.start("-bridge", "-discover");

    const pair = async bridge => [bridge ?? "main", await home.homekit(box, { bridge })];
    const [hub, ...paired] = await Promise.all([home.matter(box), ...[undefined, child.name, ...cameras].map(pair)]);
    const phones = Object.fromEntries(paired);
    await Promise.all([hub.subscribe(), ...Object.values(phones).map(subscribeToAll)]);
    for (const device of devices) {
        const bridge = child.drivers.includes(device.name) ? child.name : drivers[device.name].bridge;
        Object.assign(device, { box, phone: phones[bridge ?? "main"] });
    }
    return { box, devices, phones, hub };
}
