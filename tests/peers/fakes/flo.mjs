// Moen Flo's cloud with one account: flo SETTINGS, a JSON object with
//
//     email, password
//     devices    a list of what differs from a plain shutoff or, with the type "puck_oem", a plain detector
//     legacy     whether the older sign-in knows the account
//
// Besides those of cloud.mjs it takes these commands:
//
//     set ID JSON      replaces these members of the device's document
//     expire           no access token holds any more
//     password WORD    nor any refresh token
//
// It prints {issued: TOKEN, by: "legacy", "password" or "refresh"}, {read: ID} and {valve: TARGET, id}.
// The refresh token "saved-refresh" holds from the start.

import { randomUUID } from "node:crypto";

import { expect, refuse, route, startCloud, words } from "./cloud.mjs";
import { say } from "./device.mjs";

const settings = JSON.parse(words[0]);
const user = "user-1";
const authorizations = new Set();
const refreshTokens = new Set(["saved-refresh"]);

const shutoff = {
    deviceType: "flo_device_v2", deviceModel: "flo_device_075_v2", valve: { target: "open", lastKnown: "open" },
    telemetry: { current: { gpm: 0, psi: 54.2, tempF: 68 } }, systemMode: { target: "home", lastKnown: "home" },
};
const detector = {
    deviceModel: "puck_v1", telemetry: { current: { tempF: 59, humidity: 43 } }, battery: { level: 55.9 },
    hardwareThresholds: { battery: { okMin: 20 } }, fwProperties: { telemetry_water: false },
};
const devices = new Map(settings.devices.map(own => [own.id, {
    isConnected: true, fwVersion: "6.1.1", notifications: { pending: { infoCount: 1, warningCount: 2, criticalCount: 0 } },
    ...(own.deviceType === "puck_oem" ? detector : shutoff), ...own,
}]));

function issue(by, scheme = "") {
    const token = `access-${randomUUID()}`;
    authorizations.add(scheme + token);
    say({ issued: token, by });
    return token;
}

// Takes only what looks like the maker's web app.
function routeForApp(pattern, handle) {
    const usual = { "content-type": "application/json;charset=UTF-8", origin: "https://user.meetflo.com", referrer: "https://user.meetflo.com/home" };
    route(pattern, request => {
        for (const [name, value] of Object.entries(usual)) expect(request.headers[name] === value, `${pattern}: ${name}: ${request.headers[name]}`);
        return handle(request);
    });
}

function routeAPI(method, path, handle) {
    routeForApp(`${method} api-gw.meetflo.com/api/v2${path}`, request => (authorizations.has(request.headers.authorization) ? handle(request) : refuse(401)));
}

const isOwner = ({ username, password }) => username?.toLowerCase() === settings.email && password === settings.password;

routeForApp("POST api.meetflo.com/api/v1/users/auth", ({ json }) => {
    if (!settings.legacy || !isOwner(json)) refuse(401);
    return { token: issue("legacy"), tokenPayload: { user: { user_id: user }, timestamp: Math.floor(Date.now() / 1000) }, tokenExpiration: 86400 };
});

routeForApp("POST 4j1gkf0vji.execute-api.us-east-2.amazonaws.com/prod/v1/oauth2/token", ({ json }) => {
    expect(json.client_id === "6qn9pep31dglq6ed4fvlq6rp5t", `the client ${json.client_id}`);
    if (json.grant_type === "refresh_token") {
        return refreshTokens.has(json.refresh_token) ? { access_token: issue("refresh", "Bearer "), expires_in: 3600 } : refuse(400);
    }
    if (!isOwner(json)) refuse(400);
    const refresh_token = `refresh-${randomUUID()}`;
    refreshTokens.add(refresh_token);
    return { token: { access_token: issue("password", "Bearer "), refresh_token, expires_in: 3600 } };
});

routeAPI("GET", "/users/me", () => ({ id: user }));
routeAPI("GET", `/users/${user}`, ({ query }) => ({
    id: user,
    ...(query.expand === "locations" && { locations: [{ id: "home-1", nickname: "Home", devices: [...devices.keys()].map(id => ({ id })) }] }),
}));
routeAPI("POST", "/presence/me", () => ({}));
routeAPI("GET", "/devices/:id", ({ params: { id } }) => {
    say({ read: id });
    return devices.get(id) ?? refuse(404);
});
routeAPI("POST", "/devices/:id", ({ params: { id }, json: { valve: { target } } }) => {
    expect(["open", "closed"].includes(target), `the target ${target}`);
    const device = devices.get(id);
    const moving = { ...device, valve: { ...device.valve, target } };
    device.valve = { target, lastKnown: target };
    say({ valve: target, id });
    return moving;
});

await startCloud({
    set: (id, members) => void Object.assign(devices.get(id), JSON.parse(members)),
    expire: () => authorizations.clear(),
    password(word) {
        settings.password = word;
        authorizations.clear();
        refreshTokens.clear();
    },
});
