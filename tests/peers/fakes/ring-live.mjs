// Ring's signalling, with the package "werift" as the cameras behind it: see ring-cameras.mjs.

import { Socket } from "node:dgram";
import { readFileSync } from "node:fs";
import { isDeepStrictEqual } from "node:util";

import { MediaStreamTrack, RTCPeerConnection, RTCRtpCodecParameters, RtpHeader, RtpPacket } from "werift";

import { expect, refuse, routeSocket } from "./cloud.mjs";
import { say } from "./device.mjs";
import { picturesOf } from "./footage.mjs";
import { authorized, solutions, state, userAgent } from "./ring-cloud.mjs";

const [pictureMS, soundMS, maxPayload] = [100, 20, 1200];
const [startCode, fragmentType] = [Buffer.from([0, 0, 1]), 28];
const opusOctets = 60;  // of every packet in the file

// The RTP payloads of a picture in Annex B.
function payloadsOf(picture) {
    const payloads = [];
    for (let at = picture.indexOf(startCode), next; at >= 0; at = next) {
        next = picture.indexOf(startCode, at + 3);
        const unit = picture.subarray(at + 3, next < 0 ? undefined : next - (picture[next - 1] === 0));
        if (unit.length <= maxPayload) payloads.push(unit);
        else for (let from = 1; from < unit.length; from += maxPayload) {
            const ends = (from === 1 ? 0x80 : 0) | (from + maxPayload >= unit.length ? 0x40 : 0);
            const head = Buffer.of((unit[0] & 0xe0) | fragmentType, ends | (unit[0] & 0x1f));
            payloads.push(Buffer.concat([head, unit.subarray(from, from + maxPayload)]));
        }
    }
    return payloads;
}

const pictures = state.video && picturesOf(state.video, "H264").map(payloadsOf);
const sound = state.opus && readFileSync(state.opus);

if (state.delay) {
    const { send } = Socket.prototype;
    Socket.prototype.send = function (...words) {
        setTimeout(() => send.apply(this, words), state.delay);
    };
}

const codec = settings => new RTCRtpCodecParameters(settings);
const codecs = () => ({
    audio: [codec(state.pcmu ? { mimeType: "audio/PCMU", clockRate: 8000 } : { mimeType: "audio/opus", clockRate: 48000, channels: 2 })],
    video: [
        codec({
            mimeType: "video/H264", clockRate: 90000, rtcpFeedback: [{ type: "nack" }, { type: "nack", parameter: "pli" }],
            parameters: "level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=640029",
        }),
        codec({ mimeType: "video/rtx", clockRate: 90000 }),
    ],
});

const tickets = new Set();  // each holds once
const calls = new Set();
let [ticketCount, callCount] = [0, 0];

class Call {
    #session = `session-${++callCount}`;
    #tracks = { audio: new MediaStreamTrack({ kind: "audio" }), video: new MediaStreamTrack({ kind: "video" }) };
    #numbers = { audio: 65500, video: 65500 };  // they wrap round early
    #described = Promise.withResolvers();
    #activated = Promise.withResolvers();
    #first;  // message
    #connection;
    #timer;

