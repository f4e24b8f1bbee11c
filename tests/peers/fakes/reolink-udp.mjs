// The byte stream over UDP of Reolink's battery cameras. Every link gets a port of its own.
//
// Of the camera's state it reads `uid`; `loss` and `swaps`, the shares of datagrams that get lost or overtaken, in both
// directions; and `dead`, with which it neither hears nor says anything. It prints {linked} and {goodbye}.

import { randomInt } from "node:crypto";
import { createSocket } from "node:dgram";
import { Duplex } from "node:stream";
import { crc32 } from "node:zlib";

import { say, serveDatagrams } from "./device.mjs";
import { textOf } from "./reolink-documents.mjs";

const magic = { negotiation: 0x2a87cf3a, ack: 0x2a87cf20, data: 0x2a87cf10 };
const table = Buffer.from("4b3c2d1f8d7f6c5a4b2e17385a6371822b1a3f86d8f7c6a5b4e17183a5d3f217", "hex");
const none = 0xffffffff;
const maxPayload = 1330;
const resendAfter = 100;  // milliseconds
const maxResent = 64;  // at a time
const maxSilence = 30_000;  // milliseconds; a goodbye may get lost

const words = (...numbers) => Buffer.from(Uint32Array.from(numbers).buffer);
const checksum = octets => ~crc32(octets, 0xffffffff) >>> 0;

function scramble(octets, transaction) {
    const key = words(...[0, 1, 2, 3, 4, 5, 6, 7].map(i => table.readUInt32LE(4 * i) + transaction));
    return octets.map((octet, i) => octet ^ key[i % 32]);
}

function negotiation(name, content, transaction = randomInt(1, 256)) {
    const body = scramble(Buffer.from(`<P2P>\n<${name}>\n${content}</${name}>\n</P2P>\n`), transaction);
    return Buffer.concat([words(magic.negotiation, body.length, 1, transaction, checksum(body)), body]);
}

// The text of a negotiation packet, or "".
function negotiated(packet) {
    const body = packet.subarray(20);
    const good = packet.length >= 20 && packet.readUInt32LE(0) === magic.negotiation && packet.readUInt32LE(4) === body.length &&
        packet.readUInt32LE(8) === 1 && packet.readUInt32LE(16) === checksum(body);
    if (!good) say({ wrong: `a datagram that begins ${packet.toString("hex", 0, 20)}` });
    return good ? scramble(body, packet.readUInt32LE(12)).toString() : "";
}

// Stands before `pass`, and loses and swaps what goes through.
function badRadio(state, pass) {
    let overtaken;
    return packet => {
        if (state.dead || Math.random() < state.loss) return;
        if (!overtaken && Math.random() < state.swaps) return void (overtaken = packet);
        pass(packet);
        if (overtaken) pass(overtaken);
        overtaken = undefined;
    };
}

class Link extends Duplex {
    #did = randomInt(1, 1000);
    #socket = createSocket({ type: "udp4", recvBufferSize: 1 << 20 });
    #next = 0;
    #unacknowledged = new Map();  // {packet, sent}, by number
    #wanted = 0;
    #early = new Map();  // payloads, by number
    #ticker = setInterval(() => this.#resend(), 20);
    #silence = setTimeout(() => this.destroy(), maxSilence);

    constructor(state, cid, { address, port }) {
        super({ allowHalfOpen: false });
        this.cid = cid;
        this.ids = `<cid>${cid}</cid>\n<did>${this.#did}</did>\n`;
        this.send = badRadio(state, packet => this.#socket?.send(packet, port, address));
        this.#socket.on("message", badRadio(state, packet => this.#receive(packet))).on("error", () => {});
    }

    #receive(packet) {
        const kind = packet.readUInt32LE(0);
        this.#silence.refresh();
        if (kind !== magic.ack && kind !== magic.data) return this.#negotiate(negotiated(packet));
        if (packet.readUInt32LE(4) !== this.#did) return say({ wrong: "a packet for another connection" });
        if (kind === magic.ack) this.#acknowledged(packet.readUInt32LE(16), packet.subarray(28));
        else if (packet.length > 20 + maxPayload) say({ wrong: `a packet of ${packet.length} octets` });
        else this.#take(packet.readUInt32LE(12), packet.subarray(20));
    }

    #negotiate(text) {
        if (!text.includes(this.ids)) return say({ wrong: text });
        if (text.includes("<C2D_HB>")) this.send(negotiation("D2C_HB", this.ids));
        if (text.includes("<C2D_DISC>")) {
            say({ goodbye: true });
            this.destroy();
        }
    }

    #acknowledged(upTo, bitmap) {
        if (upTo === none) return;
        for (const number of this.#unacknowledged.keys()) {
            if (number <= upTo || bitmap[number - upTo - 1]) this.#unacknowledged.delete(number);
        }
    }

    #take(number, payload) {
        if (number >= this.#wanted) this.#early.set(number, payload);
        for (; this.#early.has(this.#wanted); this.#early.delete(this.#wanted++)) this.push(this.#early.get(this.#wanted));
        const length = this.#wanted === 0 ? 0 : Math.max(this.#wanted - 1, ...this.#early.keys()) + 1 - this.#wanted;
        const bitmap = Buffer.alloc(length).map((_, k) => this.#early.has(this.#wanted + k));
        this.send(Buffer.concat([words(magic.ack, this.cid, 0, this.#wanted ? 0 : none, this.#wanted - 1, 0, length), bitmap]));
    }

    #transmit(waiting) {
        waiting.sent = performance.now();
        this.send(waiting.packet);
    }

    #resend() {
        const due = this.#unacknowledged.values().filter(({ sent }) => performance.now() - sent > resendAfter);
        for (const waiting of due.take(maxResent)) this.#transmit(waiting);
    }

    _read() {}

    _write(octets, _, done) {
        for (let at = 0; at < octets.length; at += maxPayload) {
            const payload = octets.subarray(at, at + maxPayload);
            const waiting = { packet: Buffer.concat([words(magic.data, this.cid, 0, this.#next, payload.length), payload]) };
            this.#unacknowledged.set(this.#next++, waiting);
            this.#transmit(waiting);
        }
        done();
    }

    _final(done) {
        this.send(negotiation("D2C_DISC", this.ids));
        setTimeout(() => this.destroy(), 20);
        done();
    }

    _destroy(error, done) {
        clearInterval(this.#ticker);
        clearTimeout(this.#silence);
        this.#socket.close();
        this.#socket = undefined;
        done(error);
    }
}

// Calls `accept` with a stream for every new link.
export function serveUDP(state, accept) {
    const links = new Map();  // by the client's id; those that have ended stay, for requests that come late
    function request(packet, _, from) {
        const text = state.dead ? "" : negotiated(packet);
        if (!text.includes("<C2D_C>") || textOf(text, "uid") !== state.uid) return;
        if (textOf(text, "port") !== `${from.port}` || textOf(text, "mtu") !== "1350") return say({ wrong: text });
        const cid = Number(textOf(text, "cid"));
        if (!links.has(cid)) {
            links.set(cid, new Link(state, cid, from));
            say({ linked: true });
            accept(links.get(cid));
        }
        const link = links.get(cid);
        const accepted = `<timer>\n<def>3000</def>\n</timer>\n<rsp>0</rsp>\n${link.ids}`;
        link.send(negotiation("D2C_C_R", accepted, packet.readUInt32LE(12)));  // the request's transaction
    }
    for (const port of [2018, 2015]) serveDatagrams(port, request);
}
