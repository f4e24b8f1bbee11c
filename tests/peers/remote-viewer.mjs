// A phone that watches a secure-video camera from outside: remote-viewer.mjs FOLDER, with the pairing of
// hap-controller.mjs. WebRTC comes from the package "werift", and ffmpeg decodes the frames after SFrame is
// removed. A refused command gives the error "status N". Commands:
//
//     solicit             asks for an offer, and says {sdp, candidates}
//     crowd N             N viewers ask at once, each on its own connection; prints {statuses}
//     answer [layers]     takes the latest offer; its simulcast layer only with that word
//     reoffer [restart]   of ICE
//     keyframe            asks for one
//     end [ID]            over HomeKit; by default its own view
//     hangup              over WebRTC
//
// It prints {state}, {answer: its SDP}, {senderReport: kind}, and the messages of camera/decoder.mjs.

import { strict as assert } from "node:assert";
import { RTCPeerConnection, RTCRtpCodecParameters, RtcpSrPacket, RtpPacket } from "werift";

import { Accessory, decode } from "./camera/accessory.mjs";
import { decodeRTP, decodeStream, pictures, sound } from "./camera/decoder.mjs";
import { opener } from "./camera/sframe.mjs";
import { print, run } from "./command-line.mjs";

const [solicitOffer, provideAnswer, sessionControl, reoffer] = ["8053", "8054", "8056", "8058"];
const [firstPiece, lastPiece] = [0x80, 0x40];
const withSFrame = { 1: 1 };

// Sorts a stream's packets, joins their pieces, and passes on each decrypted frame with its last packet's header.
function frames(open, take) {
    const waiting = new Map();
    let [next, pieces, count] = [undefined, [], 0];
    return packet => {
        next ??= packet.header.sequenceNumber;
        waiting.set(packet.header.sequenceNumber, packet);
        while (waiting.has(next)) {
            const { header, payload } = waiting.get(next);
            waiting.delete(next);
            next = (next + 1) & 0xffff;
            assert.equal(payload[0] & ~lastPiece, pieces.length === 0 ? firstPiece : 0, "a piece's descriptor");
            assert(payload[0] & lastPiece ? payload.length <= 1200 : payload.length === 1200 && !header.marker, "a piece's size");
            pieces.push(payload.subarray(1));
            if (!(payload[0] & lastPiece)) continue;
            const { counter, plain } = open(Buffer.concat(pieces.splice(0)));
            assert.equal(counter, count++, "a frame's counter");
            take(plain, header);
        }
    };
}

// Replaces the lengths before the NAL units by start codes.
function annexB(unit) {
    for (let at = 0, size; at !== unit.length; at += 4 + size) {
        size = unit.readUInt32BE(at);
        unit.writeUInt32BE(1, at);
    }
    return unit;
}

function check(status) {
    if (status[0] !== 0) throw new Error(`status ${status[0]}`);
}

function newConnection() {
    const rtcpFeedback = [{ type: "nack" }, { type: "nack", parameter: "pli" }];
    return new RTCPeerConnection({
        iceServers: [],
        iceUseDefaultStunServer: false,
        bundlePolicy: "max-bundle",
        codecs: {
            video: [new RTCRtpCodecParameters({ mimeType: "video/H265", clockRate: 90000, rtcpFeedback })],
            audio: [new RTCRtpCodecParameters({ mimeType: "audio/opus", clockRate: 48000, channels: 2 })],
        },
    });
}

class View {
    connection = newConnection();
    #sources = {};

    constructor(offer) {
        const { 1: baseKey, 2: keyID } = decode(offer[5]);
        Object.assign(this, { id: offer[1], sdp: `${offer[2]}`, key: { baseKey, keyID: Number(keyID.readBigUInt64LE()) } });
        this.connection.connectionStateChange.subscribe(state => print({ state }));
    }

