// Ring accepts each refresh token once. The sign-in must survive several programs that share it, and power cuts.

import { assert, eventually, trial } from "../trial.mjs";
import { assertKeptSecret, received, visit } from "../trial/driver.mjs";
import { camera, cameraItem, cloudItem, startRing } from "../trial/ring.mjs";

const yards = [1, 2, 3, 4, 5].map(id => camera(id, `Yard ${id}`, { led_status: "off" }));
const lightOf = yard => cloudItem("light", yard, { name: `${yard.description} Light` });
const savedToken = box => box.load("bridge/accounts.json").ring[0].refresh_token;

// Access tokens that last 61 s are renewed after one second.
async function setUp(home, items) {
    const ring = await startRing(home, { listing: { stickup_cams: yards }, lifetime: 61 });
    const box = home.box();
    box.save("bridge/accounts.json", { ring: [ring.account(...items)] });
    return { ...ring, box };
}

trial("accessories, the page and a command share the login, and a power cut doesn't end it", async home => {
    const hiddenCameras = yards.map(yard => cameraItem(yard, { hidden: true }));
    const { fake, box, secrets } = await setUp(home, [...yards.map(lightOf), ...hiddenCameras]);
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const lights = [];
    for (const yard of yards) lights.push(await phone.find(lightOf(yard).name, "on"));
    await visit(box, "/");

    // If two programs use one token at the same moment, one is refused. Its next attempt must work.
    const readCamera = async () => assert.match((await visit(box, "/device/ring:camera:1/camera/read", { form: {} })).text, /Motion detection/);
    const listDevices = () => eventually(() => box.command(["ring", "devices"]));
    let busy = true;
    async function repeat(work) {
        for (let round = 0; busy; round++) await work(round);
    }
    await Promise.all([
        repeat(round => lights[round % lights.length].write(round % 2 === 0).then(() => fake.ask("wait", 0.2))),
        repeat(() => eventually(() => readCamera().then(() => true))),
        listDevices().then(listDevices).then(listDevices).finally(() => (busy = false)),
    ]);
    // The commands have used up the bridge's token. If they were quick, the bridge notices only at its next renewal.
    await eventually(() => readCamera().then(async () => (await received(fake, "refused")).length > 0));
    await readCamera();
    for (const secret of secrets) await assertKeptSecret(box, secret);

    await fake.ask("answer", "oauth", 503, "always");  // so that the power cut comes between two grants
    await eventually(async () => savedToken(box) === (await received(fake, "granted")).at(-1));
    await box.kill();
    await eventually(async () => (await received(fake, "connected")).length === (await received(fake, "disconnected")).length);
    await fake.ask("resume");
    await box.restart();
    await readCamera();
});

trial("a cloud that stalls at the start doesn't hold up the stop", async home => {
    const { fake, box } = await setUp(home, [cloudItem("camera", yards[0])]);  // whose battery state must be requested
    await fake.ask("hold", "oauth");
    box.launch("-bridge");
    await fake.heard({ request: { path: "/oauth/token" } });
    const { lines } = box.process;
    await box.stop();  // a start that had reached its time limit would log that
    assert.deepEqual(lines.filter(line => line.includes("batteries not known")), []);
});
