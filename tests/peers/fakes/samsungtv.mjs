// A Samsung television: samsungtv MAC. It prints {channel: PATH}, {asks: true} when its owner has
// to allow a client, and {key, message}.
//
//     set JSON           changes members of `state` below
//     renew              shows another certificate from now on

import { createServer } from "node:http";
import { createServer as createSecureServer } from "node:https";
import { WebSocketServer } from "ws";

import { say, serve, start } from "./device.mjs";
import { awaitWakeUps, renewCertificate } from "./television.mjs";

const [mac] = process.argv.slice(2);
const state = {
    power: "on",
    token: "73918264",  // the one that it knows and hands out, by some as a number
    allows: true,  // the owner's answer when it asks
    forgets: false,  // asks at each connection, as newer ones do
    obeysWakeUps: true,  // many since 2024 don't
    frame: false,  // shows art instead of going off, unless the power key is held
    shows: "television",  // or "art"
};

serve(8001, createServer(({ url }, response) => {
    say({ asked: url });
    if (url !== "/api/v2/") response.statusCode = 404;
    const device = { FrameTVSupport: `${state.frame}`, OS: "Tizen", PowerState: state.power, wifiMac: mac };
    response.end(JSON.stringify({ device, version: "2.0.25" }));
}));

// The power key toggles.
let pressedAt = Infinity;
function press({ Cmd, DataOfCmd }) {
    if (DataOfCmd !== "KEY_POWER") return;
    if (Cmd === "Press") return void (pressedAt = performance.now());
    const isHeld = Cmd === "Release" && performance.now() - pressedAt > 400;  // 2 s for a box in a hurry
    if (state.power !== "on") Object.assign(state, { power: "on", shows: "television" });
    else if (state.frame && !isHeld) state.shows = state.shows === "art" ? "television" : "art";
    else state.power = "standby";
}

const secure = createSecureServer();
renewCertificate(secure);
new WebSocketServer({ server: secure, path: "/api/v2/channels/samsung.remote.control" }).on("connection", (socket, { url }) => {
    say({ channel: url });
    const tell = (event, data) => socket.send(JSON.stringify({ event, data }));
    const known = new URL(url, "wss://television").searchParams.get("token") === `${state.token}`;
    const asks = !known || state.forgets;
    if (asks) say({ asks });
    socket.on("error", () => {});
    tell("ed.edenTV.update", { update_type: "ed.edenApp.update" });
    if (asks && !state.allows) return tell("ms.channel.unauthorized");

    tell("ms.channel.connect", { id: "5b1f", clients: [], ...(asks && { token: state.token }) });
    socket.on("message", message => {
        const { params } = JSON.parse(message);
        press(params);
        say({ key: params.DataOfCmd, message: `${message}` });
    });
});
serve(8002, secure);
awaitWakeUps(mac, () => {
    if (state.obeysWakeUps) state.power = "on";
});

await start({ set: members => Object.assign(state, JSON.parse(members)), renew: () => renewCertificate(secure) });
