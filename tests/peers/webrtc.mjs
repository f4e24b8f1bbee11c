// One side of a WebRTC call, run by the package "werift": tests/peers/run webrtc [OPTIONS].
// tests/trial/webrtc.mjs lists the options and the commands.

import {
    MediaStreamTrack, RTCPeerConnection, RTCRtpCodecParameters, RtpHeader, RtpPacket, useTransportWideCC,
} from "werift";

import { print, run } from "./command-line.mjs";

const options = JSON.parse(process.argv[2] ?? "{}");
const feedback = [{ type: "nack" }, { type: "nack", parameter: "pli" }, { type: "transport-cc" }];
const codec = settings => new RTCRtpCodecParameters(settings);

const connection = new RTCPeerConnection({
    iceServers: [],
    iceUseDefaultStunServer: false,
    iceLite: options.lite ?? false,
    bundlePolicy: "max-bundle",
    headerExtensions: { video: [useTransportWideCC()] },
    codecs: {
        audio: [codec({ mimeType: "audio/opus", clockRate: 48000, channels: 2, payloadType: 109 })],
        video: [
            codec({
                mimeType: "video/H264", clockRate: 90000, payloadType: 120, rtcpFeedback: feedback,
                parameters: "level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f",
            }),
            codec({ mimeType: "video/rtx", clockRate: 90000, payloadType: 121, parameters: "apt=120" }),
        ],
    },
});
const tracks = [];
let videoSource;

connection.connectionStateChange.subscribe(state => print({ state }));
connection.onTrack.subscribe(track => {
    track.onReceiveRtp.subscribe(({ header, payload }) => {
        if (track.kind === "video") videoSource = header.ssrc;
        print({ kind: track.kind, payload: payload.toString("hex") });
    });
});

function addMedia() {
    for (const kind of ["audio", "video"]) {
        tracks.push(new MediaStreamTrack({ kind }));
        connection.addTrack(tracks.at(-1)).onPictureLossIndication.subscribe(() => print({ keyFrameRequest: true }));
    }
}

async function describe(description) {
    await connection.setLocalDescription(await description);
    while (connection.iceGatheringState !== "complete") await connection.iceGatheringStateChange.asPromise();
    print({ sdp: connection.localDescription.sdp });
}

if (options.dataFirst) connection.createDataChannel("data");
else addMedia();

await run({
    media: addMedia,
    offer: () => describe(connection.createOffer()),
    restart: () => describe(connection.createOffer({ iceRestart: true })),
    async answer(sdp) {
        await connection.setRemoteDescription({ type: "offer", sdp: JSON.parse(sdp) });
        await describe(connection.createAnswer());
    },
    accept: sdp => connection.setRemoteDescription({ type: "answer", sdp: JSON.parse(sdp) }),
    keyframe: () => connection.getReceivers().find(({ kind }) => kind === "video").sendRtcpPLI(videoSource),
    close: () => connection.close(),
    stream() {
        let next = 0;
        setInterval(() => {
            const number = next++;
            const octets = Array.from({ length: (number * 37) % 1100 }, (_, i) => number + i);
            for (const track of tracks) {
                const header = new RtpHeader({ sequenceNumber: (number - 300) & 0xffff, timestamp: number * 450 });
                track.writeRtp(new RtpPacket(header, Buffer.from([number >> 8, number, ...octets])));
            }
        }, 5);
    },
}, []);
process.exit();
