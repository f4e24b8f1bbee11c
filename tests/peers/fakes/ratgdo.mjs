// A ratgdo board with the ESPHome firmware: ratgdo SETTINGS, a JSON object with any of
//
//     mac                          what its sensor tells; stock firmware has no such sensor
//     title                        the owner's; without it, the stock one with the end of the hardware address
//     hurry                        it pings five times as often, for a box in a hurry
//     user, password, digest       what its web server asks for, by Digest or by Basic
//     identities       "old" (cover-garage_door), "both" (with a name_id, and only that takes commands) or "new"
//     without          a list of the entities that it lacks
//
// Besides those of device.mjs it takes these commands:
//
//     set ENTITY JSON    changes what it tells of the entity, and tells it
//     send TEXT          writes the JSON string into all streams as it is
//     status CODE        answers commands so
//
// It prints {command: PATH}, {stream: "opened"}, and {wrong: WHY} for what a real board would not take.

import { createHash, randomUUID } from "node:crypto";
import { createServer } from "node:http";
import { networkInterfaces } from "node:os";

import { say, serve, start } from "./device.mjs";

const { mac, title, hurry, user = "", password, digest, identities = "old", without = [] } = JSON.parse(process.argv[2] ?? "{}");
const greeting = () => {
    const own = mac ?? networkInterfaces().eth0[0].mac;
    const digits = own.replaceAll(":", "").slice(6).toLowerCase();
    return JSON.stringify({ title: title ?? `ratgdo32 ${digits}`, comment: "", ota: true, log: true, lang: "en" });
};

const off = { state: "OFF", value: false };
const entities = {
    door: { domain: "cover", name: "Garage Door", tells: { state: "CLOSED", current_operation: "IDLE", value: 0, position: 0 } },
    motion: { domain: "binary_sensor", name: "Motion", tells: off },
    light: { domain: "light", name: "Light", tells: { state: "OFF" } },
    lock: { domain: "lock", name: "Lock remotes", tells: { state: "UNLOCKED", value: 2 } },
    obstruction: { domain: "binary_sensor", name: "Obstruction", tells: off },
    learn: { domain: "switch", name: "Learn", tells: off },
    firmware: { domain: "text_sensor", name: "Firmware Version", tells: { state: "2.5.1", value: "2.5.1" } },
    ...(mac && { mac: { domain: "text_sensor", name: "MAC Address", tells: { state: mac, value: mac } } }),
};
for (const name of without) delete entities[name];

const effects = {
    open: { state: "OPEN", current_operation: "OPENING", position: 0 },
    close: { state: "OPEN", current_operation: "CLOSING", position: 1 },
    stop: { state: "OPEN", current_operation: "IDLE", position: 0.5 },
    turn_on: { state: "ON" },
    turn_off: { state: "OFF" },
    lock: { state: "LOCKED", value: 1 },
    unlock: { state: "UNLOCKED", value: 2 },
};

const streams = new Set();
let status = 200;

const objectID = name => name.toLowerCase().replaceAll(" ", "_");
const pathOf = ({ domain, name }) => `/${domain}/${identities === "old" ? objectID(name) : encodeURIComponent(name)}`;
const event = (name, data) => `event: ${name}\r\ndata: ${data}\r\n\r\n`;
const broadcast = text => streams.forEach(stream => stream.write(text));

function stateOf({ domain, name, tells }) {
    const [old, named] = [`${domain}-${objectID(name)}`, `${domain}/${name}`];
    const identity = { old: { id: old }, both: { id: old, name_id: named }, new: { id: named } }[identities];
    return event("state", JSON.stringify({ ...identity, ...tells }));
}

function change(entity, tells) {
    entity.tells = tells;
    broadcast(stateOf(entity));
}

function openStream({ headers }, response) {
    if (headers.accept !== "text/event-stream") say({ wrong: `Accept: ${headers.accept}` });
    response.writeHead(200, { "Content-Type": "text/event-stream" });
    response.write(`retry: 30000\r\nid: 1\r\n${event("ping", greeting())}`);
    response.write(event("log", "[D][ratgdo:101]: not JSON"));
    for (const entity of Object.values(entities)) response.write(stateOf(entity));
    streams.add(response.on("close", () => streams.delete(response)));
    say({ stream: "opened" });
}

function obey({ method, url, headers }, response) {
    const [, path, action] = url.match(/^(.*)\/(.*)$/);
    const entity = Object.values(entities).find(one => pathOf(one) === path);
    if (method !== "POST" || headers["content-length"] !== "0" || !entity || !effects[action]) {
        say({ wrong: `${method} ${url} of length ${headers["content-length"]}` });
        return response.writeHead(404).end();
    }
    say({ command: url });
    response.writeHead(status).end();
    if (status === 200) change(entity, effects[action]);
}

const nonces = new Set();
const md5 = (...parts) => createHash("md5").update(parts.join(":")).digest("hex");

function isAllowed({ method, url, headers: { authorization = "" } }) {
    if (!password) return true;
    if (!digest) return authorization === `Basic ${btoa(`${user}:${password}`)}`;
    const said = Object.fromEntries([...authorization.matchAll(/(\w+)="?([^",]*)/g)].map(([, name, value]) => [name, value]));
    const wanted = md5(md5(user, "ratgdo", password), said.nonce, said.nc, said.cnonce, "auth", md5(method, url));
    return nonces.delete(said.nonce) && said.uri === url && said.response === wanted;
}

function challenge() {
    if (!digest) return 'Basic realm="Login Required"';
    const nonce = randomUUID();
    nonces.add(nonce);
    return `Digest realm="ratgdo", qop="auth", nonce="${nonce}", opaque="0"`;
}

serve(80, createServer((request, response) => {
    if (!isAllowed(request)) return response.writeHead(401, { "WWW-Authenticate": challenge() }).end();
    (request.url === "/events" ? openStream : obey)(request, response);
}));
setInterval(() => broadcast(event("ping", "")), hurry ? 2000 : 10_000);

await start({
    set: (name, tells) => change(entities[name], JSON.parse(tells)),
    send: text => broadcast(JSON.parse(text)),
    status: code => void (status = Number(code)),
});
