// A Reolink camera's own protocol, on any byte stream. See reolink.mjs.

import { execFile } from "node:child_process";
import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { networkInterfaces } from "node:os";

import { say } from "./device.mjs";
import { body, documents, extension, textOf } from "./reolink-documents.mjs";
import { play } from "./reolink-media.mjs";

export const state = {
    uid: "",
    password: "secret12",
    name: "Camera",
    model: "RLC-520A",
    serial: "00000000000001",
    nonce: undefined,  // otherwise a new one for each login
    newer: false,  // its first answer names several ways to sign in, the password among them
    accountOnly: false,  // so does this one's, but it takes no password
    chosen: 0x12,  // the cipher after the login: 0 is none, 1 the older one, 2, 3 and 0x12 are AES
    streams: {},  // mainStream, subStream: {codec: H264 or H265, width, height, and the files video, sound, picture}
    cipher: "none",  // of pictures and video: none, all, or start (of each message, with its length)
    battery: { batteryPercent: 87, chargeStatus: "none", lowPower: 0 },
    views: [],  // {id, name}; null if it can't turn
    busy: 0,  // so many steering commands are answered 400
    keepAliveMS: 0,  // how often it asks whether a signed-in client is still there
    statuses: {},
    refusesAlarms: false,  // answers the request for alarms with 400, but sends them
    ports: {},  // whether each has been turned on
    loss: 0,
    swaps: 0,
    dead: false,
};

const magic = 0x0abcdef0;
const classes = { legacy: 0x6514, nonce: 0x6614, modern: 0x6414, reply: 0x0000 };
const [hostChannel, alarmChannel] = [250, 251];
const [alarmReport, keepAlive] = [33, 234];
const xorKey = Buffer.from("1f2d3c4b5a6978ff", "hex");
const maxChunk = 40_000;  // of pictures and video in one message
const empty = Buffer.alloc(0);

// After more than three wrong passwords a camera refuses the right one, too.
const maxWrong = 3;
let wrongPasswords = 0;

const sessions = new Set();

export const hardwareAddress = () => Object.values(networkInterfaces()).flat().find(({ internal }) => !internal).mac;

const xor = (octets, channel) => octets.map((octet, i) => octet ^ xorKey[(channel + i) % 8] ^ channel);
const aes = (make, key, octets) => make("aes-128-cfb", key, "0123456789abcdef").update(octets);
const hash = text => createHash("md5").update(text).digest("hex").toUpperCase().slice(0, 31);

function expect(truth, what) {
    if (!truth) throw new Error(what);
}

class Session {
    key;  // once it is signed in
    nonce;
    subscribed = false;
    stopVideo;
    #unread = empty;

    constructor(stream) {
        this.stream = stream;
        const asking = state.keepAliveMS && setInterval(() => this.key && this.send({ command: keepAlive, id: 0 }, 0), state.keepAliveMS);
        sessions.add(this);
        stream.on("data", octets => this.#receive(octets)).on("error", () => {});
        stream.on("close", () => {
            sessions.delete(this);
            clearInterval(asking);
            this.stopVideo?.();
            say({ closed: true });
        });
    }

    #receive(octets) {
        if (!this.stream.writable) return;  // it has hung up
        for (this.#unread = Buffer.concat([this.#unread, octets]); this.#unread.length >= 20;) {
            const unread = this.#unread;
            const isLegacy = unread.readUInt16LE(18) === classes.legacy;
            const start = isLegacy ? 20 : 24;
            const end = start + unread.readUInt32LE(8);
            if (unread.length < end) return;
            this.#unread = unread.subarray(end);
            try {
                expect(unread.readUInt32LE(0) === magic, "no magic");
                expect(unread.toString("hex", 16, 20) === (isLegacy ? "12dc1465" : "00001464"), "another class");
                const request = { command: unread.readUInt32LE(4), id: unread.readUInt32LE(12), channel: unread[12], isLegacy };
                const split = start + (isLegacy ? 0 : unread.readUInt32LE(20));
                const [head, text] = [unread.subarray(start, split), unread.subarray(split, end)].map(part => this.#decipher(request, part));
                const channel = Number(textOf(head, "channelId") ?? request.channel);
                this.#handle({ ...request, channel, text });
            } catch (error) {
                say({ wrong: error.message });
            }
        }
    }

    #decipher({ command, channel }, part) {
        const text = (command === 1 ? xor(part, channel) : this.#crypt(createDecipheriv, part, channel)).toString();
        expect(text === "" || text.trimStart().startsWith("<?xml "), `command ${command} has no document`);
        return text;
    }

    #handle(request) {
        const { command } = request;
        say({ command });
        if (command in state.statuses) return state.statuses[command] && this.send(request, state.statuses[command]);
        if (!this.key && command !== 1) return this.send(request, 401);
        if (handlers[command]) handlers[command](this, request);
        else this.send(request, 405);
    }

