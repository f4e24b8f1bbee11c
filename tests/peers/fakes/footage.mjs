// Splits the files of makeFootage (tests/trial/camera.mjs) into pictures and frames of sound.

import { readFileSync } from "node:fs";

const delimiters = { H264: Buffer.from([0, 0, 0, 1, 9]), H265: Buffer.from([0, 0, 0, 1, 0x46, 1]) };

function split(octets, lengthAt) {
    const pieces = [];
    for (let at = 0; at < octets.length; at += pieces.at(-1).length) pieces.push(octets.subarray(at, at + lengthAt(at)));
    return pieces;
}

export function picturesOf(file, codec) {
    const octets = readFileSync(file);
    const endOf = found => (found < 0 ? octets.length : found);
    return split(octets, at => endOf(octets.indexOf(delimiters[codec], at + 1)) - at);
}

export function soundOf(file) {
    const octets = file ? readFileSync(file) : Buffer.alloc(0);
    return split(octets, at => (octets.readUInt32BE(at + 2) >> 5) & 0x1fff);
}
