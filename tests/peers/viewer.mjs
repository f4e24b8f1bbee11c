// A phone that looks at a HomeKit camera, ordinary or secure-video: viewer.mjs FOLDER, with the pairing of
// hap-controller.mjs. It holds the ports that it names to the camera and speaks RTCP there, while ffmpeg decrypts
// and decodes the media. Commands:
//
//     snapshot            says {snapshot: the JPEG in base64}
//     setup               prepares a live view; a refusal is the error "status N", as with the next two
//     start WIDTH HEIGHT KBPS
//     end
//     reports 0|1         whether it sends receiver reports; at first it does
//     keyframe            asks for one
//     talk HEX...         sends these packets of Opus, 20 ms each
//
// It says {picture: MD5 of its pixels}, {sound: {hertz, rms}} for every half second, {senderReport: kind, packets},
// and {complaint} for what ffmpeg or the viewer itself finds wrong.

import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";
import {
    isRtcp, PictureLossIndication, RtcpPacketConverter, RtcpPayloadSpecificFeedback, RtcpReceiverInfo, RtcpRrPacket,
    RtcpSrPacket, RtpHeader, SrtcpSession, SrtpSession,
} from "werift";

import { Accessory, decode, u16, u32 } from "./camera/accessory.mjs";
import { print, run } from "./command-line.mjs";

const [selectedStream, setupEndpoints, streamingControl] = ["117", "118", "8045"];
const [videoType, audioType, rate] = [99, 110, 16000];

async function bound() {
    const socket = createSocket({ type: "udp4", recvBufferSize: 1 << 22 }).bind();
    await once(socket, "listening");
    return socket;
}

// Video or audio of one live view.
class Track {
    ssrc = randomBytes(4).readUInt32BE();
    key = randomBytes(16);
    salt = randomBytes(14);
    #sent = 0;

    static async open(kind, payloadType) {
        const track = Object.assign(new Track(), { kind, payloadType, socket: await bound(), relay: await bound() });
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

    // Starts ffmpeg, and gives its output once it listens. With more threads, on either side, it holds pictures back.
    async decode(codec, options) {
        const port = (this.decoderPort = 10000 + 2 * (this.relay.address().port % 10000));  // below the system's
        const file = join(mkdtempSync(join(process.argv[2], "viewer.")), "sdp");
        writeFileSync(file, [
            "v=0", "o=- 0 0 IN IP4 127.0.0.1", "s=-", "c=IN IP4 127.0.0.1", "t=0 0",
            `m=${this.kind} ${port} RTP/SAVP ${this.payloadType}`, `a=rtpmap:${this.payloadType} ${codec}`,
            `a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:${Buffer.concat([this.key, this.salt]).toString("base64")}`, "",
        ].join("\r\n"));
        this.decoder = spawn("ffmpeg", [
            ..."-v error -nostdin -protocol_whitelist file,udp,rtp,srtp -listen_timeout 3600 -threads 1".split(" "),
            ..."-probesize 32 -fpsprobesize 0 -i".split(" "), file, ...`${options} -threads 1 -flush_packets 1 -`.split(" "),
        ]);
        createInterface({ input: this.decoder.stderr }).on("line", complaint => print({ complaint }));
        const listens = `:${port.toString(16).toUpperCase().padStart(4, "0")} `;
        while (!readFileSync("/proc/net/udp", "utf8").includes(listens)) {
            if (this.decoder.exitCode !== null) throw new Error("ffmpeg has ended");
            await sleep(20);
        }
        return this.decoder.stdout;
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
        this.highestSequence = sequenceNumber;
        this.relay.send(datagram, this.decoderPort, "127.0.0.1");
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
        this.decoder?.kill("SIGKILL");
        this.socket.close();
        this.relay.close();
    }
}

function tellPictures(output) {
    createInterface({ input: output }).on("line", line => {
        if (!line.startsWith("#")) print({ picture: line.split(" ").at(-1) });
    });
}

function tellSound(output) {
    output.on("readable", () => {
        for (let octets; (octets = output.read(rate))?.length === rate; ) {
            const samples = Array.from({ length: rate / 2 }, (_, n) => octets.readInt16LE(2 * n) / 32768);
            const hertz = samples.filter((sample, n) => sample < 0 !== samples[n - 1] < 0).length;
            print({ sound: { hertz, rms: Math.hypot(...samples) / Math.sqrt(samples.length) } });
        }
    });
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
    async start(width, height, kbps) {
        await Promise.all([
            video.decode(secure ? "H265/90000" : "H264/90000", "-fps_mode passthrough -enc_time_base 1/90000 -f framemd5")
                .then(tellPictures),
            audio.decode(`opus/${rate}/1`, `-af asetpts=N/SR/TB -ar ${rate} -ac 1 -f s16le`).then(tellSound),
        ]);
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
