// A Harmony hub: harmony REMOTE-ID
//
//     notify ACTIVITY STATUS    as after a press on its remote: 0 all is off, 1 starting, 2 started, 3 stopping
//     deny CODE                 answers with this code to starts from now on; 200 takes that back
//
// It prints {provisioning: BODY}, {opened: URL}, {asked: COMMAND}, {started: ACTIVITY}, {ping} and {closed: CODE}.

import { createServer } from "node:http";
import { text } from "node:stream/consumers";

import { WebSocketServer } from "ws";

import { say, serve, start } from "./device.mjs";

const [remoteID] = process.argv.slice(2);
const engine = "vnd.logitech.harmony/vnd.logitech.harmony.engine";

// Hubs give ids as texts in some places and as numbers in others.
const activities = [{ id: "-1", label: "PowerOff" }, { id: 31000001, label: "Watch TV" }, { id: "31000002", label: "Music" }];
let current = "-1";
let startCode = 200;

const server = createServer(async (request, response) => {
    say({ provisioning: await text(request).catch(() => "") });
    const data = { activeRemoteId: Number(remoteID), discoveryServer: "https://svcs.myharmony.com:443/Discovery/Discovery.svc" };
    response.end(JSON.stringify({ id: 1, code: "200", msg: "OK", data }));
});
const sockets = new WebSocketServer({ server });

function notify(activityId, status) {
    const activityStatus = Number(status);
    if (activityStatus === 0) current = "-1";
    if (activityStatus === 2) current = activityId;
    const message = JSON.stringify({ type: "connect.stateDigest?notify", data: { activityId, activityStatus } });
    for (const socket of sockets.clients) socket.send(message);
}

function startActivity({ activityId }) {
    say({ started: activityId });
    if (startCode !== 200) return { code: startCode, msg: "Not now" };
    setImmediate(() => (activityId === "-1" ? [3, 0] : [1, 2]).forEach(status => notify(activityId, status)));
}

const answers = {
    [`${engine}?config`]: () => ({ data: { activity: activities, device: [] } }),
    [`${engine}?getCurrentActivity`]: () => ({ data: { result: current } }),
    "harmony.activityengine?runactivity": startActivity,
};

sockets.on("connection", (socket, { url }) => {
    say({ opened: url });
    socket.on("ping", () => say({ ping: true })).on("close", closed => say({ closed })).on("error", () => {});
    socket.on("message", octets => {
        const { cmd, id, params } = JSON.parse(octets).hbus;
        say({ asked: cmd.split("?")[1] });
        socket.send("[]");  // is no answer, and no reason to hang up
        socket.send(JSON.stringify({ cmd, id, code: 200, msg: "OK", data: {}, ...answers[cmd]?.(params) }));
    });
});

serve(8088, server);
await start({ notify, deny: code => void (startCode = code === "200" ? 200 : code) });
