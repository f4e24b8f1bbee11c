// Measures the time from passing the answer to one host until the other host's first packet has arrived there.

import { trial } from "../../tests/trial.mjs";
import { describe, ours } from "../../tests/trial/webrtc.mjs";

trial("start", async home => {
    const times = [];
    for (let round = 0; round < 5; round++) {
        const [viewer, camera] = ["box", "camera"].map(name => ours(home.host(name)));
        await camera.ask("stream");
        const answer = await describe(camera, "answer", await describe(viewer, "offer"));
        await Promise.all([viewer, camera].map(side => side.heard({ candidate: /typ host/ })));  // both have started
        const start = performance.now();
        viewer.tell(`accept ${JSON.stringify(answer)}`);
        await viewer.heard({ kind: "video" });
        times.push(Math.round(performance.now() - start));
        await Promise.all([viewer.kill(), camera.kill()]);
    }
    console.log(`from the answer to the first packet: ${times.join(", ")} ms`);
});
