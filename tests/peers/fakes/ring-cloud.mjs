// Ring's sign-in and the requests of its app: see ring.mjs.

import { isDeepStrictEqual } from "node:util";

import { expect, refuse, route, words } from "./cloud.mjs";
import { say } from "./device.mjs";

export const api = "api.ring.com";
export const solutions = "prd-api-us.prd.rings.solutions";  // modes and tickets
export const userAgent = "android:com.ringapp";

export const state = {
    email: "",
    password: "",
    code: undefined,  // of the second factor, if the account has one
    refresh: "",  // a token from an earlier sign-in
    lifetime: 3600,  // of access tokens, in seconds
    forgives: false,  // whether the refresh token that was used last counts again: its answer may be lost
    listing: {},  // {doorbots, stickup_cams, chimes, other, ...}; hubs are added to it
    locations: {},  // by id: {name, mode, hubs: [{uuid, kind, devices: [{zid, deviceType, ...}]}]}
    obeys: true,  // whether devices do what they are told
    ...JSON.parse(words[0]),
};

const refreshTokens = new Set([state.refresh]);  // each holds once
let usedLast;  // of them
const accessTokens = new Map();  // to when they end
const sessions = new Set();  // hardware ids
let grants = 0;

function checkApp({ headers }) {
    expect(headers["user-agent"] === userAgent, `the user agent ${headers["user-agent"]}`);
    expect(headers.hardware_id, "no hardware id");
}

const grantChecks = {
    password({ username, password }, code) {
        if (username.toLowerCase() !== state.email || password !== state.password) {
            refuse(401, { error: "access_denied", error_description: "invalid user credentials" });
        }
        if (state.code && code === "") refuse(412, { next_time_in_secs: 60, tsv_state: "sms", phone: "+1xxxxxxxx42" });
        if (state.code && code !== state.code) refuse(400, { error: "Verification Code is invalid or expired" });
    },
    refresh_token({ refresh_token: token }) {
        if (refreshTokens.delete(token) || (state.forgives && token === usedLast)) {
            usedLast = token;
            return;
        }
        say({ refused: token });
        refuse(401, { error: "invalid_grant", error_description: "token is invalid or does not exist" });
    },
};

route("POST oauth.ring.com/oauth/token", request => {
    const { headers } = request;
    const grant = headers["content-type"] === "application/json" ? request.json : request.form;
    checkApp(request);
    expect(headers["2fa-support"] === "true" && "2fa-code" in headers, "a grant without the second factor's headers");
    expect(grant.client_id === "ring_official_android" && grant.scope === "client", "a grant for another client");
    grantChecks[grant.grant_type](grant, headers["2fa-code"]);

    const [access, refresh] = ["access", "refresh"].map(kind => `secret-${kind}-${grants + 1}`);
    grants++;
    accessTokens.set(access, Date.now() + state.lifetime * 1000);
    refreshTokens.add(refresh);
    say({ granted: refresh, by: grant.grant_type });
    return { access_token: access, refresh_token: refresh, expires_in: state.lifetime, token_type: "Bearer" };
});

// A route for those who are signed in.
export function authorized(pattern, handle) {
    route(pattern, (request, response) => {
        const { method, path, headers, text } = request;
        checkApp(request);
        expect(method === "GET" || "content-length" in headers, `${pattern} without a length`);
        expect(headers["content-type"] === (text ? "application/json" : undefined), `${pattern} as ${headers["content-type"]}`);
        if (!(accessTokens.get(headers.authorization?.replace("Bearer ", "")) > Date.now())) refuse(401, { error: "unauthorized" });
        if (/^\/clients_api\/(?!session)/.test(path) && !sessions.has(headers.hardware_id)) {
            refuse(404, { error: `Session not found for ${headers.hardware_id}` });
        }
        return handle(request, response);
    });
}

// A camera, chime or intercom of the listing.
export function device(id) {
    return Object.values(state.listing).flat().find(one => `${one.id}` === `${id}`) ?? refuse(404, { error: "no such device" });
}

export const location = id => state.locations[decodeURIComponent(id)] ?? refuse(404, { error: "no such location" });

export function obey(record, change) {
    if (state.obeys) Object.assign(record, change);
}

authorized(`POST ${api}/clients_api/session`, ({ headers: { hardware_id }, json }) => {
    const wanted = { device: { hardware_id, metadata: { api_version: 11, device_model: "Tarnwel Helper" }, os: "android" } };
    expect(isDeepStrictEqual(json, wanted), `the session ${JSON.stringify(json)}`);
    sessions.add(hardware_id);
    say({ session: hardware_id });
    return { profile: { email: state.email } };
});

authorized(`GET ${api}/clients_api/profile`, () => ({ profile: { email: state.email } }));

authorized(`GET ${api}/clients_api/ring_devices`, () => {
    const hubs = Object.entries(state.locations).flatMap(([location_id, { hubs = [] }]) => hubs.map(({ kind }) => ({ kind, location_id })));
    const hubsOf = wanted => hubs.map((hub, n) => ({ id: 900 + n, ...hub })).filter(({ kind }) => kind.startsWith(wanted));
    const none = { doorbots: [], authorized_doorbots: [], stickup_cams: [], chimes: [], other: [] };
    return { ...none, ...state.listing, base_stations: hubsOf("base_station"), beams_bridges: hubsOf("beams_bridge") };
});

authorized(`GET ${api}/devices/v1/locations`, () => ({
    user_locations: Object.entries(state.locations).map(([location_id, { name }]) => ({ location_id, name })),
}));

for (const [word, change] of Object.entries({
    floodlight_light_on: { led_status: "on" },
    floodlight_light_off: { led_status: "off" },
    siren_on: { siren_status: { seconds_remaining: 30 } },
    siren_off: { siren_status: { seconds_remaining: 0 } },
})) {
    authorized(`PUT ${api}/clients_api/doorbots/:id/${word}`, ({ params }) => obey(device(params.id), change));
}

authorized(`GET ${api}/devices/v1/devices/:id/settings`, ({ params }) => ({
    motion_settings: { motion_detection_enabled: device(params.id).settings.motion_detection_enabled },
}));

authorized(`PATCH ${api}/devices/v1/devices/:id/settings`, ({ params, json }) => obey(device(params.id).settings, json.motion_settings));

authorized(`POST ${api}/clients_api/chimes/:id/play_sound`, ({ params }) => void device(params.id));

authorized(`POST ${api}/clients_api/chimes/:id/do_not_disturb`, request => {
    obey(device(request.params.id), { do_not_disturb: { seconds_left: request.text ? request.json.time * 60 : 0 } });
});

authorized(`PUT ${api}/commands/v1/devices/:id/device_rpc`, ({ params }) => device(params.id) && { result: { code: state.obeys ? 0 : 1 } });

authorized(`GET ${solutions}/api/v1/mode/location/:id`, ({ params }) => ({ mode: location(params.id).mode ?? "disabled", readOnly: false }));

authorized(`POST ${solutions}/api/v1/mode/location/:id`, ({ params, json }) => obey(location(params.id), { mode: json.mode }));

export const controls = {
    set: changes => void Object.assign(state, JSON.parse(changes)),
    camera: (id, changes) => void Object.assign(device(id), JSON.parse(changes)),
    expire: () => accessTokens.clear(),
    revoke: () => [accessTokens, refreshTokens].forEach(tokens => tokens.clear()),
    forget: () => sessions.clear(),
};
