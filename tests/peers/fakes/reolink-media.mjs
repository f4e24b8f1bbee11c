// Plays the files of makeFootage (tests/trial/camera.mjs) as a Reolink camera's media packets.

import { picturesOf, soundOf } from "./footage.mjs";

const [pictureMS, soundMS, keyInterval] = [100, 64, 10];
const firstMicros = 2 ** 32 - 1_500_000;  // the camera's clock wraps round early in every view

const padded = (head, data) => Buffer.concat([head, data, Buffer.alloc(-data.length & 7)]);

function infoPacket(width, height) {
    const packet = Buffer.alloc(32);
    packet.write("1002");
    [32, width, height].forEach((value, i) => packet.writeUInt32LE(value, 4 + 4 * i));
    packet[17] = 1000 / pictureMS;
    return packet;
}

// A key frame has an additional header, whose length is no multiple of 8.
function videoPacket(codec, number, picture) {
    const additional = number % keyInterval === 0 ? 4 : 0;
    const head = Buffer.alloc(24 + additional);
    head.write((additional ? "00dc" : "01dc") + codec);
    [picture.length, additional, (firstMicros + number * pictureMS * 1000) % 2 ** 32].forEach((value, i) => head.writeUInt32LE(value, 8 + 4 * i));
    return padded(head, picture);
}

function soundPacket(frame) {
    const head = Buffer.alloc(8);
    head.write("05wb");
    for (const at of [4, 6]) head.writeUInt16LE(frame.length, at);
    return padded(head, frame);
}

// Calls `send` with each packet at its time, round and round, until the returned function is called.
export function play({ codec, width, height, video, sound }, send) {
    const [pictures, frames] = [picturesOf(video, codec), soundOf(sound)];
    const begun = performance.now();
    let [picture, frame] = [0, 0];
    let timer;
    function next() {
        send(videoPacket(codec, picture, pictures[picture % pictures.length]));
        picture++;
        for (; frames.length > 0 && frame * soundMS < picture * pictureMS; frame++) send(soundPacket(frames[frame % frames.length]));
        // After a hold-up it catches up at no more than twice the speed.
        timer = setTimeout(next, Math.max(begun + picture * pictureMS - performance.now(), pictureMS / 2));
    }
    send(infoPacket(width, height));
    next();
    return () => clearTimeout(timer);
}
