// An LG television: lgwebos MAC. It prints {registration, port}, {request, payload} and {button}.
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
    power: "Active",
    appId: "com.webos.app.hdmi1",
    volume: 12,
    muted: false,
    key: `key-of-${mac.replaceAll(":", "")}`,  // the one that it knows and hands out
    accepts: true,  // the owner's answer when it asks
};
const pointerPath = "/resources/4f2a/netinput.pointer.sock";

const change = members => void Object.assign(state, members);
const services = {
    "com.webos.service.tvpower/power/getPowerState": () => ({ state: state.power }),
    "com.webos.applicationManager/getForegroundAppInfo": () => ({ appId: state.appId }),
    "com.webos.service.networkinput/getPointerInputSocket": (_, origin) => ({ socketPath: origin + pointerPath }),
    "audio/getVolume": () => ({ volumeStatus: { volume: state.volume, muteStatus: state.muted } }),
    "audio/setVolume": ({ volume }) => change({ volume }),
    "audio/setMute": ({ mute }) => change({ muted: mute }),
    "audio/volumeUp": () => change({ volume: state.volume + 1 }),
    "audio/volumeDown": () => change({ volume: state.volume - 1 }),
    "system/getSystemInfo": () => ({ modelName: "OLED55C2" }),
    "system/turnOff": () => change({ power: state.power === "Active Standby" ? "Active" : "Active Standby" }),  // like the power key
    "tv/switchInput": ({ inputId }) => (inputId === "HDMI_4"
        ? { returnValue: false, errorText: "nothing is plugged in" }
        : change({ appId: `com.webos.app.hdmi${inputId.at(-1)}` })),
};

// Gives the answers to a request to register. Since 2026 TVs refuse the signature that all clients used to share.
function register({ manifest, "client-key": key }) {
    if (manifest.signatures) return [{ type: "error", error: "403 Pairing rejected: blacklisted certificate detected" }];
    const registered = { type: "registered", payload: { "client-key": state.key } };
    if (key === state.key) return [registered];
    const prompt = { type: "response", payload: { pairingType: "PROMPT", returnValue: true } };
    return [prompt, state.accepts ? registered : { type: "error", error: "403 User denied access" }];
}

function converse(socket, port, origin) {
    let registered = false;
    socket.on("message", text => {
        const { id, type, uri, payload } = JSON.parse(text);
        const answer = message => socket.send(JSON.stringify({ id, ...message }));
        if (type === "hello") return answer({ type, payload: { deviceOS: "webOS", pairingTypes: ["PIN", "PROMPT"] } });
        if (type === "register") {
            say({ registration: payload, port });
            const answers = register(payload);
            registered = answers.at(-1).type === "registered";
            return answers.forEach(answer);
        }
        const request = uri.replace("ssap://", "");
        say({ request, payload });
        const isOpen = registered || request === "system/getSystemInfo";
        if (!isOpen || !(request in services)) answer({ type: "error", error: isOpen ? "404 no such service or method" : "401 insufficient permissions" });
        else answer({ type: "response", payload: { returnValue: true, ...services[request](payload, origin) } });
    });
}

const secure = createSecureServer();
renewCertificate(secure);
for (const [port, scheme, server] of [[3001, "wss", secure], [3000, "ws", createServer()]]) {
    new WebSocketServer({ server }).on("connection", (socket, { url, headers }) => {
        socket.on("error", () => {});
        if (url === pointerPath) socket.on("message", text => say({ button: `${text}` }));
        else converse(socket, port, `${scheme}://${headers.host}`);
    });
    serve(port, server);
}
awaitWakeUps(mac, () => change({ power: "Active" }));

await start({ set: members => change(JSON.parse(members)), renew: () => renewCertificate(secure) });
