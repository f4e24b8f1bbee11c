// A Rain Bird controller behind its WiFi module: rainbird [STATE AS JSON]. Port 443 speaks TLS 1.0 with a
// 1024-bit RSA key; port 80 speaks the same without TLS. Besides the commands of device.mjs:
//
//     set STATE          changes members of `state`; "running" is {zone, seconds} or null
//     finish             the running zone's time is up
//     show               prints {state}
//     certificate        takes a new one, and ends all connections
//     drop CODE          carries out the next command with this code, and hangs up without a word
//     plan PLAN          counts the exchanges of schedule work from now on: see `plan`
//
// It prints {certificate: SHA-256}, {handshake: PROTOCOL}, {sip: HEX, port} for every command, {pages} after
// every write of one, {held: HEX}, and {wrong: WHAT} for what a controller would not take.

import { execFileSync } from "node:child_process";
import { X509Certificate, createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import http from "node:http";
import https from "node:https";

import { say, serve, start } from "./device.mjs";

const state = {
    password: "secret",
    serial: "0123456789ABCDEF",
    crowd: 0,  // it also plays so many others: the n-th has the password "secret-n" and the serial n
    model: 0x0005,
    zones: [1, 2, 3, 4],
    supports: [0x4b, 0x42, 0x4c, 0x3b, 0x0b],
    watering: true,
    wet: false,  // the rain sensor
    delay: 0,
    clock: "2021-03-04T05:06:07",  // it stands still
    running: null,
    stacked: [],
    pages: {
        10: "a0001022020300500f", 11: "a00011000200006400", 12: "a00012000200006400",
        60: "a0006000f001e0ffffffff", 61: "a00061ffffffffffffffff", 62: "a00062ffffffffffffffff",
        80: "a00080000700000000000b00000000", 81: "a00081000000000000000000000000",
    },
    replies: {},  // by command, in place of its own
    status: 200,
    error: undefined,  // a code of JSON-RPC
    ...JSON.parse(process.argv[2] ?? "{}"),
};

// Exchanges are counted, except those that a poll may make. Number `lose` is carried out, but its reply breaks
// off. Number `hold` is carried out and never answered. After number `last` nothing arrives any more.
let plan = {};
let counted = 0;
let toDrop;

const sha256 = octets => createHash("sha256").update(octets).digest();
const hex = octets => Buffer.from(octets).toString("hex").toUpperCase();
const word = number => [number >> 8, number & 0xff];

function seal(password, text) {
    const iv = randomBytes(16);
    const cipher = createCipheriv("aes-256-cbc", sha256(password), iv).setAutoPadding(false);
    const padded = `${text}\0`.padEnd(Math.ceil((text.length + 1) / 16) * 16, "\x10");
    return Buffer.concat([sha256(text), iv, cipher.update(padded), cipher.final()]);
}

// The text, if it was sealed with this password.
function open(password, body) {
    if (body.length < 64 || body.length % 16 !== 0) return undefined;
    const cipher = createDecipheriv("aes-256-cbc", sha256(password), body.subarray(32, 48)).setAutoPadding(false);
    const text = cipher.update(body.subarray(48)).toString().replace(/[\0\x10]+$/, "");
    return sha256(text).equals(body.subarray(0, 32)) ? text : undefined;
}

function mask(zones) {
    const octets = Buffer.alloc(4);
    octets.writeUInt32LE(zones.reduce((sum, zone) => sum + 2 ** (zone - 1), 0));
    return octets;
}

const clock = () => new Date(`${state.clock}Z`);
const time = (now = clock()) => [now.getUTCHours(), now.getUTCMinutes(), now.getUTCSeconds()];
const date = (now = clock()) => [now.getUTCDate(), ...word((now.getUTCMonth() + 1) << 12 | now.getUTCFullYear())];
const setClock = milliseconds => void (state.clock = new Date(milliseconds).toISOString().slice(0, 19));
const advance = () => void (state.running = state.stacked.shift() ?? null);

// By code: the command's length, and what it does. That gives the reply's data, or nothing to acknowledge.
const commands = {
    0x02: [1, () => [...word(state.model), 2, 9]],
    0x03: [2, () => [0, ...mask(state.zones)]],
    0x04: [2, ([code]) => [code, state.supports.includes(code)]],
    0x05: [1, (_, serial) => Buffer.from(serial, "hex")],
    0x0b: [1, () => [1, 77, ...word(300)]],
    0x10: [1, () => time()],
    0x11: [4, ([hour, minute, second]) => setClock(clock().setUTCHours(hour, minute, second))],
    0x12: [1, () => date()],
    0x13: [4, ([day, high, low]) => setClock(clock().setUTCFullYear((high & 15) << 8 | low, (high >> 4) - 1, day))],
    0x20: [3, ([, page]) => Buffer.from(state.pages[page.toString(16)], "hex").subarray(1)],
    0x21: [undefined, octets => {
        state.pages[octets[1].toString(16)] = `a0${octets.toString("hex")}`;
        say({ pages: state.pages });
    }],
    0x36: [1, () => word(state.delay)],
    0x37: [3, octets => void (state.delay = octets.readUInt16BE())],
    0x39: [4, octets => void (state.running = { zone: octets.readUInt16BE(), seconds: octets[2] * 60 })],
    0x3b: [2, () => [0, 0, 0, ...word(state.running?.seconds ?? 0), 0, 0, state.running?.zone ?? 0, 0, 0, 0]],
    0x3e: [1, () => [state.wet]],
    0x3f: [2, () => [0, ...mask(state.running ? [state.running.zone] : [])]],
    0x40: [1, () => void Object.assign(state, { running: null, stacked: [] })],
    0x42: [2, advance],
    0x48: [1, () => [state.watering]],
    0x4b: [4, ([, zone, minutes]) => {
        state.stacked.push({ zone, seconds: minutes * 60 });
        if (!state.running) advance();
    }],
    0x4c: [1, () => [
        ...time(), ...date(), ...word(state.delay), state.wet, state.watering, ...word(100),
        ...word(state.running?.seconds ?? 0), state.running?.zone ?? 0,
    ]],
};

function carryOut(sip, serial) {
    const [code] = sip;
    if (state.replies[hex(sip)]) return state.replies[hex(sip)];
    const optional = [0x4b, 0x42, 0x4c, 0x3b, 0x0b].includes(code);
    if (!commands[code] || (optional && !state.supports.includes(code))) return hex([0, code, 1]);
    const [length = sip.length, act] = commands[code];
    if (sip.length !== length) say({ wrong: `the length of ${hex(sip)}` });
    const data = act(sip.subarray(1), serial);
    return hex(data ? [code + 0x80, ...data] : [1, code]);
}

// Who is asked what: {password, serial, text}.
function addressee(body) {
    for (let number = 0; number <= state.crowd; number++) {
        const password = number ? `secret-${number}` : state.password;
        const text = open(password, body);
        if (text) return { password, text, serial: number ? `${number}`.padStart(16, "0") : state.serial };
    }
}

function answer(port, request, body, response) {
    const reply = octets => response.writeHead(200, { "Content-Length": octets.length }).end(octets);
    const head = [request.method, request.url, ...["content-type", "user-agent", "accept-language", "accept"].map(name => request.headers[name])].join(" ");
    if (head !== "POST /stick application/octet-stream RainBird/2.0 CFNetwork/811.5.4 Darwin/16.7.0 en */*") say({ wrong: head });
    if (state.status !== 200) return response.writeHead(state.status).end();

    const { password, serial, text } = addressee(body) ?? {};
    if (!text) return reply(seal(state.password, '{"error":{"code":-32700}}'));
    const { id, method, params: { data, length } } = JSON.parse(text);
    if (method !== "tunnelSip" || data.length !== length * 2) return say({ wrong: text });
    const sealed = members => seal(password, JSON.stringify({ jsonrpc: "2.0", id, ...members }));
    if (state.error) return reply(sealed({ error: { code: state.error, message: "no" } }));

    if (counted >= plan.last) return request.socket.destroy();
    const number = ["4C", "05"].includes(data) ? undefined : ++counted;
    say({ sip: data, port });
    const result = carryOut(Buffer.from(data, "hex"), serial);
    const whole = sealed({ result: { length: result.length / 2, data: result } });
    if (data.startsWith(toDrop)) {
        toDrop = undefined;
        request.socket.destroy();
    } else if (number && number === plan.lose) {
        response.writeHead(200, { "Content-Length": whole.length, Connection: "close" }).end(whole.subarray(0, 40));
    } else if (number && number === plan.hold) {
        say({ held: data });
    } else {
        reply(whole);
    }
}

const listener = port => (request, response) =>
    request.toArray().then(pieces => answer(port, request, Buffer.concat(pieces), response), () => {});

function oldTLS() {
    const words = "req -x509 -newkey rsa:1024 -nodes -subj /CN=lnk -keyout -".split(" ");
    const pem = execFileSync("openssl", words, { stdio: ["ignore", "pipe", "ignore"] });
    say({ certificate: sha256(new X509Certificate(pem).raw).toString("hex") });
    return { key: pem, cert: pem, minVersion: "TLSv1", maxVersion: "TLSv1", ciphers: "AES128-SHA:@SECLEVEL=0" };
}

const secure = https.createServer({ ...oldTLS(), keepAliveTimeout: 0 }, listener(443));
const secured = new Set();
secure.on("secureConnection", socket => {
    secured.add(socket.on("close", () => secured.delete(socket)));
    say({ handshake: socket.getProtocol() });
});
serve(443, secure);
serve(80, http.createServer({ keepAliveTimeout: 0 }, listener(80)));

await start({
    set: json => Object.assign(state, JSON.parse(json)),
    finish: advance,
    show: () => say({ state }),
    certificate() {
        secure.setSecureContext(oldTLS());
        for (const socket of secured) socket.destroy();
    },
    drop: code => (toDrop = code),
    plan: json => ([plan, counted] = [JSON.parse(json), 0]),
});
