// Shared by viewer.mjs and hub.mjs: TLV8, and the HomeKit session with a camera that is already paired.

import * as crypto from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import hap from "hap-controller";
import http from "hap-controller/lib/transport/ip/http-connection.js";

// Encodes whole numbers, least significant octet first.
const little = size => number => Buffer.from(BigUint64Array.of(BigInt(number)).buffer).subarray(0, size);
export const [u16, u32, u64] = [2, 4, 8].map(little);

// Encodes an object: its members' names are the items' types. A number takes one octet, and an object holds
// more items.
export function encode(items) {
    const octets = value => {
        if (typeof value === "number") return Buffer.of(value);
        return value.constructor === Object ? encode(value) : Buffer.from(value);
    };
    return hap.TLV.encodeObject(new Map(Object.entries(items).map(([type, value]) => [Number(type), octets(value)])));
}

export const decode = octets => Object.fromEntries(hap.TLV.decodeBuffer(octets));

export class Accessory {
    #ids = new Map();  // the characteristics' ids, by their short type

    // `folder` is that of hap-controller.mjs.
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

    // Both throw "status -70410" when the camera refuses.
    async read(type) {
        const { value } = checked(await this.client.getCharacteristics([this.#ids.get(type)]));
        return decode(Buffer.from(value, "base64"));
    }

    // Writes a number or TLV8 items. With `response` it gives the items of the write's response.
    async write(type, written, { response = false } = {}) {
        const value = typeof written === "number" ? written : encode(written).toString("base64");
        const answer = checked(
            await this.client.setCharacteristics({ [this.#ids.get(type)]: response ? { value, r: true } : value }));
        if (response) return decode(Buffer.from(answer.value, "base64"));
    }

    // Writes TLV8 items in a new session. Gives the items of the response and that session's secret.
    async writeWithSecret(type, written) {
        const { connection, secret } = await openSession(this.address, this.port, this.client.getLongTermData());
        const [aid, iid] = this.#ids.get(type).split(".").map(Number);
        const characteristics = [{ aid, iid, value: encode(written).toString("base64"), r: true }];
        const { body } = await connection.put("/characteristics", JSON.stringify({ characteristics }));
        return { answer: decode(Buffer.from(checked(JSON.parse(body)).value, "base64")), secret };
    }
}

function checked(answer) {
    const [own] = answer?.characteristics ?? [];
    if (own?.status) throw new Error(`status ${own.status}`);
    return own;
}

export const deriveKey = (secret, salt, info) => Buffer.from(crypto.hkdfSync("sha512", secret, salt, info, 32));

// The controller doesn't reveal its sessions' secrets. So this does pair verify itself, up to the point where
// the camera accepts.
async function openSession(address, port, { iOSDevicePairingID, iOSDeviceLTSK, iOSDeviceLTPK }) {
    const [identifier, publicKey, encrypted, state, error, signature] = [1, 3, 5, 6, 7, 10];
    const connection = new http.default(address, port);
    const exchange = async items =>
        decode((await connection.post("/pair-verify", encode(items), "application/pairing+tlv8")).body);
    const jwk = (crv, x, d) => ({ format: "jwk", key: { kty: "OKP", crv, x: x.toString("base64url"), d: d?.toString("base64url") } });

    const pair = crypto.generateKeyPairSync("x25519");
    const ours = Buffer.from(pair.publicKey.export({ format: "jwk" }).x, "base64url");
    const { [publicKey]: theirs } = await exchange({ [state]: 1, [publicKey]: ours });
    const secret = crypto.diffieHellman({ ...pair, publicKey: crypto.createPublicKey(jwk("X25519", theirs)) });

    const [id, seed, known] = [iOSDevicePairingID, iOSDeviceLTSK, iOSDeviceLTPK].map(hex => Buffer.from(hex, "hex"));
    const signer = crypto.createPrivateKey(jwk("Ed25519", known, seed.subarray(0, 32)));
    const proof = encode({ [identifier]: id, [signature]: crypto.sign(null, Buffer.concat([ours, id, theirs]), signer) });
    const key = deriveKey(secret, "Pair-Verify-Encrypt-Salt", "Pair-Verify-Encrypt-Info");
    const cipher = crypto.createCipheriv("chacha20-poly1305", key, "\0\0\0\0PV-Msg03", { authTagLength: 16 });
    const sealed = Buffer.concat([cipher.update(proof), cipher.final(), cipher.getAuthTag()]);
    if (error in (await exchange({ [state]: 3, [encrypted]: sealed }))) throw new Error("pair verify has failed");

    connection.setSessionKeys({
        AccessoryToControllerKey: deriveKey(secret, "Control-Salt", "Control-Read-Encryption-Key"),
        ControllerToAccessoryKey: deriveKey(secret, "Control-Salt", "Control-Write-Encryption-Key"),
    });
    return { connection, secret };
}
