// A Broadlink RM blaster: broadlink MAC TYPE NAME, the first two in hexadecimal. From type 5000 on it is an RM4.
//
//     set STATE           any of {sensors: [OCTET, ...], locked: false}
//     press CODE COUNT    the remote's button; while it learns, it first answers COUNT times that it has nothing
//     forget              its session, as after a power cut
//
// It prints {hello: HEX}, {handshake: its first block as sent}, {sent: CODE}, {learning}, {fetched: CODE or -5},
// {measured}, and {wrong: WHY} for a datagram that no blaster would take.

import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";

import { say, serveDatagrams, start } from "./device.mjs";

const hex = text => Buffer.from(text, "hex");
const [mac, typeText, name] = process.argv.slice(2);
const address = hex(mac).reverse();
const type = parseInt(typeText, 16);
const isRM4 = type >= 0x5000;
const state = { sensors: [21, 5, 40, 0], locked: false };
const noSession = { id: Buffer.alloc(4), key: hex("097628343fe99e23765c1513accf8b02") };
const vector = hex("562e17996d093d28ddb3ba695a2e6f58");
const errors = { locked: -1, nothingLearned: -5, sessionOver: -7 };

let session;
let learning = false;
let pressed;  // {code, after}

const checksum = octets => octets.reduce((sum, octet) => sum + octet, 0xbeaf) & 0xffff;
const packetChecksum = packet => checksum(Buffer.from(packet).fill(0, 0x20, 0x22));
const padded = octets => Buffer.concat([octets], Math.ceil(octets.length / 16) * 16);
const crypt = (make, key, octets) => make("aes-128-cbc", key, vector).setAutoPadding(false).update(octets);

function expect(truth, what) {
    if (!truth) throw new Error(what);
}

function hello(request) {
    say({ hello: request.toString("hex") });
    const answer = Buffer.alloc(128);
    answer.writeUInt16LE(type, 0x34);
    address.copy(answer, 0x3a);
    answer.write(name, 0x40);
    answer[0x7f] = state.locked ? 1 : 0;
    return answer;
}

// These return the payload of the answer, or an error's number.

function handshake(payload) {
    expect(payload.length === 80 && checksum(payload) === 0xc3b2, "handshake");
    if (state.locked) return errors.locked;
    session = { id: randomBytes(4), key: randomBytes(16) };
    return Buffer.concat([session.id, session.key]);
}

const nothing = Buffer.alloc(0);
const operations = {
    [isRM4 ? 0x24 : 1]() {
        say({ measured: true });
        return Buffer.from(state.sensors);
    },
    2(code) {
        say({ sent: code.toString("hex") });
        return nothing;
    },
    3() {
        say({ learning: (learning = true) });
        return nothing;
    },
    4() {
        const heard = learning && pressed && pressed.after-- <= 0;
        say({ fetched: heard ? pressed.code : errors.nothingLearned });
        if (!heard) return errors.nothingLearned;
        learning = false;
        return hex(pressed.code);
    },
};

// An RM4 has a length before the operation. The others can't tell data from padding.
function operate(payload) {
    const inner = isRM4 ? payload.subarray(2, 2 + payload.readUInt16LE()) : payload;
    const operation = operations[inner.readUInt32LE()];
    expect(operation, `operation ${payload.toString("hex")}`);
    const data = operation(inner.subarray(4));
    if (typeof data === "number") return data;
    const length = Buffer.alloc(isRM4 ? 2 : 0);
    if (isRM4) length.writeUInt16LE(4 + data.length);
    return Buffer.concat([length, inner.subarray(0, 4), data]);
}

function command(request) {
    expect(request.subarray(0, 8).equals(hex("5aa5aa555aa5aa55")), "magic");
    expect(request.readUInt16LE(0x24) === type && request.subarray(0x2a, 0x30).equals(address), "type or address");
    expect(request.readUInt16LE(0x28) & 0x8000, "counter");
    const [perform, keys] = { 0x65: [handshake, noSession], 0x6a: [operate, session] }[request.readUInt16LE(0x26)];
    if (perform === handshake) say({ handshake: request.toString("hex", 0x38, 0x48) });

    let result = errors.sessionOver;
    if (keys?.id.equals(request.subarray(0x30, 0x34))) {
        const payload = crypt(createDecipheriv, keys.key, request.subarray(0x38));
        expect(request.readUInt16LE(0x34) === checksum(payload), "checksum of the payload");
        result = perform(payload);
    }
    const head = Buffer.from(request.subarray(0, 0x38));
    if (typeof result !== "number") return Buffer.concat([head, crypt(createCipheriv, keys.key, padded(result))]);
    head.writeInt16LE(result, 0x22);
    return head;
}

serveDatagrams(80, (request, reply) => {
    try {
        expect(request.readUInt16LE(0x20) === packetChecksum(request), "checksum of the packet");
        const answer = request.length === 48 && request[0x26] === 6 ? hello(request) : command(request);
        answer.writeUInt16LE(packetChecksum(answer), 0x20);
        reply(answer);
    } catch (error) {
        say({ wrong: error.message });
    }
});

await start({
    set: json => void Object.assign(state, JSON.parse(json)),
    press: (code, count) => void (pressed = { code, after: Number(count) }),
    forget: () => void (session = undefined),
});
