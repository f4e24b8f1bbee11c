// Starts the fake of Moen Flo's cloud (tests/peers/fakes/flo.mjs).

export const login = { email: "ann@example.com", password: "flo-word" };
export const shutoff = { id: "s1", nickname: "Main", macAddress: "606405C0FFEE" };
export const detector = { id: "d1", nickname: "Cellar", deviceType: "puck_oem" };

const names = ["api-gw.meetflo.com", "api.meetflo.com", "4j1gkf0vji.execute-api.us-east-2.amazonaws.com"];

// `devices` and `more` are the fake's settings. Gives {host, fake, account, secrets}; `account` is for the list
// "flo", and its session has expired.
export async function startFlo(home, devices = [shutoff, detector], more = {}) {
    const host = home.host("flo");
    const fake = await host.cloud("flo", names, JSON.stringify({ ...login, devices, ...more }));
    const session = { token: "saved-access", expires: "2020-01-01T00:00:00Z", refresh: "saved-refresh", user_id: "user-1", sso: true };
    const saved = devices.map(({ id, nickname, deviceType = "flo_device_v2" }) => ({ id, name: nickname, type: deviceType, temperature: true }));
    return { host, fake, account: { ...login, session, devices: saved }, secrets: [login.password, session.token, session.refresh] };
}
