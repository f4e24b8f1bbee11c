// Starts fake Reolink cameras (tests/peers/fakes/reolink.mjs).
//
//     const porch = await startCamera(home, "Porch");                          // wired, H.264
//     const shed = await startCamera(home, "Shed", { uid, codec: "h265" });    // on a battery
//     box.save("bridge/accounts.json", { reolink: [porch.account, { ...shed.account, hook }] });

import { strict as assert } from "node:assert";

import { makeFootage } from "./camera.mjs";
import { received } from "./driver.mjs";

export const uid = "95270000ABCDEFGH";
export const password = "secret12";
export const hook = "00112233445566778899aabbccddeeff";

const streamOf = ({ video, sound, picture }, codec, width, height) => ({ codec: codec.toUpperCase(), width, height, video, sound, picture });

// `codec` is the main stream's; `more` is added to the fake's state. Gives {host, fake, account, secrets, main,
// sub, state}; `main` and `sub` are the footage of its streams. The trial fails if the fake reports an error.
export async function startCamera(home, name, { host = home.host(name.toLowerCase()), codec = "h264", main, ...more } = {}) {
    let sub;
    [main, sub] = await Promise.all([
        main ?? makeFootage(home, { codec, seconds: 8, size: "320x192" }),
        makeFootage(home, { seconds: 8, size: "160x96" }),
    ]);
    const streams = { mainStream: streamOf(main, codec, 320, 192), subStream: streamOf(sub, "h264", 160, 96) };
    const state = { name, password, model: more.uid ? "Argus PT" : "RLC-520A", serial: `serial-of-${name}`, streams, ...more };
    const fake = await host.fake("reolink", JSON.stringify(state));
    home.atEnd(async () => fake.status === undefined && assert.deepEqual(await received(fake, "wrong"), []));
    const account = { uid: state.uid, serial: state.serial, address: host.address, name, model: state.model, password: state.password };
    return { host, fake, account, secrets: [state.password], main, sub, state };
}

// Starts a box with this camera and the `others`, and pairs a phone with it: {box, phone}.
export async function startBox(home, account, { others = [], ...options } = {}) {
    const box = home.box(options);
    box.save("bridge/accounts.json", { reolink: [account, ...others] });
    await box.start("-bridge");
    return { box, phone: await home.homekit(box, { bridge: account.name }) };
}

// Posts to the webhook as a camera does that has woken up. It uses the router, which saves the start of a process.
export async function postMotion(box) {
    const body = JSON.stringify({ uid, data: { event: "wake", reason: "pir" } });
    const answer = await fetch(`http://${box.host.address}:8751/reolink/${hook}`, { method: "POST", body });
    assert.equal(await answer.text(), "OK");
}
