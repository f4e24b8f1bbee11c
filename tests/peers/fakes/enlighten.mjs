// Enphase's cloud, which gives owners the tokens for their gateways: enlighten EMAIL PASSWORD.
// It takes the commands of cloud.mjs, and prints {issued: TOKEN, serial}.

import { randomUUID } from "node:crypto";

import { expect, refuse, route, startCloud, words } from "./cloud.mjs";
import { say } from "./device.mjs";

const [email, password] = words;
const sessions = new Set();
const year = 365 * 86400;

route("POST enlighten.enphaseenergy.com/login/login.json", ({ headers, form }) => {
    expect(headers["content-type"] === "application/x-www-form-urlencoded", `a sign-in as ${headers["content-type"]}`);
    if (form["user[email]"] !== email || form["user[password]"] !== password) refuse(401, { message: "Invalid email or password" });
    const session_id = randomUUID();
    sessions.add(session_id);
    return { message: "success", session_id };
});

route("POST entrez.enphaseenergy.com/tokens", ({ headers, json: { session_id, serial_num: serial, username } }) => {
    expect(headers["content-type"] === "application/json", `a request for a token as ${headers["content-type"]}`);
    if (!sessions.has(session_id) || username !== email) refuse(401);
    const claims = { aud: serial, exp: Math.floor(Date.now() / 1000) + year, jti: randomUUID() };
    const token = `e30.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.c2lnbmVk`;
    say({ issued: token, serial });
    return token;
});

await startCloud();
