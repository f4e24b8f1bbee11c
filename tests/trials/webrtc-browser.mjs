// Our WebRTC stack against Chromium.

import { assert, eventually, trial } from "../trial.mjs";
import { negotiate, ours } from "../trial/webrtc.mjs";

// Our side sends the browser's picture and tone back. The browser can decode them only if they are intact.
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
        // The browser has understood our receiver reports and our sender reports.
        await eventually(async () => (await stats("remote-inbound-rtp", "video")).roundTripTime !== undefined);
        await eventually(async () => (await stats("remote-outbound-rtp", "video")).packetsSent > 0);

        await negotiate(...pair, { command: "restart" });
        await decodesMore();

        await we.ask("close");
        await page.waitForFunction(() => connection.getSenders()[0].transport.state === "closed");
    });
}
