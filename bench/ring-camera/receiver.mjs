// Receives a live view for each ticket in its arguments with the package "werift", and drops the packets.

import { randomUUID } from "node:crypto";
import { once } from "node:events";

import { require } from "../../tests/trial/host.mjs";

const { RTCPeerConnection, RTCRtpCodecParameters } = require("werift");
const WebSocket = require("ws");

const warmUp = 2000;  // packets, until the JavaScript compiler has optimized the code

process.argv.slice(2).forEach(async token => {
    const codecs = {
        audio: [new RTCRtpCodecParameters({ mimeType: "audio/opus", clockRate: 48000, channels: 2 })],
        video: [new RTCRtpCodecParameters({ mimeType: "video/H264", clockRate: 90000, rtcpFeedback: [{ type: "nack" }],
            parameters: "level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=640029" })],
    };
    const connection = new RTCPeerConnection({ iceServers: [], iceUseDefaultStunServer: false, bundlePolicy: "max-bundle", codecs });
    let packets = 0;
    connection.onTrack.subscribe(track => track.onReceiveRtp.subscribe(() => ++packets === warmUp && console.log("receiving")));
    for (const kind of ["audio", "video"]) connection.addTransceiver(kind, { direction: "recvonly" });
    await connection.setLocalDescription(await connection.createOffer());
    while (connection.iceGatheringState !== "complete") await connection.iceGatheringStateChange.asPromise();

    const query = new URLSearchParams({ api_version: "4.0", auth_type: "ring_solutions", client_id: `ring_site-${randomUUID()}`, token });
    const socket = new WebSocket(`wss://api.prod.signalling.ring.devices.a2z.com/ws?${query}`, { headers: { "User-Agent": "android:com.ringapp" } });
    const send = (method, body) => socket.send(JSON.stringify({ method, dialog_id: "1", body: { doorbot_id: 1, ...body } }));
    socket.on("message", async text => {
        const { method, body: { sdp, ice, session_id } } = JSON.parse(text);
        if (method === "ice") await connection.addIceCandidate({ candidate: ice, sdpMLineIndex: 0 });
        if (method !== "sdp") return;
        await connection.setRemoteDescription({ type: "answer", sdp });
        send("activate_session", { session_id });
    });
    await once(socket, "open");
    send("live_view", { stream_options: { audio_enabled: true, video_enabled: true }, sdp: connection.localDescription.sdp });
});
