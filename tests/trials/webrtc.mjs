// Our WebRTC stack against the package "werift" and against Chromium, within the home.

import { execFileSync } from "node:child_process";

import { assert, eventually, trial } from "../trial.mjs";
import { lan } from "../trial/host.mjs";
import { flows, negotiate, ours, reaches, stream, theirs } from "../trial/webrtc.mjs";

function sides(home, options) {
    return [ours(home.host("box")), theirs(home.host("phone"), options)];
}

function lose(home, name, percent) {
    home.atEnd(() => home.host(name).plug());
    execFileSync(lan, ["link", name, "loss", `${percent}`]);
}

const fragment = sdp => sdp.match(/ice-ufrag:(\S+)/)[1];

for (const role of ["offerer", "answerer"]) {
    const inOrder = (we, they) => (role === "offerer" ? [we, they] : [they, we]);

    trial(`as ${role}: media, key frames, 5 % loss, an ICE restart, and the end`, async home => {
        const [we, they] = sides(home);
        const first = await negotiate(...inOrder(we, they));
        await stream([we, they]);

        for (const [asker, asked] of [[we, they], [they, we]]) {
            await asker.ask("keyframe");
            await asked.heard({ keyFrameRequest: true });
        }

        lose(home, "box", 5);
        await flows([we, they], 400);  // by luck once in a billion times
        home.host("box").plug();

        const second = await negotiate(...inOrder(we, they), { command: "restart" });
        assert.notEqual(fragment(second.offer), fragment(first.offer));
        assert.notEqual(fragment(second.answer), fragment(first.answer));
        await flows([we, they], 200);

        await they.ask("close");
        await reaches(we, "closed");
    });

    trial(`as ${role}: a wrong fingerprint never connects`, async home => {
        const [we, they] = sides(home);
        const forge = sdp => sdp.replace(/(?<=fingerprint:sha-256 )../g, octet => (octet === "00" ? "01" : "00"));
        await negotiate(...inOrder(we, they), { edit: (sdp, writer) => (writer === they ? forge(sdp) : sdp) });
        assert.match((await reaches(we, "failed")).why, /certificate is not the announced one/);
        assert.ok(!we.messages.some(said => said.state === "connected"));
    });
}

trial("a lite peer offers a data channel alone, and media later", async home => {
    const [we, they] = sides(home, { lite: true, dataFirst: true });
    const { offer } = await negotiate(they, we);
    assert.match(offer, /a=ice-lite/);
    await reaches(we, "connected");
    await they.ask("media");
    const { answer } = await negotiate(they, we);
    assert.deepEqual(answer.match(/^m=\w+ \d+/gm), ["m=application 9", "m=audio 9", "m=video 9"]);
    // Their state stays "connecting" while they wait for the data channel, which nobody answers.
    for (const side of [we, they]) await side.ask("stream");
    await flows([we, they]);
});

// The browser's picture and tone come back from our side. That it decodes them shows that they are whole.
for (const role of ["offerer", "answerer"]) {
    trial(`as ${role} to Chromium, which hides its addresses`, async home => {
        const we = ours(home.host("box"), { echo: true });
        const page = await home.browser();
        const browser = {
            async ask(name, text = "null") {
                return [{ sdp: await page.evaluate(([name, sdp]) => commands[name](sdp), [name, JSON.parse(text)]) }];
            },
        };
        await page.evaluate(() => {
            const connection = (window.connection = new RTCPeerConnection({ bundlePolicy: "max-bundle" }));
            const canvas = Object.assign(document.createElement("canvas"), { width: 160, height: 120 });
            const pen = canvas.getContext("2d");
            setInterval(() => {
                pen.fillStyle = `hsl(${Math.random() * 360} 80% 50%)`;
                pen.fillRect(Math.random() * 160, Math.random() * 120, 40, 40);
            }, 30);
            const sound = new AudioContext();
            const [tone, output] = [sound.createOscillator(), sound.createMediaStreamDestination()];
            tone.connect(output);
            tone.start();
            for (const source of [output.stream, canvas.captureStream()]) connection.addTrack(source.getTracks()[0]);
            const local = async () => {
                await connection.setLocalDescription();
                while (!connection.localDescription.sdp.includes("a=candidate")) {
                    await new Promise(found => (connection.onicecandidate = found));
                }
                return connection.localDescription.sdp;
            };
            window.commands = {
                offer: local,
                restart: () => (connection.restartIce(), local()),
                answer: sdp => connection.setRemoteDescription({ type: "offer", sdp }).then(local),
                accept: sdp => connection.setRemoteDescription({ type: "answer", sdp }),
            };
        });
        const stats = async (type, kind) =>
            (await page.evaluate(async () => [...(await connection.getStats()).values()]))
                .find(one => one.type === type && one.kind === kind);
        const decodesMore = async () => {
            const before = (await stats("inbound-rtp", "video"))?.framesDecoded ?? 0;
            await eventually(async () => {
                const video = await stats("inbound-rtp", "video");
                if (!video?.framesDecoded) await we.ask("keyframe");
                return video.framesDecoded > before + 20;
            });
        };

        const pair = role === "offerer" ? [we, browser] : [browser, we];
        const { offer, answer } = await negotiate(...pair);
        for (const line of (role === "offerer" ? answer : offer).match(/^a=candidate.*/gm)) assert.match(line, /\.local /);
        await decodesMore();
        assert.ok((await stats("inbound-rtp", "audio")).packetsReceived > 0);
        // It has understood our receiver reports and our sender reports.
        await eventually(async () => (await stats("remote-inbound-rtp", "video")).roundTripTime !== undefined);
        await eventually(async () => (await stats("remote-outbound-rtp", "video")).packetsSent > 0);

        await negotiate(...pair, { command: "restart" });
        await decodesMore();

        await we.ask("close");
        await page.waitForFunction(() => connection.getSenders()[0].transport.state === "closed");
    });
}

trial("a pulled cable gives disconnected, then failed", async home => {
    const we = ours(home.host("box"));
    const they = theirs(home.host("phone"));
    await negotiate(we, they);
    await reaches(we, "connected");
    home.host("phone").unplug();
    await reaches(we, "failed");
    assert.deepEqual(we.messages.flatMap(said => said.state ?? []).slice(-3), ["connected", "disconnected", "failed"]);
});
