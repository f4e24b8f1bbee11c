// A phone that watches a HomeKit camera, ordinary or secure-video: viewer.mjs FOLDER, with the pairing of
// hap-controller.mjs. It tells the camera its own ports and speaks RTCP there, while ffmpeg decrypts and
// decodes the media. Commands:
//
//     snapshot            says {snapshot: the JPEG in base64}
//     setup               prepares a live view; a refusal is the error "status N", as with the next two
//     start WIDTH HEIGHT KBPS [both|pictures|nothing]     the last is what ffmpeg is to decode
//     end
//     reports 0|1         whether it sends receiver reports; at first it does
//     keyframe            asks for one
//     talk HEX...         sends these packets of Opus, 20 ms each
//
// It prints {picture: MD5 of its pixels}, {sound: {hertz, rms}} for every half second, {senderReport: kind,
// packets}, and {complaint} for problems found by ffmpeg or by the viewer itself. It also prints {starting} and
// {firstPacket: kind}, with times on the fakes' clock.

import { randomBytes } from "node:crypto";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import {
    isRtcp, PictureLossIndication, RtcpPacketConverter, RtcpPayloadSpecificFeedback, RtcpReceiverInfo, RtcpRrPacket,
    RtcpSrPacket, RtpHeader, SrtcpSession, SrtpSession,
} from "werift";

import { Accessory, decode, u16, u32 } from "./camera/accessory.mjs";
import { decodeRTP, pictures, sound } from "./camera/decoder.mjs";
import { print, run } from "./command-line.mjs";
import { say } from "./fakes/device.mjs";

const [selectedStream, setupEndpoints, streamingControl] = ["117", "118", "8045"];
const [videoType, audioType, rate] = [99, 110, 16000];

async function bound() {
    const socket = createSocket({ type: "udp4", recvBufferSize: 1 << 22 }).bind();
    await once(socket, "listening");
    return socket;
}

// The video or audio of one live view.
class Track {
    ssrc = randomBytes(4).readUInt32BE();
    key = randomBytes(16);
    salt = randomBytes(14);
    #sent = 0;

    static async open(kind, payloadType) {
        const track = Object.assign(new Track(), { kind, payloadType, socket: await bound() });
        const { key, salt } = track;
        const keys = { localMasterKey: key, localMasterSalt: salt, remoteMasterKey: key, remoteMasterSalt: salt };
        track.srtp = new SrtpSession({ keys, profile: 1 });
        track.srtcp = new SrtcpSession({ keys, profile: 1 });
        track.socket.on("message", (datagram, from) => track.#receive(datagram, from));
        return track;
    }

    get parameters() {
        return { 1: 0, 2: this.key, 3: this.salt };  // AES-128 with a tag of 80 bits
    }

    async decode(codec, output) {
        const { kind, payloadType, key, salt } = this;
        this.decoder = await decodeRTP({ kind, payloadType, codec, secret: Buffer.concat([key, salt]) }, output);
    }

    #receive(datagram, { port }) {
        if (port !== this.camera.port) print({ complaint: `${this.kind} from the port ${port}` });
        if (isRtcp(datagram)) {
            for (const { type, senderInfo } of RtcpPacketConverter.deSerialize(this.srtcp.decrypt(datagram))) {
                if (type === RtcpSrPacket.type) print({ senderReport: this.kind, packets: senderInfo.packetCount });
            }
            return;
        }
        const { ssrc, sequenceNumber } = RtpHeader.deSerialize(datagram);
        if (ssrc !== this.camera.ssrc) print({ complaint: `${this.kind} with the SSRC ${ssrc}` });
        if (this.highestSequence === undefined) say({ firstPacket: this.kind });
        this.highestSequence = sequenceNumber;
        this.decoder?.send(datagram);
    }

    #send(datagram) {
        this.socket.send(datagram, this.camera.port, this.camera.address);
    }

    report(...more) {
        const reports = [new RtcpReceiverInfo({
            ssrc: this.camera.ssrc, highestSequence: this.highestSequence ?? 0,
            fractionLost: 0, packetsLost: 0, jitter: 0, lsr: 0, dlsr: 0,
        })];
        const packets = [new RtcpRrPacket({ ssrc: this.ssrc, reports }), ...more];
        this.#send(this.srtcp.encrypt(Buffer.concat(packets.map(packet => packet.serialize()))));
    }

    talk(payload) {
        const { ssrc, payloadType } = this;
        const sequenceNumber = ++this.#sent;
        const header = new RtpHeader({ ssrc, payloadType, sequenceNumber, timestamp: (sequenceNumber * rate) / 50 });
        this.#send(this.srtp.encrypt(payload, header));
    }

    close() {
        this.decoder?.close();
        this.socket.close();
    }
}

