// Starts the fake of Ring's cloud (tests/peers/fakes/ring.mjs).
//
//     const ring = await startRing(home, { listing: { doorbots: [camera(11, "Door")] }, devices: [panel] });
//     box.save("bridge/accounts.json", { ring: [ring.account(cameraItem(door), hubItem("security-panel", panel))] });

export const email = "ann@example.com";
export const password = "secret-password";
export const code = "739184";
export const place = "place-1";  // the id of the location
export const hub = "hub-1";

const names = ["oauth.ring.com", "api.ring.com", "prd-api-us.prd.rings.solutions", "hubs.prd.rings.solutions"];

// The listing's record of a wired camera, doorbell or intercom.
export const camera = (id, description, more = {}) => ({
    id,
    description,
    kind: "lpd_v2",
    device_id: `device-${id}`,
    location_id: place,
    firmware_version: "Up to Date",
    battery_life: null,
    alerts: { connection: "online" },
    subscribed: true,
    subscribed_motions: true,
    settings: { live_view_disabled: false, motion_detection_enabled: true, power_mode: "wired" },
    ...more,
});

// A hub's device with this name.
export const hubDevice = (name, deviceType, more = {}) => ({ zid: `z-${name}`, name, deviceType, status: "ok", tamperStatus: "ok", ...more });
export const panel = hubDevice("Alarm", "security-panel", { mode: "none" });

// The saved records of such devices.
export const cloudItem = (kind, { id, description, location_id }, more = {}) => ({ kind, id: `${id}`, name: description, location: location_id, ...more });
export const cameraItem = (record, more = {}) => cloudItem("camera", record, { battery: false, ...more });
export const hubItem = (kind, { zid, name, deviceType }) => ({ kind, id: zid, name, location: place, type: deviceType });

// `devices` belong to a base station at the location. `script` may name a fake with more abilities, which then
// also has `moreNames`. `more` is added to the fake's state. Gives {host, fake, account(...items), secrets}.
export async function startRing(home, { host = home.host("ring"), script = "ring", moreNames = [], devices, ...more } = {}) {
    const locations = { [place]: { name: "House", hubs: devices && [{ uuid: hub, kind: "base_station_v1", devices }] } };
    const state = { email, password, code, refresh: "secret-refresh-0", locations, ...more };
    const fake = await host.cloud(script, [...names, ...moreNames], JSON.stringify(state));
    const account = (...items) => ({ email, hardware_id: "0b7e2d1c-5a44-4c0e-9d35-6f1a8e3b7c90", refresh_token: state.refresh, items });
    return { host, fake, account, secrets: [password, code, "secret-refresh", "secret-access", "secret-ticket"] };
}
