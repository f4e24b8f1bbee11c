// The independent HomeKit controller (tests/peers/hap-controller.mjs), paired with one of the box's bridges.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { inspect } from "node:util";

import { Controller } from "./controller.mjs";
import { require } from "./host.mjs";
import { eventually, matches } from "./process.mjs";

// Thrown by a read or a write that the accessory refuses: assert.rejects(on.read(), { status: -70402 }).
class Refusal extends Error {
    constructor(what, status) {
        super(`${what}: status ${status}`);
        this.status = status;
    }
}

const shortType = uuid => uuid.toUpperCase().replace(/^0*(.+)-0000-1000-8000-0026BB765291$/, "$1");
const longType = type => (type.includes("-") ? type : `${type.padStart(8, "0")}-0000-1000-8000-0026BB765291`);

// Adds the controller's names of the types ("on", "contact-state", "temperature.current"; "outlet",
// "sensor.motion") as `kind`, and the names that people give services and accessories as `name`.
function named({ aid, services }) {
    const { Characteristic, Service } = require("hap-controller");
    const plain = name => name.replace(/^public\.hap\.\w+\./, "");
    for (const service of services) {
        for (const one of service.characteristics) {
            one.kind = plain(Characteristic.characteristicFromUuid(longType(one.type)));
            one.type = shortType(one.type);
        }
        service.kind = plain(Service.serviceFromUuid(longType(service.type)));
        service.type = shortType(service.type);
        service.name = service.characteristics.find(({ kind }) => kind === "name")?.value;
    }
    return { aid, name: services[0].name, services };
}

// Finds the one in the list with this name, kind or type.
function pick(list, wanted) {
    const found = list.filter(({ name, kind, type }) => [name, kind, type].includes(wanted));
    if (found.length === 1) return found[0];
    throw new Error(`${found.length} are "${wanted}" among: ${list.map(({ name, kind }) => name ?? kind).join(", ")}`);
}

export class HomeKit extends Controller {
    // Pairs with the main bridge, or with the child bridge or camera named `bridge`. By default the code is the
    // one that the program prints for people, and the port is the one in its log.
    static async pair(host, box, { bridge, code, port } = {}) {
        const phone = Object.assign(new HomeKit("hap-controller", host, box), { bridge, port });
        code ??= (await box.command(["bridge", "pin"])).stdout.match(/setup code: (\S+)/)[1];
        await phone.ask("pair", code, `${box.host.address}:${await phone.#port()}`);
        return phone;
    }

    async #port() {
        const server = this.bridge ? `(?:child bridge|camera) ${this.bridge}` : "bridge";
        return this.port ?? Number((await this.box.logged(new RegExp(`HomeKit ${server} on TCP port (\\d+)`)))[1]);
    }

    async restarting() {
        const file = join(this.folder, "pairing.json");
        writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file)), port: await this.#port() }));
    }

    // [{aid, name, services: [{iid, type, kind, name, characteristics: [{iid, type, kind, perms, ...}]}]}]
    async accessories() {
        return (await this.ask("accessories")).find(said => said.accessories).accessories.map(named);
    }

    // Finds a characteristic by kind or short type ("on", "25"). If the accessory has several, `service`
    // chooses one by name, kind or short type.
    async find(accessory, characteristic, service) {
        const { aid, services } = pick(await this.accessories(), accessory);
        const among = service === undefined ? services : [pick(services.slice(1), service)];
        const found = pick(among.flatMap(({ characteristics }) => characteristics), characteristic);
        return new Characteristic(this, aid, found, `${service ?? accessory}'s ${characteristic}`);
    }
}

class Characteristic {
    #unseen = 0;  // the first of its events that `event` has not checked

    constructor(phone, aid, description, label) {
        Object.assign(this, { phone, aid, iid: description.iid, id: `${aid}.${description.iid}`, description, label });
    }

    // Booleans become true and false, even if the accessory sends 1 and 0.
    #plain(value) {
        return this.description.format === "bool" && value !== null ? Boolean(value) : value;
    }

    #check(answer) {
        const [own] = answer?.characteristics ?? [];
        if (own?.status) throw new Refusal(this.label, own.status);
        return own;
    }

    async read() {
        const said = await this.phone.ask("read", this.id);
        return this.#plain(this.#check(said.find(({ characteristics }) => characteristics)).value);
    }

    async write(value) {
        const said = await this.phone.ask("write", this.id, JSON.stringify(value));
        this.#check(said.find(message => "at" in message && !message.event).written);
    }

    // Reads until the value `matches`; {status: -70402} stands for a refusal.
    async becomes(wanted) {
        await eventually(async () => {
            const value = await this.read().catch(error => ({ status: error.status ?? error.message }));
            if (matches(value, wanted)) return true;
            throw new Error(`${this.label} is ${inspect(value)}, not ${inspect(wanted)}`);
        });
    }

    // Uses a connection of its own, so that the events include this controller's writes.
    async subscribe() {
        const said = await this.phone.ask("watch", this.id);
        this.#check(said.find(({ subscribed }) => subscribed).answer);
        this.#unseen = this.events.length;
        return this;
    }

    // The values of all its events since the box's start.
    get events() {
        const all = this.phone.peer.messages.flatMap(({ event }) => event ?? []);
        return all.filter(({ aid, iid }) => `${aid}.${iid}` === this.id).map(({ value }) => this.#plain(value));
    }

    // Waits for an event whose value `matches`, after the one that the last call found, and returns the value.
    async event(wanted = () => true) {
        const at = await this.phone.peer.until(`${this.label} to become ${inspect(wanted)}`, () => {
            const index = this.events.findIndex((value, index) => index >= this.#unseen && matches(value, wanted));
            return index < 0 ? undefined : index;
        });
        this.#unseen = at + 1;
        return this.events[at];
    }
}