async function ownAddress(towards) {
    const socket = createSocket("udp4");
    await new Promise(connected => socket.connect(9, towards, connected));
    const { address } = socket.address();
    socket.close();
    return address;
}

function check(status) {
    if (status[0] !== 0) throw new Error(`status ${status[0]}`);
}

const camera = await Accessory.connect(process.argv[2]);
const secure = camera.has(streamingControl);
let session, video, audio;
let [started, reporting] = [false, true];
setInterval(() => started && reporting && [video, audio].forEach(track => track.report()), 100);

function selection(width, height, kbps) {
    const [start, h264, main, level4, opus, at16kHz, packetMS] = [1, 0, 1, 2, 3, 1, 20];
    const interval = Buffer.from(Float32Array.of(0.5).buffer);
    const rtp = (track, kbps) => ({ 1: track.payloadType, 2: u32(track.ssrc), 3: u16(kbps), 4: interval });
    return {
        1: { 1: session, 2: start },
        2: {
            1: h264,
            2: { 1: main, 2: level4, 3: 0 },
            3: { 1: u16(width), 2: u16(height), 3: 30 },
            4: { ...rtp(video, kbps), 5: u16(1378) },
        },
        3: { 1: opus, 2: { 1: 1, 2: 0, 3: at16kHz, 4: packetMS }, 3: { ...rtp(audio, 24), 6: 13 }, 4: 0 },
    };
}

const control = async items => check((await camera.write(streamingControl, { 1: session, ...items }, { response: true }))[2]);

function hangUp() {
    for (const track of [video, audio]) track?.close();
    [started, video, audio] = [false];
}

const status = await run({
    async snapshot() {
        print({ snapshot: (await camera.client.getImage(640, 360)).toString("base64") });
    },
    async setup() {
        hangUp();
        session = randomBytes(16);
        [video, audio] = [await Track.open("video", videoType), await Track.open("audio", audioType)];
        const port = track => u16(track.socket.address().port);
        await camera.write(setupEndpoints, {
            1: session,
            3: { 1: 0, 2: await ownAddress(camera.address), 3: port(video), 4: port(audio) },
            4: video.parameters,
            5: audio.parameters,
        });
        const answer = await camera.read(setupEndpoints);
        if (!answer[1].equals(session)) throw new Error("the answer is another session's");
        check(answer[2]);
        const { 2: address, 3: videoPort, 4: audioPort } = decode(answer[3]);
        video.camera = { address: `${address}`, port: videoPort.readUInt16LE(), ssrc: answer[6].readUInt32LE() };
        audio.camera = { address: `${address}`, port: audioPort.readUInt16LE(), ssrc: answer[7].readUInt32LE() };
    },
    async start(width, height, kbps, decoded = "both") {
        await Promise.all([
            decoded !== "nothing" && video.decode(secure ? "H265/90000" : "H264/90000", pictures),
            decoded === "both" && audio.decode(`opus/${rate}/1`, sound),
        ]);
        say({ starting: true });
        if (secure) {
            // Here the phone chooses the camera's SSRCs.
            const [start, tier] = [2, u32(1)];
            for (const track of [video, audio]) track.camera.ssrc = 1 + randomBytes(3).readUIntBE(0, 3);
            await control({ 2: start, 3: tier, 4: u32(video.camera.ssrc), 5: tier, 6: u32(audio.camera.ssrc) });
        } else {
            await camera.write(selectedStream, selection(width, height, kbps));
        }
        started = true;
    },
    async end() {
        await (secure ? control({ 2: 1 }) : camera.write(selectedStream, { 1: { 1: session, 2: 0 } })).finally(hangUp);
    },
    reports(on) {
        reporting = on === "1";
    },
    keyframe() {
        const feedback = new PictureLossIndication({ senderSsrc: video.ssrc, mediaSsrc: video.camera.ssrc });
        video.report(new RtcpPayloadSpecificFeedback({ feedback }));
    },
    talk(...packets) {
        for (const hex of packets) audio.talk(Buffer.from(hex, "hex"));
    },
}, []);
hangUp();
process.exit(status);
