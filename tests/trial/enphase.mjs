// Starts fake Enphase gateways and their maker's cloud (tests/peers/fakes/enphase.mjs and enlighten.mjs).

import { received } from "./driver.mjs";

export const login = { email: "ann+sun@example.com", password: "sun&word=1" };

export function startEnlighten(home) {
    const names = ["enlighten.enphaseenergy.com", "entrez.enphaseenergy.com"];
    return home.host("enlighten").cloud("enlighten", names, login.email, login.password);
}

// Gives {host, fake, account, secrets}; `account` is for the list "enphase", with a token that has `days` left.
export async function startGateway(home, name, { host = home.host(name.toLowerCase()), firmware = "D7.6.175", days = 300, metered } = {}) {
    const serial = `1222${host.address.split(".").at(-1).padStart(8, "0")}`;
    const fake = await host.fake("enphase", JSON.stringify({ serial, firmware, metered }));
    const account = { serial, host: host.address, name, firmware, consumption: metered ?? true };
    const [pin] = await received(fake, "fingerprint");
    if (!pin) return { host, fake, account, secrets: [] };

    const claims = { aud: serial, exp: Math.floor(Date.now() / 1000) + days * 86400 };
    const token = `e30.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.c2F2ZWQ`;
    return { host, fake, account: { ...account, pin, ...login, token }, secrets: [login.password, token] };
}
