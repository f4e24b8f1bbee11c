// Firebase Cloud Messaging as a browser meets it: check-in, registrations, and the lasting link on port 5228.
// tests/trial/push.mjs starts it; its argument is JSON: {key, project, app, known: saved credentials}.
// It takes the commands of cloud.mjs, and these for the device that has registered last:
//
//     push ENCODING JSON     sends a message in aesgcm or aes128gcm, or "garbled"; until the device has
//                            acknowledged it, it comes again after every login
//     ping                   sends a heartbeat
//     hangUp                 ends the link with a Close
//     disown                 no device is known any more
//
// It prints {registered: TOKEN}, {login: ANDROID_ID}, {pushed: ID}, {acknowledged: ID}, {ping} and {pong}.

import { createECDH, randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { createServer } from "node:tls";

import ece from "http_ece";

import { expect, refuse, route, startCloud, words } from "./cloud.mjs";
import { say, serve } from "./device.mjs";

const { key, project, app, known } = JSON.parse(words[0]);
const defaultSender = "BDOU99-h67HcA6JeFXHbSNMu7e2yNNu3RzoMj8TM4W88jITfq7ZmPvIM1Iv-4_l2LxQcYwhqby2xGpWwzjfAnG4";
const tags = { ping: 0, pong: 1, login: 2, welcome: 3, close: 4, iq: 7, data: 8 };
const [version, selectiveAck] = [41, 12];

// Protocol buffers

function varint(number) {
    const octets = [];
    for (number = BigInt(number); number >= 128n; number >>= 7n) octets.push(Number(number & 127n) | 128);
    return Buffer.from([...octets, Number(number)]);
}

const sized = octets => Buffer.concat([varint(octets.length), octets]);

// By field number: numbers become varints, BigInts fixed64, objects messages, lists repeated fields.
function encode(message) {
    return Buffer.concat(Object.entries(message).flatMap(([field, values]) => [values].flat().flatMap(value => {
        if (typeof value === "number") return [varint(field * 8), varint(value)];
        if (typeof value === "bigint") return [varint(field * 8 + 1), Buffer.from(BigUint64Array.of(value).buffer)];
        return [varint(field * 8 + 2), sized(value.constructor === Object ? encode(value) : Buffer.from(value))];
    })));
}

// Gives [number, where it ends], or nothing if it has not all come.
function readVarint(octets, at) {
    for (let [number, shift] = [0n, 0n]; at < octets.length; shift += 7n) {
        number |= BigInt(octets[at] & 127) << shift;
        if (octets[at++] < 128) return [number, at];
    }
}

// Lists of BigInts and Buffers, by field number.
function decode(octets = Buffer.alloc(0)) {
    const message = {};
    for (let at = 0, head, value; at < octets.length; ) {
        [head, at] = readVarint(octets, at);
        [value, at] = head % 8n === 1n ? [octets.readBigUInt64LE(at), at + 8] : readVarint(octets, at);
        if (head % 8n === 2n) value = octets.subarray(at, (at += Number(value)));
        (message[head >> 3n] ??= []).push(value);
    }
    return message;
}

// Registration

const devices = new Map();  // by android id, in decimal
let latest;
let count = 0;

function enrol(id, secret, more) {
    const device = { id, secret, waiting: new Map(), ...more };
    devices.set(`${id}`, device);
    return device;
}

if (known) {
    const keys = { dh: Buffer.from(known.publicKey, "base64"), authSecret: Buffer.from(known.authSecret, "base64") };
    latest = enrol(BigInt(known.androidId), BigInt(known.securityToken), { keys, subtype: app });
}

function deviceOf(id, secret) {
    const device = devices.get(`${id}`);
    return `${device?.secret}` === `${secret}` ? device : undefined;
}

route("POST android.clients.google.com/checkin", ({ headers, octets }) => {
    const { 2: [id] = [], 4: [checkin], 13: [secret] = [], 14: [kind] } = decode(octets);
    expect(headers["content-type"] === "application/x-protobuf" && kind === 3n && decode(checkin)[12][0] === 3n, "no browser's check-in");
    // New ones fit neither a double nor a signed number.
    const device = id ? deviceOf(id, secret) ?? refuse(401) : enrol(0xf123456789abcdefn + BigInt(++count), 0xfedcba9876543211n);
    return encode({ 1: 1, 7: device.id, 8: device.secret });
});

route("POST android.clients.google.com/c2dm/register3", ({ headers, form }) => {
    const device = deviceOf(...headers.authorization.match(/^AidLogin (\d+):(\d+)$/).slice(1)) ?? refuse(401);
    expect(form.app === "org.chromium.linux" && form["X-subtype"] === app && form.device === `${device.id}` && form.sender === defaultSender,
        `the registration ${JSON.stringify(form)}`);
    Object.assign(device, { subtype: form["X-subtype"], endpoint: `https://fcm.googleapis.com/fcm/send/secret-gcm:${count}` });
    return `token=secret-gcm:${count}`;
});

function firebase(host, what, handle) {
    route(`POST ${host}.googleapis.com/v1/projects/${project}/${what}`, request => {
        if (request.headers["x-goog-api-key"] !== key) refuse(400, { error: { code: 400, message: "API key not valid." } });
        return handle(request);
    });
}

firebase("firebaseinstallations", "installations", ({ json: { appId, authVersion, fid, sdkVersion } }) => {
    expect(appId === app && authVersion === "FIS_v2" && sdkVersion === "w:0.6.17" && /^[c-f]/.test(fid), "no installation of the app");
    return { fid, refreshToken: "secret-installation-refresh", authToken: { token: "secret-installation", expiresIn: "604800s" } };
});

firebase("fcmregistrations", "registrations", ({ headers, json: { web } }) => {
    if (!/^(FIS )?secret-installation$/.test(headers["x-goog-firebase-installations-auth"])) refuse(401);
    expect(web.applicationPubKey !== defaultSender, "the default sender is named");
    latest = devices.values().find(({ endpoint }) => endpoint === web.endpoint) ?? refuse(404);
    latest.keys = { dh: Buffer.from(web.p256dh, "base64url"), authSecret: Buffer.from(web.auth, "base64url") };
    say({ registered: `secret-fcm:${count}` });
    return { token: `secret-fcm:${count}`, web };
});

// The link

class Link {
    #sent = [];  // the persistent id, if any, of each message so far

    constructor(socket) {
        this.socket = socket.on("error", () => {});
        let rest;
        socket.on("data", octets => {
            if (!rest) expect(octets[0] === version, `the version ${octets[0]}`);
            rest = rest ? Buffer.concat([rest, octets]) : octets.subarray(1);
            for (;;) {
                const [length, at] = readVarint(rest, 1) ?? [Infinity, 0];
                const end = at + Number(length);
                if (rest.length < end) return;
                this.#receive(rest[0], decode(rest.subarray(at, end)));
                rest = rest.subarray(end);
            }
        });
    }

    // In two records, of which the first ends within a long message's length.
    send(tag, message = {}) {
        const octets = Buffer.concat([Buffer.of(tag), sized(encode(message))]);
        this.#sent.push(tag === tags.data ? message[9] : undefined);
        this.socket.write(octets.subarray(0, 2));
        this.socket.write(octets.subarray(2));
    }

    #acknowledge(ids = []) {
        for (const id of ids) if (this.device.waiting.delete(`${id}`)) say({ acknowledged: `${id}` });
    }

    #acknowledgeUpTo([streamID] = [0]) {
        this.#acknowledge(this.#sent.slice(0, Number(streamID)));
    }

    #login({ 2: domain, 3: user, 4: resource, 5: secret, 6: name, 10: received, 14: [rmq2], 16: [service] }) {
        this.socket.write(Buffer.of(version));
        this.device = deviceOf(user, secret);
        if (!this.device) {
            this.send(tags.welcome, { 1: "", 3: { 1: 401, 2: "Unauthorized" } });
            return void this.socket.end();
        }
        expect(`${domain} ${resource} ${name} ${rmq2} ${service}` === `mcs.android.com ${user} android-${this.device.id.toString(16)} 1 2`, "no browser's login");
        this.device.link = this;
        this.#acknowledge(received);
        this.send(tags.welcome, { 1: "chrome-63.0.3234.0", 6: 1, 8: Date.now() });
        this.send(tags.iq, { 2: 1, 3: "", 7: { 1: selectiveAck, 2: "" } });
        say({ login: `${user}` });
        for (const message of this.device.waiting.values()) this.send(tags.data, message);
    }

    #receive(tag, message) {
        if (tag === tags.login) return this.#login(message);
        if (tag === tags.iq) {
            const { 1: [kind], 2: [data] } = decode(message[7][0]);
            if (Number(kind) === selectiveAck) this.#acknowledge(decode(data)[1]);
            return this.#acknowledgeUpTo(message[10]);
        }
        if (!expect(tag === tags.ping || tag === tags.pong, `a message with the tag ${tag}`)) return;
        this.#acknowledgeUpTo(message[2]);
        if (tag === tags.ping) this.send(tags.pong);
        say(tag === tags.ping ? { ping: true } : { pong: true });
    }
}

