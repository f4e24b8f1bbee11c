// SimpliSafe's cloud, for one user: simplisafe STATE. tests/trial/simplisafe.mjs starts it, and tells the state.
//
//     change SERIAL MEMBERS    changes a base station, a sensor or a camera, and tells nobody. With
//                              {plan: "local"} a base station refuses to be armed, with {disobeys: true} it fails
//     event DATA               is pushed to whoever has identified himself
//     expire                   the access token no longer counts
//
// A refresh token counts once, but if the state says that it `forgives`, the one that was used last counts again: its
// answer may be lost. Its sign-in page lets everybody in at once. It prints {issued: REFRESH-TOKEN}, {identified},
// {ping}, {closed: CODE}, {state}, {lock, serial}, {woken}, {film: WIDTH} and {filmEnded}; for the cameras' rooms see
// simplisafe-room.mjs.

import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";

import { expect, refuse, route, routeSocket, startCloud, words } from "./cloud.mjs";
import { say } from "./device.mjs";
import { Room, roomCommands } from "./simplisafe-room.mjs";

const { domain, userID, systems, code, secret, picture, film, forgives, room } = JSON.parse(words[0]);
const [auth, api, media, appHub] = ["auth", "api", "media", "app-hub.prd.aser"].map(name => `${name}.${domain}`);

const userAgent = "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/15.0 Safari/605.1.15";
const clientID = "42aBZ5lYrVW12jfOuu3CQROitwxg9sN5";
const sdk = "eyJ2ZXJzaW9uIjoiMi4zLjIiLCJuYW1lIjoiQXV0aDAuc3dpZnQiLCJlbnYiOnsic3dpZnQiOiI1LngiLCJpT1MiOiIxNi4zIn19";
const redirect = "com.simplisafe.mobile://auth.simplisafe.com/ios/com.simplisafe.mobile/callback";
const audience = "https://api.simplisafe.com/";

let generation = 0;
let tokens = { access_token: `${secret}-access-0`, refresh_token: `${secret}-refresh-0` };
let usedLast;  // of the refresh tokens
let challenge;  // of the sign-in whose code is not yet used
const listeners = new Set();

function demand(given, wanted) {
    expect(isDeepStrictEqual(given, wanted), { given, wanted });
}

route(`GET ${auth}/authorize`, ({ query }) => {
    demand(query, {
        audience, auth0Client: sdk, client_id: clientID, code_challenge: query.code_challenge, code_challenge_method: "S256",
        device: "iPhone", device_id: query.device_id.match(/^[\dA-F]{8}-[\dA-F]{4}-4[\dA-F]{3}-[89AB][\dA-F]{3}-[\dA-F]{12}$/)?.[0],
        redirect_uri: redirect, response_type: "code", scope: `offline_access email openid ${audience}scopes/user:platform`,
    });
    challenge = query.code_challenge;
    refuse(302, "", { Location: `${redirect}?code=${code}&state=1` });
});

// By grant type: whether the request is to be granted.
const grants = {
    authorization_code(json) {
        const { code_verifier: verifier } = json;
        demand(json, { client_id: clientID, code: json.code, code_verifier: verifier, grant_type: json.grant_type, redirect_uri: redirect });
        expect(/^[A-Za-z\d]{43,128}$/.test(verifier), `verifier ${verifier}`);
        if (json.code !== code || createHash("sha256").update(verifier).digest("base64url") !== challenge) return false;
        challenge = undefined;
        return true;
    },
    refresh_token(json) {
        demand(json, { client_id: clientID, grant_type: json.grant_type, refresh_token: json.refresh_token });
        if (json.refresh_token !== tokens.refresh_token && !(forgives && json.refresh_token === usedLast)) return false;
        usedLast = json.refresh_token;
        return true;
    },
};

route(`POST ${auth}/oauth/token`, ({ headers, json }) => {
    demand([headers["user-agent"], headers["auth0-client"], headers["content-type"], headers.authorization],
        [userAgent, sdk, "application/json; charset=utf-8", undefined]);
    if (!grants[json.grant_type](json)) refuse(403, { error: "invalid_grant" });
    generation++;
    tokens = { access_token: `${secret}-access-${generation}`, refresh_token: `${secret}-refresh-${generation}` };
    say({ issued: tokens.refresh_token });
    return { ...tokens, expires_in: 3600, token_type: "Bearer" };
});

// A request of the user, with exactly this query. The handler finds the system of ":sid" as `system`.
function authorised(pattern, query, handle) {
    route(pattern, (request, response) => {
        const { headers, params } = request;
        demand([headers["user-agent"], headers["auth0-client"], request.query], [userAgent, undefined, query(request.query)]);
        if (headers.authorization !== `Bearer ${tokens.access_token}`) refuse(401);
        request.system = params.sid && (systems.find(({ sid }) => `${sid}` === params.sid) ?? refuse(404));
        return handle(request, response);
    });
}

const none = () => ({});

const subscription = ({ sid, sensors, ...system }) => ({
    sid, uid: userID, sStatus: 20, activated: 1_600_000_000, status: { hasBaseStation: true },
    location: { account: `account-${sid}`, street1: "1 Main St", system },
});

