// A battery camera on a bad radio link.

import { readFileSync, statSync } from "node:fs";

import { assert, trial } from "../trial.mjs";
import { Hub, makeFootage, Viewer } from "../trial/camera.mjs";
import { visit } from "../trial/driver.mjs";
import { hook, postMotion, startBox, startCamera, uid } from "../trial/reolink.mjs";

trial("with 5 % lost and 5 % swapped, a document and 20 MB of video arrive whole; a dead camera is noticed", async home => {
    const main = await makeFootage(home, { seconds: 4, size: "480x272", kbps: 8000 });
    const { fake, account } = await startCamera(home, "Shed", { uid, main, cipher: "all", loss: 0.05, swaps: 0.05 });
    const { box, phone } = await startBox(home, { ...account, hook, stream: "mainStream" });

    const notes = Array.from({ length: 4000 }, (_, n) => `<!-- ${n} -->`).join("");  // in 40 packets
    const document = volume => `<?xml version="1.0" encoding="UTF-8" ?>\n<body>${notes}<audioCfg><volume>${volume}</volume></audioCfg></body>`;
    await fake.ask("document", 264, JSON.stringify(document(80)));
    await visit(box, "/camera/0", { form: { volume: 7 } });
    assert.equal((await fake.heard({ written: 264 })).document, document(7));

    const hub = await Hub.connect(phone, { sound: false });
    await postMotion(box);
    const recording = await hub.open();
    const fragments = 21;  // of a second
    const { pictures } = await recording.clip(fragments);
    main.assertRun(pictures.map(({ hash }) => hash));
    const size = (await recording.pieces(fragments + 1)).reduce((sum, { file }) => sum + statSync(file).size, 0);
    assert(size >= 20e6, `${size} octets`);

    const died = performance.now();
    await fake.ask("set", JSON.stringify({ dead: true }));
    await box.logged(/reolink Shed: live view ended: (reolink: the camera stopped answering|time limit exceeded)$/);
    const seconds = (performance.now() - died) / 1000;
    assert(seconds > 5, `given up after ${seconds} s`);  // it is 10 s from the last packet, which may have been a while ago
});

trial("a sleeping camera keeps its battery level over a restart; one on the mains has none from the next start on", async home => {
    const [shed, porch] = await Promise.all([
        startCamera(home, "Shed", { uid }),
        startCamera(home, "Porch", { uid: "95270000ABCDEFGI", battery: null }),
    ]);
    const { box, phone } = await startBox(home, shed.account, { others: [porch.account] });
    const visitor = await home.homekit(box, { bridge: "Porch" });
    const level = await phone.find("Shed", "battery-level");
    await level.becomes(87);
    await box.logged(/reolink Porch: has no battery/);
    await assert.rejects((await visitor.find("Porch", "battery-level")).read());

    await shed.fake.ask("set", JSON.stringify({ dead: true }));
    await box.restart();
    assert.equal(await level.read(), 87);
    await assert.rejects(visitor.find("Porch", "battery-level"));
});

const strangers = { "refuses the login": { password: "another's" }, "is silent": { statuses: { 1: 0 } } };
for (const [behaviour, state] of Object.entries(strangers)) {
    trial(`a stranger who answers for a camera, and ${behaviour}, doesn't keep it out`, async home => {
        const { account, host, main } = await startCamera(home, "Shed", { uid });
        const stranger = await startCamera(home, "Bulb", { uid, ...state });
        const { box, phone } = await startBox(home, { ...account, address: stranger.host.address });
        assert.deepEqual(await new Viewer(phone).snapshot(), readFileSync(main.picture));
        assert.equal(box.load("bridge/accounts.json").reolink[0].address, host.address);
    });
}
