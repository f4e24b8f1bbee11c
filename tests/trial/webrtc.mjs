// The two sides of WebRTC calls: ours (tests/webrtc) and an independent one (tests/peers/webrtc.mjs).
//
// Both take the commands offer, restart, answer "SDP", accept "SDP", keyframe, close, and stream, which sends
// 200 numbered packets a second on each track. They print {sdp}, {state}, {kind, payload}, {keyFrameRequest}.
// Options of ours: servers (URLs), trickle, echo. Options of the other: lite, dataFirst (until the command media).

import { strict as assert } from "node:assert";
import { dirname, join } from "node:path";

import { Peer } from "./process.mjs";

export function ours(host, options = {}, env = {}) {
    const program = join(dirname(process.argv[2]), "webrtc-peer");
    return host.start([program, JSON.stringify(options)], { name: "ours", env, Kind: Peer });
}

export const theirs = (host, options = {}) => host.peer("webrtc", JSON.stringify(options));

// Runs a command that makes a description, and returns the description.
export async function describe(side, command, sdp) {
    const said = await side.ask(command, ...(sdp ? [JSON.stringify(sdp)] : []));
    return said.find(message => message.sdp).sdp;
}

// `edit` may change both descriptions on their way. It also gets the side that made them.
export async function negotiate(offerer, answerer, { command = "offer", edit = sdp => sdp } = {}) {
    const offer = await describe(offerer, command);
    const answer = await describe(answerer, "answer", edit(offer, offerer));
    await offerer.ask("accept", JSON.stringify(edit(answer, answerer)));
    return { offer, answer };
}

export const reaches = (side, state) => side.until(state, () => side.messages.find(said => said.state === state));

// Waits until `count` more packets have arrived with consecutive numbers and unchanged content.
export async function receives(side, kind, count) {
    const numbers = new Set();
    let read = side.messages.length;
    await side.until(`${count} ${kind} packets in a row`, () => {
        for (const said of side.messages.slice(read)) {
            read++;
            if (said.kind !== kind || said.payload === "") continue;  // empty: a probe of the bandwidth
            const number = parseInt(said.payload.slice(0, 4), 16);
            const octets = Array.from({ length: (number * 37) % 1100 }, (_, i) => number + i);
            assert.equal(said.payload.slice(4), Buffer.from(octets).toString("hex"));
            numbers.add(number);
            let [first, last] = [number, number];
            while (numbers.has(first - 1)) first--;
            while (numbers.has(last + 1)) last++;
            if (last - first + 1 >= count) return true;
        }
    });
}

export async function flows(sides, count = 50) {
    await Promise.all(sides.flatMap(side => [receives(side, "video", count), receives(side, "audio", 5)]));
}

export async function stream(sides) {
    for (const side of sides) await reaches(side, "connected");
    for (const side of sides) await side.ask("stream");
    await flows(sides);
}
