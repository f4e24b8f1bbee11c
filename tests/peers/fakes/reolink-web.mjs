// The web API of a Reolink camera with a network socket, which answers once its ports have been turned on.
//
// The state's `web` is {cert, key, wifi: whether it has a radio, link: LAN or WiFi}; with `nextCert` and `nextKey` it
// shows another certificate after the first sign-in. It prints {web: COMMAND, secure} and {wifi: {ssid, password}}.

import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { createServer as plainServer } from "node:http";
import { createServer as secureServer } from "node:https";
import { text } from "node:stream/consumers";

import { say, serve } from "./device.mjs";
import { hardwareAddress, state } from "./reolink-camera.mjs";

const identity = (cert, key) => ({ cert: readFileSync(cert), key: readFileSync(key) });
const tokens = new Set();
let secure;

// Each gives its value, or nothing to refuse.
const commands = {
    Login({ User }) {
        if (User.Version !== "0" || User.userName !== "admin" || User.password !== state.password) return;
        const name = randomBytes(8).toString("hex");
        tokens.add(name);
        if (state.web.nextCert) secure.setSecureContext(identity(state.web.nextCert, state.web.nextKey));
        return { Token: { leaseTime: 3600, name } };
    },
    Logout: (_, token) => ({ done: tokens.delete(token) }),
    ModifyUser({ User }) {
        if (User.userName !== "admin" || User.oldPassword !== state.password) return;
        say({ password: (state.password = User.newPassword) });
        tokens.clear();
        return {};
    },
    GetDevInfo: () => ({ DevInfo: { model: state.model, name: state.name, serial: state.serial, wifi: state.web.wifi ? 1 : 0 } }),
    GetLocalLink: () => ({ LocalLink: { activeLink: state.web.link ?? "LAN", mac: hardwareAddress().toUpperCase() } }),
    SetWifi({ Wifi }) {
        say({ wifi: Wifi });
        return {};
    },
};

const answerOn = port => async (request, response) => {
    if (!state.ports[port]) return request.socket.destroy();
    const { pathname, searchParams } = new URL(request.url, "http://camera");
    const [{ action, cmd, param }] = JSON.parse(await text(request));
    if (pathname !== "/api.cgi" || action !== 0 || cmd !== searchParams.get("cmd") || !param) say({ wrong: `web request for ${cmd}` });
    say({ web: cmd, secure: port === "Https" });

    const token = searchParams.get("token");
    const value = (cmd === "Login" ? token === "null" : tokens.has(token)) && commands[cmd](param, token);
    response.setHeader("Connection", "close");
    response.end(JSON.stringify([value ? { cmd, code: 0, value } : { cmd, code: 1, error: { detail: "no", rspCode: -6 } }]));
};

export function serveWeb() {
    secure = secureServer(identity(state.web.cert, state.web.key), answerOn("Https"));
    serve(443, secure);
    serve(80, plainServer(answerOn("Http")));
}