    #crypt(make, part, channel) {
        if (!this.key || state.chosen === 1) return xor(part, channel);
        return state.chosen === 0 ? part : aes(make, this.key, part);
    }

    encipher(part, { id }) {
        return this.#crypt(createCipheriv, Buffer.from(part), id & 0xff);
    }

    // `first` is enciphered here. With a payload it is the extension.
    send(request, status, first = "", payload = empty, kind = classes.reply) {
        const { command, id } = request;
        const enciphered = this.encipher(first, request);
        const header = Buffer.alloc(24);
        [magic, command, enciphered.length + payload.length, id, status + kind * 0x10000, payload.length && enciphered.length]
            .forEach((value, i) => header.writeUInt32LE(value, 4 * i));
        if (this.stream.writable) this.stream.write(Buffer.concat([header.subarray(0, kind === classes.nonce ? 20 : 24), enciphered, payload]));
    }

    // Pictures and video.
    sendOctets(request, octets) {
        for (let at = 0; at < octets.length; at += maxChunk) {
            const chunk = octets.subarray(at, at + maxChunk);
            const length = { none: 0, all: chunk.length, start: Math.min(chunk.length, 1024) }[state.cipher];
            const head = extension({ binaryData: 1, ...(state.cipher === "start" && { encryptLen: length }) });
            this.send(request, 200, head, Buffer.concat([this.encipher(chunk.subarray(0, length), request), chunk.subarray(length)]));
        }
    }
}

export const serveSession = stream => new Session(stream);

function login(session, request) {
    if (request.isLegacy) {
        Object.assign(session, { key: undefined, nonce: state.nonce ?? randomBytes(8).toString("hex") });
        const ways = { authTypeList: { authType: ["password", "sigV1", "sigV3", "authLogin", "getAccesskey"] }, sigVer: "v3" };
        const offer = body({ Encryption: { type: "md5", nonce: session.nonce, ...((state.newer || state.accountOnly) && ways) } });
        return session.send(request, 0xdd00 + state.chosen, offer, empty, classes.nonce);
    }
    const given = name => textOf(request.text, name);
    const right = given("userName") === hash(`admin${session.nonce}`) && given("password") === hash(state.password + session.nonce);
    if (!right) wrongPasswords++;
    const good = right && !state.accountOnly && wrongPasswords <= maxWrong;
    say({ login: good });
    session.send(request, good ? 200 : 401, good ? body({ DeviceInfo: { type: "ipc", channelNum: 1 } }) : "");
    if (good) session.key = Buffer.from(hash(`${session.nonce}-${state.password}`).slice(0, 16));
}

function startVideo(session, request) {
    const name = textOf(request.text, "streamType");
    expect(textOf(request.text, "handle") === { mainStream: "0", subStream: "256" }[name], `the handle of ${name}`);
    if (!state.streams[name]) return session.send(request, 400);
    say({ live: name });
    session.send(request, 200);
    session.stopVideo = play(state.streams[name], packet => session.sendOctets(request, packet));
}

function snapshot(session, request) {
    const name = textOf(request.text, "streamType");
    const file = state.streams[`${name}Stream`]?.picture;
    if (!file) return session.send(request, 400);
    const picture = readFileSync(file);
    say({ snapshot: name });
    session.send(request, 200, body({ Snap: { channelId: 0, fileName: "01.jpg", time: 0, pictureSize: picture.length } }));
    session.sendOctets(request, picture);
    session.send(request, 200);
}

function preset({ text }) {
    const [id, name, command] = [Number(textOf(text, "id")), textOf(text, "name"), textOf(text, "command")];
    if (command === "setPos") state.views = [...state.views.filter(view => view.id !== id), { id, name }];
    say({ preset: command, id, name });
}

