// Ring's cloud as in ring.mjs, with cameras: pictures, subscriptions and live views. Its `state` also has the files
// `picture`, `video` and `opus`; `absent`, for how many calls the camera doesn't join; `pcmu`; and `delay`, in
// milliseconds, of all that the cameras send in calls. More commands:
//
//     signal METHOD [JSON]     sends this in every call
//     ticket                   says {ticket} for a call
//
// It prints {pushToken}, {subscribed: ID, to}; and of calls {signal: METHOD, body}, {answered}, {joined},
// {keyFrameRequest}, {talk: HEX} and {signallingClosed: STATUS}. A picture ends with words that tell which it is.

import { readFileSync } from "node:fs";
import { isDeepStrictEqual } from "node:util";

import { expect, refuse, startCloud } from "./cloud.mjs";
import { say } from "./device.mjs";
import { api, authorized, controls, device, state } from "./ring-cloud.mjs";
import { hubControls } from "./ring-hub.mjs";
import { liveControls } from "./ring-live.mjs";

authorized(`PATCH ${api}/clients_api/device`, ({ json }) => {
    const { push_notification_token: pushToken, ...rest } = json.device;
    const metadata = { api_version: 11, device_model: "Tarnwel Helper", pn_dict_version: "2.0.0", pn_service: "fcm" };
    expect(isDeepStrictEqual(rest, { metadata, os: "android" }), `the device ${JSON.stringify(rest)}`);
    say({ pushToken });
    refuse(204);
});

for (const [word, to] of Object.entries({ subscribe: "subscribed", motions_subscribe: "subscribed_motions" })) {
    authorized(`POST ${api}/clients_api/doorbots/:id/${word}`, ({ params }) => {
        device(params.id)[to] = true;
        say({ subscribed: Number(params.id), to: word });
    });
}

function sendPicture({ headers }, response, which) {
    expect(headers.accept === "image/jpeg", `a picture as ${headers.accept}`);
    const taken = Date.now();
    response.writeHead(200, { "Content-Type": "image/jpeg", "x-time-millis": taken });
    response.end(Buffer.concat([readFileSync(state.picture), Buffer.from(`${which} at ${taken}`)]));
}

authorized("GET app-snaps.ring.com/snapshots/next/:id", (request, response) => {
    const { query, params } = request;
    expect(/^(after-ms=\d+&)?extras=force&max-wait-ms=10000$/.test(new URLSearchParams(query)), `a picture with ${JSON.stringify(query)}`);
    sendPicture(request, response, `next of ${device(params.id).id} after ${query["after-ms"] ?? "nothing"}`);
});

authorized(`GET ${api}/clients_api/snapshots/uuid`, (request, response) => {
    if (request.query.uuid === "gone") refuse(404, { error: "no such picture" });
    sendPicture(request, response, `event ${request.query.uuid}`);
});

await startCloud({ ...controls, ...hubControls, ...liveControls });
