// A LiveKit room in which a camera plays a film. As a real one does, it offers a data channel alone, and the
// camera's tracks once that is answered. Its candidates come ahead of the offer, and only so. A viewer who doesn't open
// the channel has to leave after `joinSeconds`, and gets no tracks of a camera that is `late`. Commands:
//
//     rejoin    begins again with a second join, on the same socket
//     evict     tells the viewer to leave
//
// It prints {signal: KIND, octets} for all that it receives, {stun}, {playing}, {keyFrameRequest} and {roomClosed}.

import { spawn } from "node:child_process";
import { createSocket } from "node:dgram";
import { once } from "node:events";

import { DisconnectReason, SignalRequest, SignalResponse, SignalTarget } from "@livekit/protocol";
import { MediaStreamTrack, RTCPeerConnection, RTCRtpCodecParameters } from "werift";

import { expect } from "./cloud.mjs";
import { say, serveDatagrams } from "./device.mjs";

const codecs = () => ({
    audio: [new RTCRtpCodecParameters({ mimeType: "audio/opus", clockRate: 48000, channels: 2, payloadType: 111 })],
    video: [new RTCRtpCodecParameters({
        mimeType: "video/H264", clockRate: 90000, payloadType: 125, rtcpFeedback: [{ type: "nack" }, { type: "nack", parameter: "pli" }],
        parameters: "level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f",
    })],
});
const encodings = { video: "-an -c:v copy -bsf:v h264_mp4toannexb", audio: "-vn -c:a libopus -ar 48000 -ac 2" };

let latest;

serveDatagrams(3478, () => say({ stun: true }));  // a viewer gets by without an answer

export const roomCommands = {
    rejoin: () => latest.join(),
    evict: () => latest.send("leave", {}),
};

export class Room {
    #connection;
    #answered;
    #endings = [];

    constructor(socket, host, film, { joinSeconds = 60, late = false } = {}) {
        latest = Object.assign(this, { socket, host, film, joinSeconds, late });
        socket.on("message", (octets, binary) => expect(binary, "a text in the room") && this.#receive(octets));
        socket.on("close", () => {
            this.#hangUp();
            say({ roomClosed: true });
        });
        this.join();
    }

    send(kind, value) {
        this.socket.send(new SignalResponse({ message: { case: kind, value } }).toBinary());
    }

    #receive(octets) {
        const { case: signal, value } = SignalRequest.fromBinary(octets).message;
        say({ signal, octets: octets.toString("hex") });
        if (signal === "answer" && expect(value.type === "answer", value)) this.#answered(value);
        if (signal === "trickle") expect(value.target === SignalTarget.SUBSCRIBER && JSON.parse(value.candidateInit).candidate, value);
        if (signal === "pingReq" && expect(Math.abs(Number(value.timestamp) - Date.now()) < 60_000, value)) {
            this.send("pongResp", { lastPingTimestamp: value.timestamp });
        }
    }

    #hangUp() {
        for (const end of this.#endings.splice(0)) end();
    }

    async join() {
        this.#hangUp();
        const connection = new RTCPeerConnection({ iceServers: [], iceUseDefaultStunServer: false, iceLite: true, bundlePolicy: "max-bundle", codecs: codecs() });
        this.#connection = connection;
        this.#endings.push(() => connection.close());
        this.send("join", { pingInterval: 1, pingTimeout: 15, subscriberPrimary: true, iceServers: [{ urls: [`stun:${this.host}:3478`] }] });
        this.socket.send("a text means nothing");

        const channel = connection.createDataChannel("_reliable");
        const timer = setTimeout(() => this.send("leave", { reason: DisconnectReason.JOIN_FAILURE }), this.joinSeconds * 1000);
        this.#endings.push(() => clearTimeout(timer));
        const joined = new Promise(resolve => channel.stateChange.subscribe(state => state === "open" && resolve()));
        joined.then(() => clearTimeout(timer));
        await this.#negotiate();
        if (this.late) await joined;
        const tracks = Object.keys(encodings).map(kind => new MediaStreamTrack({ kind }));
        for (const track of tracks) {
            connection.addTransceiver(track, { direction: "sendonly" }).sender.onPictureLossIndication.subscribe(() => say({ keyFrameRequest: true }));
        }
        await this.#negotiate();
        const [transport] = connection.dtlsTransports;
        while (transport.state !== "connected") await transport.onStateChange.asPromise();
        await this.#play(tracks);
    }

    async #negotiate() {
        const connection = this.#connection;
        await connection.setLocalDescription(await connection.createOffer());
        while (connection.iceGatheringState !== "complete") await connection.iceGatheringStateChange.asPromise();
        const { sdp } = connection.localDescription;
        for (const [, candidate] of sdp.matchAll(/^a=(candidate:.*)/gm)) {
            this.send("trickle", { target: SignalTarget.SUBSCRIBER, candidateInit: JSON.stringify({ candidate, sdpMid: "", sdpMLineIndex: 0, usernameFragment: null }) });
        }
        this.send("trickle", { target: SignalTarget.PUBLISHER, candidateInit: "not for a viewer" });
        this.send("offer", { type: "offer", sdp: sdp.replace(/^a=(candidate:.*|end-of-candidates)\r\n/gm, "") });
        const answer = await new Promise(resolve => (this.#answered = resolve));
        await connection.setRemoteDescription({ type: "answer", sdp: answer.sdp });
    }

    async #play(tracks) {
        const outputs = await Promise.all(tracks.map(async track => {
            const socket = createSocket("udp4", packet => track.writeRtp(packet)).bind(0, "127.0.0.1");
            this.#endings.push(() => socket.close());
            await once(socket, "listening");
            return `${encodings[track.kind]} -f rtp rtp://127.0.0.1:${socket.address().port}?pkt_size=1200&rtcpport=9`.split(" ");
        }));
        const player = spawn("ffmpeg", [..."-v error -nostdin -re -stream_loop -1 -i".split(" "), this.film, ...outputs.flat()], { stdio: "ignore" });
        this.#endings.push(() => player.kill("SIGKILL"));
        say({ playing: true });
    }
}