// Mails as these settings say, and gives whether that went well.
function mail(settings) {
    const of = name => textOf(settings, name);
    return new Promise(resolve => execFile("curl", [
        "--silent", "--noproxy", "*", "--max-time", "30", `${of("ssl") === "1" ? "smtps" : "smtp"}://${of("smtpServer")}:${of("smtpPort")}`,
        "--user", `${of("userName")}:${of("password")}`, "--login-options", "AUTH=LOGIN",
        "--mail-from", of("userName"), "--mail-rcpt", of("address1"), "--upload-file", "-",
    ], error => resolve(!error)).stdin.on("error", () => {}).end(`Subject: Motion Detected from ${state.name}\r\n\r\nAlarm\r\n`));
}

// These make handlers. `act` may give the document of the answer.

const plain = act => (session, request) => session.send(request, 200, act(request, session) ?? "");

const ofHost = handler => (session, request) => {
    expect(request.channel === hostChannel, `command ${request.command} is the host's`);
    handler(session, request);
};

const ofChannel = handler => (session, request) => {
    expect(request.channel === 0, `command ${request.command} is the channel's`);
    handler(session, request);
};

const steering = act => ofChannel((session, request) => (!state.views || state.busy-- > 0 ? session.send(request, 400) : plain(act)(session, request)));

// By command. Each is called with the session and {command, id, channel, text}.
export const handlers = {
    1: ofHost(login),
    2: ofHost(plain(() => say({ loggedOut: true }))),
    3: startVideo,
    4: plain(({ text }, session) => {
        session.stopVideo?.();
        say({ stopped: textOf(text, "streamType") });
    }),
    18: steering(({ text }) => say({ steered: textOf(text, "command"), speed: textOf(text, "speed") })),
    19: steering(preset),
    31(session, request) {
        expect(request.channel === alarmChannel, "alarms are asked for on another channel");
        session.subscribed = true;
        say({ subscribed: true });
        session.send(request, state.refusesAlarms ? 400 : 200);
    },
    36: ofHost(plain(({ text }) => {
        const [, port] = text.match(/<(\w+)Port\b/);
        say({ port, on: (state.ports[port] = textOf(text, "enable") === "1") });
    })),
    59: ofHost(plain(({ text }) => say({ password: (state.password = textOf(text, "password")) }))),
    76: ofHost(plain(() => body({ Ip: { mac: hardwareAddress() } }))),
    80: ofHost(plain(() => body({ VersionInfo: {
        name: state.name, type: state.model, serialNumber: state.serial, hardwareVersion: "IPC_523", firmwareVersion: "v3.1.0.2368",
    } }))),
    109: ofChannel(snapshot),
    141: ofHost(async (session, request) => {
        const sent = await mail(request.text);
        say({ testMail: sent });
        session.send(request, sent ? 200 : 482);
    }),
    190: steering(() => body({ PtzPreset: { channelId: 0, presetList: { preset: state.views } } })),
    [keepAlive]: () => {},
    253: ofChannel((session, request) => (state.uid && state.battery ? session.send(request, 200, body({ BatteryInfo: state.battery })) : session.send(request, 405))),
};

// The channel's documents come behind an extension, the host's without one.
for (const [number, document] of Object.entries(documents)) {
    const addressed = document.host ? ofHost : ofChannel;
    handlers[number] = addressed(document.host ? plain(() => document.text) :
        (session, request) => session.send(request, 200, extension({ channelId: 0 }), session.encipher(document.text, request)));
    if (document.write) handlers[document.write] = addressed(plain(({ text }) => say({ written: Number(number), document: (document.text = text) })));
}

export const controls = {
    set: json => void Object.assign(state, JSON.parse(json)),
    document: (number, json) => void (documents[number].text = JSON.parse(json)),
    alarm(status, AItype = "none") {
        const report = body({ AlarmEventList: { AlarmEvent: { channelId: 0, status, AItype, recording: 0 } } });
        for (const session of sessions) if (session.subscribed) session.send({ command: alarmReport, id: 0 }, 200, report);
    },
    async wake(reason = "pir") {
        const hook = documents[806].text;
        expect(textOf(hook, "enable") === "1", "it has no webhook");
        const post = JSON.stringify({ uid: state.uid, data: { event: "wake", reason } });
        say({ posted: (await fetch(textOf(hook, "url"), { method: "POST", body: post })).status });
    },
    async mail() {
        expect(textOf(documents[217].text, "enable") === "1", "its mails are off");
        say({ mailed: await mail(documents[42].text) });
    },
    hangUp() {
        for (const { stream } of sessions) stream.end();
    },
};
