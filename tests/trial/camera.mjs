// For trials of cameras: footage for a fake to play, viewers, and a hub.
//
//     const footage = await makeFootage(home);               // footage.video, .sound, .picture are files
//     const phone = await home.homekit(box, { bridge: "Porch" });
//
//     const viewer = new Viewer(phone);
//     await viewer.snapshot();                               // a JPEG
//     await viewer.start();
//     footage.assertRun(await viewer.sees(20));              // the camera's pictures, none left out
//     await viewer.hears(footage.hertz);
//     await viewer.end();
//     assert.deepEqual(viewer.complaints, []);
//
//     const hub = await Hub.connect(phone);                  // sets recording up
//     const recording = await hub.open();
//     const clip = await recording.clip(2);                  // the first two fragments
//     footage.assertRun(clip.pictures.map(({ hash }) => hash));
//     await recording.close();
//
// Both use the phone's pairing, but their own connection, and the phone's host by default. After a restart of
// the box, send the phone a request first and then make new ones.

import { strict as assert } from "node:assert";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

import { Peer } from "./process.mjs";

// Runs ffmpeg or ffprobe, which must not complain. Gives the lines of its output.
async function tool(host, command, ...files) {
    const [name, ...words] = command.split(" ").map(word => (word === "FILE" ? files.shift() : word));
    const { stdout, stderr } = await host.run([name, "-v", "error", ...words]);
    assert.equal(stderr, "", command);
    return stdout.split("\n").filter(line => line !== "" && !line.startsWith("#"));
}

const decodedHashes = async (host, file) =>
    (await tool(host, "ffmpeg -i FILE -an -fps_mode passthrough -f framemd5 -", file)).map(line => line.split(" ").at(-1));

const encoders = {
    h264: "-c:v libx264 -preset ultrafast -x264-params aud=1:repeat-headers=1:bframes=0:scenecut=0 -f h264",
    h265: "-c:v libx265 -preset ultrafast -x265-params " +
        "log-level=none:aud=1:repeat-headers=1:bframes=0:scenecut=0:open-gop=0:info=0:pools=none -f hevc",
};

const hertz = 440;
const shot = new Map();  // by options, since the trials of a file share their footage

async function shoot(host, files, { codec, seconds, size, kbps }) {
    const noise = kbps ? `-vf noise=alls=60:allf=t -b:v ${kbps}k -maxrate ${kbps}k -bufsize ${kbps / 4}k ` : "";
    await tool(host,
        `ffmpeg -f lavfi -i testsrc2=s=${size}:r=10:d=${seconds} ` +
        `-f lavfi -i aevalsrc=sin(${hertz}*2*PI*t)/4+random(0)/100:s=16000:d=${seconds} ` +
        `-max_interleave_delta 0 -map 0 -g 10 -threads 1 ${noise}${encoders[codec]} FILE -map 1 -c:a aac -b:a 24k -f adts FILE ` +
        "-map 0 -frames:v 1 -f mjpeg FILE",
        ...files);
    return { contents: files.map(file => readFileSync(file)), hashes: await decodedHashes(host, files[0]) };
}

// Makes ten pictures a second, each different, with a key frame every second; the footage can be looped. Files:
// `video` (Annex B with delimiters, and parameter sets before each key frame), `sound` (AAC-LC in ADTS, mono at
// 16 kHz, so 64 ms a frame: a tone of `hertz` and a little noise) and `picture` (a JPEG). With `kbps` the
// pictures are noisy, to reach that rate.
export async function makeFootage(home, { codec = "h264", seconds = 16, size = "160x96", kbps } = {}) {
    const folder = mkdtempSync(join(home.folder, "footage."));
    const files = ["video", "sound", "picture"].map(name => join(folder, name));
    const asked = `${codec} ${seconds} ${size} ${kbps}`;
    if (!shot.has(asked)) shot.set(asked, await shoot(home.host("studio"), files, { codec, seconds, size, kbps }));
    const { contents, hashes } = shot.get(asked);
    files.forEach((file, n) => writeFileSync(file, contents[n]));
    const [video, sound, picture] = files;
    return {
        folder, video, sound, picture, hertz,
        hashes,  // of the pictures' pixels
        // Asserts that these pictures are consecutive in the footage. Gives the number of the first.
        assertRun(seen) {
            const numbers = seen.map(hash => hashes.indexOf(hash));
            assert(numbers[0] >= 0, "the first picture is not in the footage");
            assert.deepEqual(numbers, numbers.map((_, n) => (numbers[0] + n) % hashes.length));
            return numbers[0];
        },
        // Hashes of the raw frames, as in a clip.
        soundHashes: async () =>
            (await tool(home.host("studio"), "ffmpeg -i FILE -c copy -bsf:a aac_adtstoasc -f framemd5 -", sound))
                .map(line => line.split(/, */)[5]),
    };
}

