// A Harmony hub: harmony REMOTE-ID
//
//     notify ACTIVITY STATUS    as after a press on its remote: 0 all is off, 1 starting, 2 started, 3 stopping
//     deny CODE                 answers with this code to starts from now on; 200 takes that back
//
// It prints {provisioning: BODY}, {opened: URL}, {asked: COMMAND}, {started: ACTIVITY}, {ping}, {closed: CODE},
// and {wrong: WHY} for a request that no hub would take.

import { createServer } from "node:http";
import { text } from "node:stream/consumers";
import { isDeepStrictEqual } from "node:util";

import { WebSocketServer } from "ws";

import { say, serve, start } from "./device.mjs";

const [remoteID] = process.argv.slice(2);
const origin = "http://sl.dhg.myharmony.com";
const engine = "vnd.logitech.harmony/vnd.logitech.harmony.engine";

// Hubs give ids as texts in some places and as numbers in others.
const activities = [{ id: "-1", label: "PowerOff" }, { id: 31000001, label: "Watch TV" }, { id: "31000002", label: "Music" }];
let current = "-1";
let startCode = 200;

function expect(truth, wrong) {
    if (!truth) say({ wrong });
    return truth;
}

const server = createServer(async (request, response) => {
    const { method, url, headers } = request;
    say({ provisioning: await text(request).catch(() => "") });
    const head = [method, url, headers.origin, headers["content-type"], headers.accept];
    if (!expect(isDeepStrictEqual(head, ["POST", "/", origin, "application/json", "utf-8"]), head)) return response.writeHead(400).end();
    const data = { activeRemoteId: Number(remoteID), discoveryServer: "https://svcs.myharmony.com:443/Discovery/Discovery.svc" };
    response.end(JSON.stringify({ id: 1, code: "200", msg: "OK", data }));
});

const sockets = new WebSocketServer({ server, verifyClient: client => expect(client.origin === origin, `origin ${client.origin}`) });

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

// By command: the parameters that it must have, and its answer.
const commands = {
    [`${engine}?config`]: [() => ({ verb: "get" }), () => ({ data: { activity: activities, device: [] } })],
    [`${engine}?getCurrentActivity`]: [() => ({ verb: "get", format: "json" }), () => ({ data: { result: current } })],
    "harmony.activityengine?runactivity": [
        ({ activityId }) => ({ activityId: `${activityId}`, async: "true", args: { rule: "start" }, timestamp: 0 }),
        startActivity,
    ],
};

sockets.on("connection", (socket, { url }) => {
    let count = 0;
    say({ opened: url });
    socket.on("ping", () => say({ ping: true })).on("close", closed => say({ closed })).on("error", () => {});
    socket.on("message", octets => {
        const request = JSON.parse(octets);
        const { cmd, params } = request.hbus;
        const [wanted, answer] = commands[cmd];
        const right = { hbus: { cmd, id: `${++count}`, params: wanted(params) }, hubId: remoteID, timeout: 30 };
        if (!expect(isDeepStrictEqual(request, right), `${octets}`)) return;
        say({ asked: cmd.split("?")[1] });
        socket.send("[]");  // is no answer, and no reason to hang up
        socket.send(JSON.stringify({ cmd, id: count % 2 ? count : `${count}`, code: 200, msg: "OK", ...answer(params) }));
    });
});

serve(8088, server);
await start({ notify, deny: code => void (startCode = code === "200" ? 200 : code) });