    async answer(layers) {
        this.screen = decodeStream("hevc", pictures);
        this.speaker = await decodeRTP({ kind: "audio", payloadType: 110, codec: "opus/48000/2" }, sound);
        // With a layer, werift drops all packets that don't name it in a header extension.
        const sdp = layers ? this.sdp : this.sdp.replace(/^a=(rid|simulcast):.*\r\n/gm, "");
        await this.connection.setRemoteDescription({ type: "offer", sdp });
        this.#listen("video", 6, (unit, { marker, timestamp }) => {
            assert(marker, "a picture's marker");
            assert.equal((timestamp - (this.shown ?? timestamp - 9000)) >>> 0, 9000, "a picture's time");
            this.shown = timestamp;
            this.screen.stdin.write(annexB(unit));
        });
        this.#listen("audio", 8, (opus, header) => this.speaker.send(new RtpPacket(header, opus).serialize()));
        return this.describe(this.connection.createAnswer());
    }

    #receiver(kind) {
        return this.connection.getReceivers().find(receiver => receiver.kind === kind);
    }

    #listen(kind, suite, take) {
        const ssrc = (this.#sources[kind] = Number(this.sdp.match(`m=${kind}[^]*?a=ssrc:(\\d+)`)[1]));
        const join = frames(opener({ ...this.key, suite, ssrc }), take);
        this.#receiver(kind).track.onReceiveRtp.subscribe(packet => {
            try {
                join(packet);
            } catch (error) {
                print({ complaint: `${kind}: ${error.message}` });
            }
        });
        this.#receiver(kind).onRtcp.subscribe(({ type }) => type === RtcpSrPacket.type && print({ senderReport: kind }));
    }

    async describe(description) {
        const { connection } = this;
        await connection.setLocalDescription(await description);
        while (connection.iceGatheringState !== "complete") await connection.iceGatheringStateChange.asPromise();
        return connection.localDescription.sdp;
    }

    askForKeyFrame() {
        return this.#receiver("video").sendRtcpPLI(this.#sources.video);
    }

    closeDecoders() {
        this.screen?.kill("SIGKILL");
        this.speaker?.close();
    }
}

const camera = await Accessory.connect(process.argv[2]);
const solicit = from => from.write(solicitOffer, { 1: withSFrame }, { response: true });
let view;
const write = (type, items) => camera.write(type, { 1: view.id, ...items }, { response: true });

const status = await run({
    async solicit() {
        const offer = await solicit(camera);
        check(offer[4]);
        await view?.connection.close();
        view?.closeDecoders();
        view = new View(offer);
        print({ sdp: view.sdp, candidates: [offer[3]].flat().map(one => `${decode(one)[1]}`) });
    },
    async crowd(count) {
        const all = await Promise.all(Array.from({ length: count }, () => Accessory.connect(process.argv[2])));
        print({ statuses: (await Promise.all(all.map(solicit))).map(offer => offer[4][0]).sort() });
    },
    async answer(layers) {
        const sdp = await view.answer(layers);
        print({ answer: sdp });
        const candidate = { 1: sdp.match(/candidate:\S+ 1 udp \d+ [\d.]+ .*/)[0], 2: "0" };
        check((await write(provideAnswer, { 2: sdp.replace(/^a=(end-of-)?candidate.*\r\n/gm, ""), 3: candidate }))[2]);
    },
    async reoffer(restart) {
        const offer = await view.describe(view.connection.createOffer({ iceRestart: Boolean(restart) }));
        const { 2: sdp, 3: status } = await write(reoffer, { 2: offer, 3: withSFrame });
        check(status);
        await view.connection.setRemoteDescription({ type: "answer", sdp: `${sdp}` });
        print({ sdp: `${sdp}` });
    },
    keyframe: () => view.askForKeyFrame(),
    async end(id = view.id) {
        check((await camera.write(sessionControl, { 1: Buffer.from(id, "hex"), 2: 1 }, { response: true }))[2]);
    },
    hangup: () => view.connection.close(),
}, []);
view?.closeDecoders();
process.exit(status);