// The media that a peer's ffmpeg has decoded, starting with the peer's message number `since`.
class Screen {
    #said(what) {
        return this.peer.messages.slice(this.since).flatMap(message => message[what] ?? []);
    }

    // Hashes of the pictures decoded since the latest start, and complaints.
    get pictures() {
        return this.#said("picture");
    }

    get complaints() {
        return this.#said("complaint");
    }

    // Waits until there are that many pictures, and gives them.
    sees(count) {
        return this.peer.until(`${count} pictures`, () => this.pictures[count - 1] && this.pictures.slice(0, count));
    }

    // Waits for half a second of this tone.
    hears(hertz) {
        const isTone = sound => Math.abs(sound.hertz - hertz) <= 10 && sound.rms > 0.02;
        return this.peer.until(`a tone of ${hertz} Hz`, () => this.#said("sound").find(isTone));
    }

    askForKeyFrame() {
        return this.peer.ask("keyframe");
    }
}

// Controls tests/peers/viewer.mjs. Throws when the camera refuses; the text ends in "status 1" or "status -70403".
export class Viewer extends Screen {
    constructor(phone, { host = phone.host } = {}) {
        super();
        this.peer = host.peer("viewer", phone.folder);
    }

    async snapshot() {
        return Buffer.from((await this.peer.ask("snapshot")).find(said => said.snapshot).snapshot, "base64");
    }

    // Only the first step of `start`.
    async setUp() {
        await this.peer.ask("setup");
    }

    // Without `reports` it sends no RTCP. `decodes` may be "pictures" or "nothing", which starts ffmpeg less often.
    async start({ setUp = true, reports = true, decodes = "both", width = 1280, height = 720, kbps = 299 } = {}) {
        if (setUp) await this.setUp();
        await this.peer.ask("reports", Number(reports));
        this.since = this.peer.messages.length;
        await this.peer.ask("start", width, height, kbps, decodes);
    }

    end() {
        return this.peer.ask("end");
    }

    // Sends packets of Opus, 20 ms each, as octets.
    talk(...packets) {
        return this.peer.ask("talk", ...packets.map(packet => packet.toString("hex")));
    }
}

// Controls tests/peers/remote-viewer.mjs, which lists more commands. It watches a secure-video camera over WebRTC.
export class RemoteViewer extends Screen {
    constructor(phone, { host = phone.host } = {}) {
        super();
        this.peer = host.peer("remote-viewer", phone.folder);
    }

    // Connects, and then gives the camera's offer.
    async start(...options) {
        this.since = this.peer.messages.length;
        const offer = (await this.peer.ask("solicit")).find(said => said.sdp);
        await this.peer.ask("answer", ...options);
        await this.peer.heard({ state: "connected" });
        return offer;
    }

    end() {
        return this.peer.ask("end");
    }
}

// Controls tests/peers/hub.mjs.
export class Hub {
    // Selects a recording configuration and opens the data stream.
    static async connect(phone, { host = phone.host, fragmentMS = 1000, sound = true } = {}) {
        const hub = Object.assign(new Hub(), { host, peer: host.peer("hub", phone.folder) });
        await hub.peer.ask("select", fragmentMS, Number(sound));
        await hub.peer.ask("connect");
        return hub;
    }