    constructor(socket) {
        this.socket = socket;
        calls.add(this);
        socket.on("message", text => this.#receive(JSON.parse(text)));
        socket.on("close", status => {
            calls.delete(this);
            clearTimeout(this.#timer);
            this.#connection?.close();
            say({ signallingClosed: status });
        });
    }

    send(method, body) {
        const { dialog_id, body: { doorbot_id } } = this.#first;
        this.socket.send(JSON.stringify({ method, dialog_id, body: { doorbot_id, session_id: this.#session, ...body } }));
    }

    #receive(message) {
        const { method, dialog_id, body } = message;
        say({ signal: method, body });
        this.#first ??= message;
        expect(this.#first.method === "live_view", `${method} before the offer`);
        expect(dialog_id === this.#first.dialog_id && body.doorbot_id === this.#first.body.doorbot_id, `${method} for another call`);
        expect(body.session_id === this.#session || (!("session_id" in body) && method !== "activate_session"), `${method} for another session`);
        if (method === "live_view") this.#answer(body);
        if (method === "ice") this.#described.promise.then(() => this.#connection.addIceCandidate({ candidate: body.ice, sdpMLineIndex: body.mlineindex }));
        if (method === "activate_session") this.#activated.resolve();
        if (method === "ping") this.send("pong");
    }

    async #answer({ sdp, stream_options }) {
        expect(isDeepStrictEqual(stream_options, { audio_enabled: true, video_enabled: true }), "a live view without sound or picture");
        this.send("session_created");
        if (state.absent > 0) {
            state.absent--;
            return this.send("close", { reason: { code: 8, text: "camera did not join" } });
        }
        const connection = (this.#connection = new RTCPeerConnection({ iceServers: [], iceUseDefaultStunServer: false, bundlePolicy: "max-bundle", codecs: codecs() }));
        connection.onTrack.subscribe(track => track.onReceiveRtp.subscribe(({ payload }) => say({ talk: payload.toString("hex") })));
        connection.connectionStateChange.subscribe(now => now === "connected" && this.#connected());
        connection.addTrack(this.#tracks.audio);
        connection.addTrack(this.#tracks.video).onPictureLossIndication.subscribe(() => say({ keyFrameRequest: true }));
        await connection.setRemoteDescription({ type: "offer", sdp });
        await connection.setLocalDescription(await connection.createAnswer());
        while (connection.iceGatheringState !== "complete") await connection.iceGatheringStateChange.asPromise();
        this.#described.resolve();

        // The candidates trickle, one of them ahead of the answer.
        const answer = connection.localDescription.sdp;
        const [early, ...late] = new Set(answer.match(/(?<=^a=)candidate:.*/gm));
        this.send("ice", { ice: early, mlineindex: 0 });
        this.send("sdp", { type: "answer", sdp: answer.replace(/^a=(candidate:|end-of-candidates).*\r\n/gm, "") });
        for (const ice of late) this.send("ice", { ice, mlineindex: 0 });
        say({ answered: true });
    }

    async #connected() {
        say({ joined: true });
        await this.#activated.promise;
        this.send("notification", { text: "camera_connected" });
        if (calls.has(this)) this.#play();
    }

    #write(kind, timestamp, payload, marker = false) {
        const sequenceNumber = this.#numbers[kind]++ & 0xffff;
        this.#tracks[kind].writeRtp(new RtpPacket(new RtpHeader({ sequenceNumber, timestamp, marker }), payload));
    }

    // Round and round. After a hold-up it catches up at no more than twice the speed.
    #play(begun = performance.now(), number = 0) {
        const payloads = pictures[number % pictures.length];
        payloads.forEach((payload, n) => this.#write("video", number * pictureMS * 90, payload, n === payloads.length - 1));
        for (let ms = number * pictureMS; ms < (number + 1) * pictureMS; ms += soundMS) {
            const at = ((ms / soundMS) * opusOctets) % sound.length;
            this.#write("audio", ms * 48, sound.subarray(at, at + opusOctets));
        }
        const wait = Math.max(begun + (number + 1) * pictureMS - performance.now(), pictureMS / 2);
        this.#timer = setTimeout(() => this.#play(begun, number + 1), wait);
    }
}

function newTicket() {
    const ticket = `secret-ticket+/=${++ticketCount}`;
    tickets.add(ticket);
    return { ticket };
}

authorized(`POST ${solutions}/api/v1/clap/ticket/request/signalsocket`, newTicket);

routeSocket("api.prod.signalling.ring.devices.a2z.com/ws", socket => new Call(socket), ({ headers, query }) => {
    expect(headers["user-agent"] === userAgent, `signalling with the user agent ${headers["user-agent"]}`);
    expect(/^api_version=4\.0&auth_type=ring_solutions&client_id=ring_site-[-\da-f]{36}&token=[^&]+$/.test(new URLSearchParams(query)), "signalling for another client");
    if (!tickets.delete(query.token)) refuse(401);
});

export const liveControls = {
    signal: (method, body = "{}") => calls.forEach(call => call.send(method, JSON.parse(body))),
    ticket: () => say(newTicket()),
};
