// Starts a fake of SimpliSafe's cloud (tests/peers/fakes/simplisafe.mjs).
//
//     const cloud = await startSimpliSafe(home, { cameras: [doorbell] });
//     box.save("bridge/accounts.json", { simplisafe: [cloud.account] });

import { join } from "node:path";

import { makeFootage } from "./camera.mjs";

export const [userID, sid, base] = [5_000_000_001, 4_000_000_007, "0A1B2C3D"];
export const code = "abc.DEF_123-xyz";
export const secret = "simplisafe-secret";  // begins every token

const sensor = (serial, type, name, status = {}) => ({ serial, type, name, status, flags: { lowBattery: false, offline: false } });

export const sensors = [
    sensor("s-door", 5, "Back Door", { triggered: false }),
    sensor("s-hall", 4, "Hall"),
    sensor("s-cellar", 10, "Cellar", { temperature: 68 }),
    sensor("s-kitchen", 14, "Kitchen", { smokeTriggered: false, coTriggered: false }),
    sensor("s-lock", 16, "Front Lock", { lockState: 2, lockJamState: 0 }),
];

const camera = (uuid, cameraName, model, webRTCProvider, supportedFeatures) =>
    ({ uuid, model, status: "online", cameraSettings: { cameraName, admin: { webRTCProvider } }, supportedFeatures });

export const doorbell = camera("c-stoop", "Stoop", "SS002", "simplisafe", { doorbell: true, privacyShutter: true });  // sends FLV
export const outdoorCamera = camera("c-yard", "Yard", "SSOBCM4", "livekit", {});

// The film has a second of silence before every thirtieth picture, at which the tone starts again.
export const picturesPerBeep = 30;

async function makeFilm(home) {
    const footage = await makeFootage(home, { seconds: 12 });
    const film = join(footage.folder, "film.flv");
    await home.host("studio").run([
        "ffmpeg", "-v", "error", "-r", 10, "-i", footage.video,
        "-f", "lavfi", "-i", `aevalsrc='sin(${footage.hertz}*2*PI*t)/4*lt(mod(t,3),2)':s=16000:d=12`,
        "-max_interleave_delta", 0, "-c:v", "copy", "-c:a", "aac", "-b:a", "24k", film,
    ]);
    return { ...footage, film };
}

// Returns the event that the cloud sends when a camera notices something.
export const cameraEvent = (eventCid, { uuid, cameraSettings: { cameraName } }) => ({
    eventCid, sid, userId: userID, sensorType: 17, sensorSerial: uuid.slice(-8), sensorName: cameraName, videoStartedBy: uuid,
});

// `more` are additional systems, listed before the usual one; `room` are the options of LiveKit rooms. Gives {host,
// fake, account, secrets, footage, env}. If `domain` isn't the real one, the program needs the settings in `env`.
export async function startSimpliSafe(home, { host = home.host("simplisafe"), domain = "simplisafe.com", cameras = [], more = [], forgives, room } = {}) {
    const footage = cameras.length > 0 ? await makeFilm(home) : {};
    const keypad = sensor("s-keypad", 1, "Keypad");
    const systems = [...more, { sid, serial: base, sensors: [keypad, ...sensors], cameras }]
        .map(system => ({ version: 3, alarmState: "OFF", isAlarming: false, isOffline: false, sensors: [], cameras: [], ...system }));
    const names = ["auth", "api", "media", "app-hub.prd.aser", "socketlink.prd.aser", "livestream"].map(name => `${name}.${domain}`);
    const state = { domain, userID, systems, code, secret, picture: footage.picture, film: footage.film, forgives, room };
    const fake = await host.cloud("simplisafe", names, JSON.stringify(state));

    const account = {
        user_id: userID,
        token: { access_token: `${secret}-access-0`, refresh_token: `${secret}-refresh-0`, expires: new Date(Date.now() + 3_600_000), user_id: userID },
        systems: [{
            sid, serial: base, name: "SimpliSafe",
            sensors: sensors.map(({ serial, type, name }) => ({ serial, type, name })),
            cameras: cameras.map(({ uuid, model, cameraSettings, supportedFeatures }) =>
                ({ uuid, name: cameraSettings.cameraName, model, doorbell: supportedFeatures.doorbell })),
        }],
    };
    const env = {
        TARNWEL_SIMPLISAFE_SIGN_IN: `https://${names[0]}`,
        TARNWEL_SIMPLISAFE_API: `https://${names[1]}/v1`,
        TARNWEL_SIMPLISAFE_MEDIA: `https://${names[2]}`,
        TARNWEL_SIMPLISAFE_APP_HUB: `https://${names[3]}`,
        TARNWEL_SIMPLISAFE_EVENTS: `wss://${names[4]}`,
    };
    return { host, fake, account, secrets: [secret], footage, env };
}
