// A UniFi OS console with Protect, on port 443: unifiprotect SETTINGS, a JSON object with
//
//     name, username, password
//     cameras    a list of what differs from a plain camera; "id" at least
//     size       about how many octets the bootstrap document has, if it is to be as long as real ones are
//     cookie     the name of the session's cookie, TOKEN or UOS_TOKEN
//
// Besides those of device.mjs it takes these commands:
//
//     set ID JSON         changes a camera, or adds it
//     remove ID
//     expire              ends all sessions
//     password WORD
//     limit COUNT         refuses the next COUNT sign-ins with 429
//     certificate         takes a new one and ends its connections, but still resumes their TLS sessions
//     hangup              ends its connections
//     tls VERSION         the highest one, such as TLSv1.2
//
// It prints {fingerprint}, {handshake: "full" or "resumed"}, {request: PATH, status}, and {wrong: WHY}.

import { randomUUID } from "node:crypto";
import { createServer } from "node:https";
import { text } from "node:stream/consumers";

import { makeCertificate } from "./certificate.mjs";
import { say, serve, start } from "./device.mjs";

const settings = { cookie: "TOKEN", ...JSON.parse(process.argv[2]) };
const sessions = new Map();  // the CSRF token by the cookie's value
let tooMany = 0;

// Members that nobody needs, some of them named like those that count.
const ballast = octets => Array.from({ length: Math.floor(octets / 143) }, (_, n) => ({
    id: `ballast-${n}`, name: `Zone "${n}" \u00e9`, isConnected: false, lastRing: 1_700_000_000_000 + n,
    points: [[0, 0.25], [1, 0.75]], stats: { rate: n * 1.5, wifi: null },
}));

const cameraOf = own => ({
    name: "", mac: "", type: "UVC G4 Bullet", marketName: "G4 Bullet", firmwareVersion: "4.69.55",
    isAdopted: true, isAdoptedByOther: false, isConnected: true, isMotionDetected: false, lastMotion: 1_700_000_000_000, lastRing: null,
    featureFlags: { isDoorbell: false, hasChime: false },
    motionZones: ballast((settings.size ?? 1000) / settings.cameras.length), ...own,
});
const cameras = new Map(settings.cameras.map(own => [own.id, cameraOf(own)]));

const asciiJSON = value => JSON.stringify(value).replace(/[^ -~]/g, unit => `\\u${unit.charCodeAt().toString(16).padStart(4, "0")}`);

function signIn({ headers }, body) {
    const { username, password, rememberMe } = JSON.parse(body);
    if (headers["content-type"] !== "application/json" || rememberMe !== true || headers.cookie || headers["x-csrf-token"]) {
        say({ wrong: `a sign-in with ${JSON.stringify(headers)}` });
    }
    if (tooMany > 0) {
        tooMany--;
        return [429, {}, '{"code":"AUTHENTICATION_FAILED_LIMIT_REACHED"}'];
    }
    if (username !== settings.username || password !== settings.password) return [403];
    const token = randomUUID();
    sessions.set(token, randomUUID());
    const { cookie } = settings;
    const cookies = [`${cookie}=; path=/; expires=Thu, 01 Jan 1970 00:00:00 GMT`, `${cookie}=${token}; path=/; secure; httponly`, "OTHER=1"];
    return [200, { "Set-Cookie": cookies, "X-CSRF-Token": sessions.get(token) }, "{}"];
}

function bootstrap({ headers }) {
    const token = headers.cookie?.split("; ").find(one => one.startsWith(`${settings.cookie}=`))?.split("=")[1];
    if (!sessions.has(token)) return [401];
    if (headers["x-csrf-token"] !== sessions.get(token)) say({ staleCSRF: true });  // rightly so after a lost answer
    sessions.set(token, randomUUID());
    const document = { users: ballast(200), cameras: [...cameras.values()], nvr: { id: "nvr", name: settings.name }, lastUpdateId: randomUUID() };
    return [200, { "X-Updated-CSRF-Token": sessions.get(token) }, asciiJSON(document)];
}

const handlers = { "POST /api/auth/login": signIn, "GET /proxy/protect/api/bootstrap": bootstrap };

const server = createServer({ keepAliveTimeout: 0 }, async (request, response) => {
    const handle = handlers[`${request.method} ${request.url}`];
    if (!handle) say({ wrong: `${request.method} ${request.url}` });
    const body = await text(request).catch(() => {});
    if (body === undefined) return;
    const [status, headers, answer] = handle?.(request, body) ?? [404];
    say({ request: request.url, status });
    response.writeHead(status, headers).end(answer);
});
const sockets = new Set();
server.on("secureConnection", socket => {
    sockets.add(socket.on("close", () => sockets.delete(socket)));
    say({ handshake: socket.isSessionReused() ? "resumed" : "full" });
});

const context = { ...makeCertificate(), ticketKeys: server.getTicketKeys() };
function hangup(change) {
    server.setSecureContext(Object.assign(context, change));
    sockets.forEach(socket => socket.destroy());
}
hangup();

serve(443, server);
await start({
    set: (id, changes) => void cameras.set(id, { ...(cameras.get(id) ?? cameraOf({ id })), ...JSON.parse(changes) }),
    remove: id => void cameras.delete(id),
    expire: () => sessions.clear(),
    password: word => void (settings.password = word),
    limit: count => void (tooMany = Number(count)),
    certificate: () => hangup(makeCertificate()),
    tls: maxVersion => hangup({ maxVersion }),
    hangup,
});