    // Gives a Transfer. A refusal is thrown and has a `reason`.
    async open(kind = "recording") {
        const { opened, refused } = (await this.peer.ask("open", kind)).find(said => "opened" in said || "refused" in said);
        if (!opened) throw Object.assign(new Error(`a ${kind} was refused: ${refused}`), { reason: refused });
        return new Transfer(this, opened);
    }

    // Takes a snapshot of a secure-video camera.
    async snapshot() {
        const transfer = await this.open("snapshot");
        const [{ file }] = await transfer.pieces(1);
        await transfer.close();
        return readFileSync(file);
    }
}

// One stream from the camera to the hub.
class Transfer {
    constructor({ host, peer }, id) {
        Object.assign(this, { host, peer, id });
    }

    #said(what) {
        return this.peer.messages.filter(message => message.stream === this.id && what in message);
    }

    // Waits for the first `count` pieces, or without a count for all of them: [{piece: its type, file, last}].
    pieces(count) {
        return this.peer.until(`${count ?? "all"} pieces`, () => {
            const all = this.#said("piece");
            return (count ? all.length >= count : all.at(-1)?.last) ? all.slice(0, count) : undefined;
        });
    }

    // Waits for that many fragments, or for all, joins them, and has ffmpeg play them without an error. Gives
    // {codec, pictures: [{time, key, fragment, hash of its pixels}], sound: [{time, hash of the raw frame}]},
    // with times in seconds and fragments counted from 0.
    async clip(fragments) {
        const pieces = await this.pieces(fragments && fragments + 1);
        assert.deepEqual(pieces.map(({ piece }) => piece), pieces.map((_, n) => (n ? "mediaFragment" : "mediaInitialization")));
        const octets = pieces.map(({ file }) => readFileSync(file));
        const file = `${pieces.at(-1).file}.mp4`;
        writeFileSync(file, Buffer.concat(octets));
        const fragmentAt = position => octets.findIndex(({ length }) => (position -= length) < 0) - 1;

        const [probed, hashes] = await Promise.all([
            tool(this.host, "ffprobe -of json -show_streams -show_packets -show_data_hash md5 FILE", file),
            decodedHashes(this.host, file),
            tool(this.host, "ffmpeg -i FILE -f null -", file),
        ]);
        const { streams, packets } = JSON.parse(probed.join("\n"));
        const of = kind => packets.filter(({ codec_type }) => codec_type === kind);
        assert.equal(hashes.length, of("video").length);
        return {
            codec: streams[0].codec_name,
            pictures: of("video").map(({ pts_time, flags, pos }, n) =>
                ({ time: Number(pts_time), key: flags.includes("K"), fragment: fragmentAt(Number(pos)), hash: hashes[n] })),
            sound: of("audio").map(({ pts_time, data_hash }) => ({ time: Number(pts_time), hash: data_hash.slice(4) })),
        };
    }

    // Waits until the camera closes the stream, and gives the reason.
    async closed() {
        return (await this.peer.until("the camera's close", () => this.#said("closed")[0])).closed;
    }

    close() {
        return this.peer.ask("close", this.id);
    }
}

// Starts tests/camera, the camera "Porch" that plays footage, and pairs a phone with it. With H.265 it is a
// secure-video camera. Gives {camera: a Peer, footage, phone, quit}.
//
// Each command to the camera takes a number: motion 0|1; pause N (before that picture; -1 continues); delay MS
// (each start); fail N (starts); stop N (streams); lose N (packets); source N (a new SSRC, with other numbers
// and times); pad N (more octets in each picture). It prints {live: the request}, {paused}, {keyFrame}, {talk,
// time} and {ended}.
export async function playCamera(home, { codec = "h264", host = home.host("camera") } = {}) {
    const footage = await makeFootage(home, { codec });
    const program = join(dirname(process.argv[2]), "camera-player");
    const camera = host.start([program, footage.folder, codec], { Kind: Peer });
    const quit = async () => {
        camera.tell("quit");
        assert.equal(await camera.ended(), 0, "the camera did not stop well");
    };
    home.atEnd(quit);
    const { listening: port } = await camera.heard({ listening: Boolean });
    const phone = await home.homekit({ host, process: camera }, { code: "031-45-154", port });
    return { camera, footage, phone, quit };
}