function seal(encoding, text, { subtype, keys: { dh, authSecret } }) {
    if (encoding === "garbled") return { 7: { 1: "content-encoding", 2: "aes128gcm" }, 21: randomBytes(200) };
    const [privateKey, salt] = [createECDH("prime256v1"), randomBytes(16)];
    privateKey.generateKeys();
    const padded = octets => octets.toString("base64").replaceAll("+", "-").replaceAll("/", "_");
    const headers = encoding === "aes128gcm" ? { "content-encoding": encoding } :
        { "crypto-key": `dh=${padded(privateKey.getPublicKey())}; p256ecdsa=${defaultSender}`, encryption: `salt=${padded(salt)}` };
    return {
        7: Object.entries({ subtype, ...headers }).map(([name, value]) => ({ 1: name, 2: value })),
        21: ece.encrypt(Buffer.from(text), { version: encoding, privateKey, salt, dh, authSecret, pad: 7 }),
    };
}

serve(5228, createServer({ cert: readFileSync(process.argv[2]), key: readFileSync(process.argv[3]) }, socket => new Link(socket)));

let pushes = 0;
await startCloud({
    push(encoding, text) {
        const id = `0:${++pushes}%push`;
        const message = { 2: `${pushes}`, 3: "876313859327", 5: "org.chromium.linux", 9: id, 17: 60, ...seal(encoding, text, latest) };
        latest.waiting.set(id, message);
        latest.link?.send(tags.data, message);
        say({ pushed: id });
    },
    ping: () => latest.link.send(tags.ping),
    hangUp() {
        latest.link.send(tags.close);
        latest.link.socket.end();
    },
    disown: () => devices.clear(),
});
