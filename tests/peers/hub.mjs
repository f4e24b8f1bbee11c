// A home hub that records a HomeKit camera: hub.mjs FOLDER, with the pairing of hap-controller.mjs. Commands:
//
//     select FRAGMENT_MS SOUND    sets recording up; SOUND is 0 or 1
//     connect                     opens a data stream
//     open recording|snapshot     says {opened: STREAM} or {refused: REASON}
//     close STREAM
//
// For each complete piece it prints {stream, piece: its type, file, last}, and {stream, closed: REASON} when
// the camera closes a stream. It exits when the camera violates the protocol.

import { strict as assert } from "node:assert";
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";

import { Accessory, decode, deriveKey, u16, u32, u64 } from "./camera/accessory.mjs";
import { marshal, unmarshal } from "./camera/values.mjs";
import { print, run } from "./command-line.mjs";

const [selectedRecording, recordingAudio, setupDataStream] = ["209", "226", "131"];
const [headerSize, tagSize, maxChunk] = [4, 16, 262144];

// Sends and receives encrypted frames over TCP, each with one message.
class DataStream {
    #sent = 0;
    #received = 0;
    #requests = new Map();

    constructor(socket, readKey, writeKey, onEvent) {
        Object.assign(this, { socket, readKey, writeKey, onEvent });
        let pending = Buffer.alloc(0);
        socket.on("data", octets => {
            pending = Buffer.concat([pending, octets]);
            while (pending.length >= headerSize) {
                const size = headerSize + pending.readUIntBE(1, 3) + tagSize;
                if (pending.length < size) return;
                this.#receive(pending.subarray(0, size));
                pending = pending.subarray(size);
            }
        });
        socket.on("error", () => {}).on("close", () => {
            print({ disconnected: true });
            for (const { reject } of this.#requests.values()) reject(new Error("the data stream has closed"));
        });
    }

    #cipher(create, key, counter, header) {
        const nonce = Buffer.concat([u32(0), u64(counter)]);
        return create("chacha20-poly1305", key, nonce, { authTagLength: tagSize }).setAAD(header);
    }

    #receive(frame) {
        const cipher = this.#cipher(createDecipheriv, this.readKey, this.#received++, frame.subarray(0, headerSize));
        cipher.setAuthTag(frame.subarray(-tagSize));
        const payload = Buffer.concat([cipher.update(frame.subarray(headerSize, -tagSize)), cipher.final()]);
        const [head, body] = [payload.subarray(1, 1 + payload[0]), payload.subarray(1 + payload[0])].map(unmarshal);
        if (head.event) this.onEvent(head, body);
        else this.#requests.get(head.id).resolve({ status: head.status, body });
    }

    send(head, body) {
        const first = marshal(head);
        const payload = Buffer.concat([Buffer.of(first.length), first, marshal(body)]);
        const header = Buffer.of(1, 0, 0, 0);
        header.writeUIntBE(payload.length, 1, 3);
        const cipher = this.#cipher(createCipheriv, this.writeKey, this.#sent++, header);
        this.socket.write(Buffer.concat([header, cipher.update(payload), cipher.final(), cipher.getAuthTag()]));
    }

    request(protocol, request, body) {
        const id = this.#requests.size + 1;
        this.#requests.set(id, Promise.withResolvers());
        this.send({ protocol, request, id }, body);
        return this.#requests.get(id).promise;
    }
}

const camera = await Accessory.connect(process.argv[2]);
const folder = mkdtempSync(join(process.argv[2], "hub."));
const streams = new Map();  // by id: {pieces so far, chunks and size of the next one}
let link;

function onEvent({ protocol, event }, { streamId, packets, endOfStream, reason }) {
    assert.equal(protocol, "dataSend");
    if (event === "close") return print({ stream: streamId, closed: reason });
    assert.equal(event, "data");
    const stream = streams.get(streamId);
    const [{ data, metadata }] = packets;
    assert(data.length <= maxChunk);
    assert.equal(metadata.dataSequenceNumber, stream.pieces + 1);
    assert.equal(metadata.dataChunkSequenceNumber, stream.chunks.push(data));
    if (stream.chunks.length === 1) stream.size = metadata.dataTotalSize;
    if (!metadata.isLastDataChunk) return;

    const piece = Buffer.concat(stream.chunks.splice(0));
    assert.equal(piece.length, stream.size);
    const file = join(folder, `${streamId}.${++stream.pieces}`);
    writeFileSync(file, piece);
    print({ stream: streamId, piece: metadata.dataType, file, last: endOfStream });
}

const status = await run({
    async select(fragmentMS, sound) {
        const [prebufferMS, motion, fragmentedMP4, h264, main, level4, aac, at16kHz] = [4000, 1, 0, 0, 1, 2, 0, 1];
        await camera.write(selectedRecording, {
            1: { 1: u32(prebufferMS), 2: u64(motion), 3: { 1: fragmentedMP4, 2: { 1: u32(fragmentMS) } } },
            2: {
                1: h264,
                2: { 1: main, 2: level4, 3: u32(2000), 4: u32(fragmentMS) },
                3: { 1: u16(1920), 2: u16(1080), 3: 30 },
            },
            3: { 1: aac, 2: { 1: 1, 2: 0, 3: at16kHz, 4: u32(32) } },
        });
        await camera.write(recordingAudio, Number(sound));
    },
    async connect() {
        const [start, tcp, salt] = [0, 0, randomBytes(32)];
        const { answer, secret } = await camera.writeWithSecret(setupDataStream, { 1: start, 2: tcp, 3: salt });
        assert.equal(answer[1][0], 0);
        const key = use => deriveKey(secret, Buffer.concat([salt, answer[3]]), `HDS-${use}-Encryption-Key`);
        const socket = connect(decode(answer[2])[1].readUInt16LE(), camera.address);
        await once(socket, "connect");
        link = new DataStream(socket, key("Read"), key("Write"), onEvent);
        assert.equal((await link.request("control", "hello", {})).status, 0);
    },
    async open(kind) {
        const streamId = streams.size + 1;
        streams.set(streamId, { pieces: 0, chunks: [] });
        const { status, body } =
            await link.request("dataSend", "open", { target: "controller", type: `ipcamera.${kind}`, streamId });
        print(status === 0 ? { opened: streamId } : { refused: body.status });
    },
    close(stream) {
        link.send({ protocol: "dataSend", event: "close" }, { streamId: Number(stream), reason: 0 });
    },
}, []);
process.exit(status);
