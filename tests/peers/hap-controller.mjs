// A HomeKit controller for the command line, based on an independent implementation.
//
//     hap-controller.mjs FOLDER COMMAND...    runs one command
//     hap-controller.mjs FOLDER               runs the commands on standard input, one a line
//
//     discover [SECONDS]                      what announces itself on the network
//     identify NAME|HOST:PORT
//     pair CODE NAME|HOST:PORT                CODE as 123-45-678; NAME as announced
//     accessories
//     read AID.IID...
//     write AID.IID VALUE
//     subscribe AID.IID...                    reports changes from then on
//     watch AID.IID...                        the same on a connection of its own, so of its own writes too
//     pairings
//     admit FOLDER                            pairs another controller, whose pairing goes there
//     remove [IDENTIFIER]                     by default its own pairing
//     wait SECONDS
//
// Values are JSON. FOLDER keeps the pairing. The answers are JSON, one object a line; a command that fails
// gives {"error": ...}, and status 1 if it was the last. "at" is when a write began or an event came, in
// milliseconds.

import { generateKeyPairSync, randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import hap from "hap-controller";

import { parse, print, run } from "./command-line.mjs";

const [folder, ...command] = process.argv.slice(2);
if (!folder) {
    console.error("hap-controller.mjs FOLDER [COMMAND...]");
    process.exit(2);
}
const file = join(folder, "pairing.json");

function connect() {
    const { id, address, port, keys } = JSON.parse(readFileSync(file));
    const connected = new hap.HttpClient(id, address, port, keys, {
        usePersistentConnections: true,
        subscriptionsUseSameConnection: true,  // as a phone does
    });
    connected.on("event", event => print({ event: event.characteristics, at: Date.now() }));
    connected.on("event-disconnect", ids => print({ disconnected: ids }));
    return connected;
}

let client;
const paired = () => (client ??= connect());

async function discover(seconds, found) {
    const discovery = new hap.IPDiscovery();
    const seen = new Promise(done => discovery.on("serviceUp", service => found(service) && done(service)));
    discovery.start();
    const service = await Promise.race([seen, new Promise(done => setTimeout(done, seconds * 1000))]);
    discovery.stop();
    return service;
}

async function locate(place) {
    const [, host, port] = place.match(/^(.*):(\d+)$/) ?? [];
    if (port) return { id: place, address: host, port: Number(port) };
    const service = await discover(10, service => service.name === place || service.name.startsWith(`${place}.`));
    if (!service) throw new Error(`${place} doesn't announce itself`);
    return service;
}

const commands = {
    async discover(seconds = "3") {
        await discover(Number(seconds), service => void print(service));
    },
    async identify(place) {
        const { id, address, port } = await locate(place);
        await new hap.HttpClient(id, address, port).identify();
        print({ identified: place });
    },
    async pair(code, place) {
        const { id, address, port } = await locate(place);
        const candidate = new hap.HttpClient(id, address, port);
        await candidate.pairSetup(code);
        const keys = candidate.getLongTermData();
        await candidate.close();
        mkdirSync(folder, { recursive: true });
        writeFileSync(file, JSON.stringify({ id, address, port, keys }));
        client = undefined;
        print({ paired: keys.AccessoryPairingID, as: keys.iOSDevicePairingID });
    },
    async accessories() {
        print(await paired().getAccessories());
    },
    async read(...ids) {
        print(await paired().getCharacteristics(ids));
    },
    async write(id, value) {
        const at = Date.now();
        print({ written: await paired().setCharacteristics({ [id]: parse(value) }), at });
    },
    async subscribe(...ids) {
        print({ subscribed: ids, answer: await paired().subscribeCharacteristics(ids) });
    },
    // For everything beyond the simplest case. The implementation loses an event that arrives close to an
    // answer, and hangs at the first event after a second subscription on one connection.
    async watch(...ids) {
        print({ subscribed: ids, answer: await connect().subscribeCharacteristics(ids) });
    },
    async pairings() {
        print(Object.fromEntries(await paired().listPairings()));
    },
    async admit(other) {
        const { x, d } = generateKeyPairSync("ed25519").privateKey.export({ format: "jwk" });
        const [own, secret] = [x, d].map(text => Buffer.from(text, "base64url"));
        const id = randomUUID();
        await paired().addPairing(id, own, true);
        const keys = {
            ...paired().getLongTermData(),
            iOSDevicePairingID: Buffer.from(id).toString("hex"),
            iOSDeviceLTPK: own.toString("hex"),
            iOSDeviceLTSK: Buffer.concat([secret, own]).toString("hex"),
        };
        mkdirSync(other, { recursive: true });
        writeFileSync(join(other, "pairing.json"), JSON.stringify({ ...JSON.parse(readFileSync(file)), keys }));
        print({ admitted: id });
    },
    async remove(identifier = paired().getLongTermData().iOSDevicePairingID) {
        await paired().removePairing(identifier);
        print({ removed: identifier });
    },
};

const status = await run(commands, command);
await client?.close();
process.exit(status);
