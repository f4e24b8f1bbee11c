// What viewer.mjs and hub.mjs share: the HomeKit session with a camera that is paired already, and TLV8.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import hap from "hap-controller";

// Whole numbers, least significant octet first.
const little = size => number => Buffer.from(BigUint64Array.of(BigInt(number)).buffer).subarray(0, size);
export const [u16, u32, u64] = [2, 4, 8].map(little);

// The members' names are the items' types. A number is one octet, and an object holds more items.
export function encode(items) {
    const octets = value => {
        if (typeof value === "number") return Buffer.of(value);
        return value.constructor === Object ? encode(value) : Buffer.from(value);
    };
    return hap.TLV.encodeObject(new Map(Object.entries(items).map(([type, value]) => [Number(type), octets(value)])));
}

export const decode = octets => Object.fromEntries(hap.TLV.decodeBuffer(octets));

export class Accessory {
    #ids = new Map();  // of the characteristics, by their short type

    // The folder is that of hap-controller.mjs.
    static async connect(folder) {
        const { id, address, port, keys } = JSON.parse(readFileSync(join(folder, "pairing.json")));
        const client = new hap.HttpClient(id, address, port, keys, { usePersistentConnections: true });
        const camera = Object.assign(new Accessory(), { client, address, port });
        const [{ aid, services }] = (await client.getAccessories()).accessories;
        for (const { type, iid } of services.flatMap(({ characteristics }) => characteristics)) {
            camera.#ids.set(type.toUpperCase().replace(/^0+|-0000-1000-.*/g, ""), `${aid}.${iid}`);
        }
        return camera;
    }

    has(type) {
        return this.#ids.has(type);
    }

    // These two throw "status -70410" when the camera refuses.
    async read(type) {
        const { value } = checked(await this.client.getCharacteristics([this.#ids.get(type)]));
        return decode(Buffer.from(value, "base64"));
    }

    // Writes a number or TLV8 items, and gives the items of the write's response if that is asked for.
    async write(type, written, { response = false } = {}) {
        const value = typeof written === "number" ? written : encode(written).toString("base64");
        const answer = checked(
            await this.client.setCharacteristics({ [this.#ids.get(type)]: response ? { value, r: true } : value }));
        if (response) return decode(Buffer.from(answer.value, "base64"));
    }

    // What the session's keys are made of. The controller has it, but doesn't offer it.
    get sharedSecret() {
        return Buffer.from(this.client.pairingProtocol.pairVerify.sharedSecret);
    }
}

function checked(answer) {
    const [own] = answer?.characteristics ?? [];
    if (own?.status) throw new Error(`status ${own.status}`);
    return own;
}
