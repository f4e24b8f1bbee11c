// Runs ffmpeg as a viewer's screen and loudspeaker. Problems that it finds are printed as {complaint}.

import { spawn } from "node:child_process";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";

import { print } from "../command-line.mjs";

const rate = 16000;

// Prints {picture: MD5 of its pixels, at: milliseconds}.
export const pictures = {
    options: "-fps_mode passthrough -enc_time_base 1/90000 -f framemd5",
    tell(output) {
        createInterface({ input: output }).on("line", line => {
            if (!line.startsWith("#")) print({ picture: line.split(" ").at(-1), at: performance.now() });
        });
    },
};

// Prints {sound: {hertz, rms}} for every half second, and {beep, at} when sound follows the same length of silence.
export const sound = {
    options: `-af asetpts=N/SR/TB -ar ${rate} -ac 1 -f s16le`,
    tell(output) {
        const samples = [];
        let silent = 0;  // samples in a row
        output.on("readable", () => {
            for (let octets; (octets = output.read(2))?.length === 2; ) {
                samples.push(octets.readInt16LE() / 32768);
                const loud = Math.abs(samples.at(-1)) > 0.1;
                if (loud && silent >= rate / 2) print({ beep: true, at: performance.now() });
                silent = loud ? 0 : silent + 1;
                if (samples.length < rate / 2) continue;
                const hertz = samples.filter((sample, n) => sample < 0 !== samples[n - 1] < 0).length;
                print({ sound: { hertz, rms: Math.hypot(...samples) / Math.sqrt(samples.length) } });
                samples.length = 0;
            }
        });
    },
};

// Returns a process that decodes its input. With more threads, on either side, it would delay pictures.
export function decodeStream(format, { options, tell }) {
    const input = `-v error -nostdin -threads 1 -probesize 32 -fpsprobesize 0 -f ${format} -i -`;
    const decoder = spawn("ffmpeg", `${input} ${options} -threads 1 -flush_packets 1 -`.split(" "));
    createInterface({ input: decoder.stderr }).on("line", complaint => print({ complaint }));
    decoder.stdin.on("error", () => {});  // it has already complained
    tell(decoder.stdout);
    return decoder;
}

// Gives {send(packet), close()} once ffmpeg is ready. With a `secret`, key and salt, the packets are SRTP.
export async function decodeRTP({ kind, payloadType, codec, secret }, output) {
    const relay = createSocket("udp4").bind();
    await once(relay, "listening");
    // Below the system's ports, and with the next one free for RTCP. A viewer's video and audio get different ones.
    const port = 10000 + 4 * (relay.address().port % 5000) + (kind === "video" ? 0 : 2);
    const decoder = decodeStream("sdp -protocol_whitelist fd,pipe,udp,rtp,srtp -listen_timeout 3600", output);
    decoder.stdin.end([
        "v=0", "o=- 0 0 IN IP4 127.0.0.1", "s=-", "c=IN IP4 127.0.0.1", "t=0 0",
        `m=${kind} ${port} RTP/${secret ? "SAVP" : "AVP"} ${payloadType}`, `a=rtpmap:${payloadType} ${codec}`,
        ...(secret ? [`a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:${secret.toString("base64")}`] : []), "",
    ].join("\r\n"));
    const listens = `:${port.toString(16).toUpperCase().padStart(4, "0")} `;
    while (!readFileSync("/proc/net/udp", "utf8").includes(listens)) {
        if (decoder.exitCode !== null) throw new Error("ffmpeg has ended");
        await sleep(20);
    }
    return {
        send: packet => relay.send(packet, port, "127.0.0.1"),
        close() {
            decoder.kill("SIGKILL");
            relay.close();
        },
    };
}
