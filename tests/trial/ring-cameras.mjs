// Starts the fakes of Ring's cloud with its cameras (tests/peers/fakes/ring-cameras.mjs) and of the push service
// (tests/peers/fakes/push.mjs).
//
//     const ring = await startCameras(home, { listing: { doorbots: [door] } });
//     const push = await startPush(home);
//     box.save("bridge/accounts.json", { ring: [{ ...ring.account(cameraItem(door)), fcm: push.credentials }] });
//     await push.send(notice("ding", door));

import { createECDH, randomBytes } from "node:crypto";
import { join } from "node:path";

import { makeFootage, Viewer } from "./camera.mjs";
import { eventually } from "./process.mjs";
import { camera, cameraItem, startRing } from "./ring.mjs";

// Same as startRing, but also gives the `footage`, which is made with the options `film`.
export async function startCameras(home, { film, ...more } = {}) {
    const footage = await makeFootage(home, film);
    const opus = join(footage.folder, "opus");
    await home.host("studio").run(["ffmpeg", "-i", footage.sound, ..."-map 0 -c:a libopus -b:a 24k -vbr off -f data".split(" "), opus]);
    const moreNames = ["app-snaps.ring.com", "api.prod.signalling.ring.devices.a2z.com"];
    return { footage, ...await startRing(home, { script: "ring-cameras", moreNames, picture: footage.picture, video: footage.video, opus, ...more }) };
}

// Gives {host, fake, credentials: of a registered device, env: for a box that must register, send, secrets}.
export async function startPush(home, { host = home.host("push") } = {}) {
    const [key, project, app] = ["secret-key", "ring-17770", "1:876313859327:android:e10ec6ddb3c81f39"];
    const pair = createECDH("prime256v1");
    pair.setPrivateKey(Buffer.alloc(32, 7));
    const credentials = {
        appId: app,
        androidId: 4711,
        endpoint: "https://fcm.googleapis.com/fcm/send/secret-gcm:0",
        securityToken: 8150815081508150,
        token: "secret-fcm:0",
        privateKey: pair.getPrivateKey("base64"),
        publicKey: pair.getPublicKey("base64"),
        authSecret: randomBytes(16).toString("base64"),
    };
    const names = ["android.clients.google.com", "firebaseinstallations.googleapis.com", "fcmregistrations.googleapis.com", "mtalk.google.com"];
    const fake = await host.cloud("push", names, JSON.stringify({ key, project, app, known: credentials }));
    const send = async (message, encoding = "aes128gcm") => (await fake.ask("push", encoding, JSON.stringify(message))).find(said => said.pushed);
    const secrets = [key, "secret-gcm", "secret-fcm", "secret-installation", `${credentials.securityToken}`, `${0xfedcba9876543211n}`];
    return { host, fake, credentials, env: { TARNWEL_RING_PUSH_KEY: key }, send, secrets };
}

let [dings, strangers] = [7000000000000000000n, 9000];

// Ring's push message for a "ding", a "motion" or an "intercom": its members are JSON in strings.
export function notice(kind, { id: camera }, { id = `${++dings}`, picture } = {}) {
    const members = {
        android_config: { category: `com.ring.pn.live-event.${kind}`, body: "Someone is there" },
        data: { device: { id: camera }, event: { ding: { id, subtype: kind, created_at: new Date().toISOString() } } },
        ...(picture && { img: { snapshot_uuid: picture } }),
    };
    return { data: Object.fromEntries(Object.entries(members).map(([name, value]) => [name, JSON.stringify(value)])), from: "876313859327" };
}

// Waits until the box accepts push messages. In the first seconds of a connection it ignores them.
export async function quietIsOver(box, push) {
    await box.next(/ring push: connected$/);
    const stranger = { id: ++strangers };
    await eventually(async () => {
        await push.send(notice("motion", stranger));
        return box.process.lines.some(line => line.endsWith(`ring: push for camera ${stranger.id}, not in Home`));
    });
}

// Starts a box with the doorbell "Door", and pairs a phone with it. Gives the same as startCameras, and {door:
// its record, box, phone, viewer}; with `pushes` also `push`. `record` and `item` change the doorbell.
export async function watchDoor(home, { pushes, hurry, record, item, ...more } = {}) {
    const door = camera(11, "Door", record);
    const [ring, push] = await Promise.all([startCameras(home, { listing: { doorbots: [door] }, ...more }), pushes && startPush(home)]);
    const box = home.box({ hurry });
    box.save("bridge/accounts.json", { ring: [{ ...ring.account(cameraItem(door, { doorbell: true, ...item })), fcm: push?.credentials }] });
    await box.start("-bridge");
    const phone = await home.homekit(box, { bridge: "Door" });
    return { ...ring, door, push, box, phone, viewer: new Viewer(phone) };
}