function push(data) {
    const message = JSON.stringify({ type: "com.simplisafe.event.standard", source: "messagequeue", data });
    for (const socket of listeners) socket.send(message);
}

authorised(`GET ${api}/v1/api/authCheck`, none, () => ({ userId: userID, isAdmin: false }));
authorised(`GET ${api}/v1/users/${userID}/subscriptions`, () => ({ activeOnly: "false" }), () => ({ subscriptions: systems.map(subscription) }));
authorised(`GET ${api}/v1/subscriptions/:sid/`, none, ({ system }) => ({ subscription: subscription(system) }));
authorised(`GET ${api}/v1/ss3/subscriptions/:sid/sensors`, () => ({ forceUpdate: "false" }), ({ system }) => ({ sensors: system.sensors }));

authorised(`POST ${api}/v1/ss3/subscriptions/:sid/state/:state`, none, ({ system, params: { state }, text }) => {
    demand(text, "");
    say({ state });
    if (system.plan === "local") refuse(403, { code: "078", statusCode: 403, type: "NoRemoteManagement" });
    if (!system.disobeys) system.alarmState = { off: "OFF", home: "HOME", away: "AWAY_COUNT" }[state];
    return { success: !system.disobeys, state: system.alarmState, exitDelay: state === "away" ? 60 : 0 };
});

authorised(`POST ${api}/v1/doorlock/:sid/:serial/state`, none, ({ system, params: { serial }, json }) => {
    say({ lock: json.state, serial });
    system.sensors.find(sensor => sensor.serial === serial).status.lockState = { lock: 1, unlock: 2 }[json.state];
});

routeSocket(`socketlink.prd.aser.${domain}/`, (socket, { headers }) => {
    expect(headers["user-agent"] === userAgent, headers);
    socket.on("ping", () => say({ ping: true })).on("close", closed => {
        listeners.delete(socket);
        say({ closed });
    });
    socket.on("message", octets => {
        const message = JSON.parse(octets);
        const { data: { auth: { token } }, time } = message;
        demand(message, {
            data: { auth: { schema: "bearer", token }, join: [`uid:${userID}`] },
            datacontenttype: "application/json", id: `ts:${Date.parse(time)}`, source: userAgent, specversion: "1.0",
            time: new Date(time).toISOString(), type: "com.simplisafe.connection.identify",
        });
        if (token !== tokens.access_token) return socket.close(1008);
        listeners.add(socket);
        // Neither message is an event, but the second looks like an alarm.
        for (const message of [
            { type: "com.simplisafe.service.hello", source: "service", data: {} },
            { type: "com.simplisafe.namespace.subscribed", source: "messagequeue", data: { eventCid: 1132 } },
        ]) socket.send(JSON.stringify(message));
        say({ identified: true });
    });
});

authorised(`POST ${appHub}/v1/ss3/subscriptions/:sid/camera-wakeup`, none, ({ json }) => {
    demand(json, { wakeAll: true });
    say({ woken: true });
});

// A stream that doesn't end, with the picture's end marker cut in two.
authorised(`GET ${media}/v1/:uuid/mjpg`, () => ({ x: "1280", fr: "1" }), async (_, response) => {
    const octets = readFileSync(picture);
    response.writeHead(200, { "Content-Type": "multipart/x-mixed-replace; boundary=frame" });
    response.write(Buffer.concat([Buffer.from("--frame\r\nContent-Type: image/jpeg\r\n\r\n"), octets.subarray(0, -1)]));
    await sleep(100);
    response.write(Buffer.concat([octets.subarray(-1), Buffer.from("\r\n--frame\r\n")]));
});

authorised(`GET ${media}/v1/:uuid/flv`, ({ x }) => ({ x, audioEncoding: "AAC" }), ({ query }, response) => {
    const player = spawn("ffmpeg", [..."-v error -nostdin -re -stream_loop -1 -i".split(" "), film, ..."-c copy -flush_packets 1 -f flv -".split(" ")]);
    say({ film: Number(query.x) });
    player.stdout.pipe(response.writeHead(200, { "Content-Type": "video/x-flv" }));
    response.on("close", () => {
        player.kill("SIGKILL");
        say({ filmEnded: true });
    });
});

authorised(`GET ${appHub}/v2/cameras/:uuid/:sid/live-view`, none, () =>
    ({ liveKitDetails: { liveKitURL: `https://livestream.${domain}/`, userToken: `${secret}-room` } }));

routeSocket(`livestream.${domain}/rtc`, (socket, { host }) => new Room(socket, host, film, room), ({ headers, query }) =>
    demand([headers["user-agent"], query], [userAgent, { access_token: `${secret}-room`, auto_subscribe: "1", protocol: "15", sdk: "js", version: "2.22.3" }]));

function merge(into, members) {
    for (const [key, value] of Object.entries(members)) {
        if (value?.constructor === Object) merge((into[key] ??= {}), value);
        else into[key] = value;
    }
}

await startCloud({
    change(serial, members) {
        const all = systems.flatMap(system => [system, ...system.sensors, ...system.cameras]);
        merge(all.find(one => (one.serial ?? one.uuid) === serial), JSON.parse(members));
    },
    event: data => push(JSON.parse(data)),
    expire: () => void (tokens.access_token = "nobody's"),
    ...roomCommands,
});
