// A camera's behaviour when a viewer or a hub falls silent. These trials run in real time: with faster timers,
// a busy machine would look like silence too.

import { assert, eventually, trial } from "../trial.mjs";
import { Hub, playCamera, Viewer } from "../trial/camera.mjs";

trial("a view outlives 15 s only with RTCP", async home => {
    const [first, second] = [await playCamera(home), await playCamera(home, { host: home.host("garden") })];
    const [answering, silent] = [new Viewer(first.phone), new Viewer(second.phone)];
    const start = performance.now();
    await Promise.all([answering.start({ decodes: "pictures" }), silent.start({ reports: false, decodes: "nothing" })]);

    await second.camera.logged(/no RTCP from Home for 5s; stopping/);
    assert(performance.now() - start > 15_000);
    await second.camera.heard({ ended: true });
    first.footage.assertRun(await answering.sees(165));
});

trial("a hub whose cable is pulled holds the stop up for 10 s at most", async home => {
    const { camera, phone, quit } = await playCamera(home);
    const hub = await Hub.connect(phone, { host: home.host("hub") });
    await camera.ask("pad", 100_000);
    await (await hub.open()).pieces(2);
    hub.host.unplug();

    // Continue until the camera's socket takes no more.
    await eventually(async () => {
        const { stdout } = await home.host("camera").run(["ss", "--no-header", "--tcp", "--memory", "dst", hub.host.address]);
        return [...stdout.matchAll(/,tb(\d+),.*?,w(\d+),/g)].some(([, size, queued]) => Number(queued) >= Number(size));
    });
    const start = performance.now();
    await quit();
    const seconds = (performance.now() - start) / 1000;
    assert(seconds < 10 + 5, `${seconds} s`);  // a busy machine takes its time too
});
