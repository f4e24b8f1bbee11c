// What the fakes of makers' clouds have in common: HTTPS and WebSockets on port 443, under the real names.
// A trial starts one with `home.host("acme").cloud("acme", ["auth.acme.com", "api.acme.com"], ...words)`.
//
//     route("GET api.acme.com/v1/lamps/:id", ({ params, query, headers, octets, text, json, form }) => ({ on: true }));
//     route("POST auth.acme.com/token", () => refuse(403, { error: "invalid_grant" }));
//     route("GET api.acme.com/stream", (request, response) => void film.pipe(response.writeHead(200)));
//     routeSocket("events.acme.com/", (socket, request) => { ... });      // a WebSocket of the package ws
//     await startCloud({ ring() { ... } });                               // the fake's own commands
//
// A handler returns the answer (octets, a text, or else JSON), or nothing if it has begun to answer itself.
// Besides the commands of device.mjs, which make the whole port fail, it takes these; PART is a part of
// "HOST/PATH":
//
//     answer PART STATUS TIMES [BODY]    answers so in the handler's place; TIMES is a number or "always"
//     hold PART                          such requests wait before their handler sees them
//     delay PART SECONDS                 their handler sees them, but its answer waits
//     resume                             takes back all three; what is held goes on
//
// It prints {request: {route, method, host, path, query, headers, text}} when one arrives ("route" is the
// pattern, "WS HOST/PATH" for a socket), and {wrong: WHY} for a request that differs from the maker's app.

import { readFileSync } from "node:fs";
import { createServer } from "node:https";
import { buffer } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";

import { WebSocketServer } from "ws";

import { say, serve, start } from "./device.mjs";

const [cert, key, ...rest] = process.argv.slice(2);
export const words = rest;  // the fake's own arguments

const routes = [];
let rules = [];
let resumed = Promise.withResolvers();

class Refusal {
    constructor(status, body = "", headers = {}) {
        Object.assign(this, { status, body, headers });
    }
}

// Ends a handler with another status than 200.
export function refuse(status, body, headers) {
    throw new Refusal(status, body, headers);
}

// Says {wrong} unless it is true, and returns which.
export function expect(truth, wrong) {
    if (!truth) say({ wrong });
    return Boolean(truth);
}

export function route(pattern, handle) {
    const escaped = pattern.replace(/[.*+?()[\]$]/g, "\\$&");
    routes.push({ pattern, handle, matcher: new RegExp(`^${escaped.replace(/\/:(\w+)/g, "/(?<$1>[^/]+)")}$`) });
}

// `admit` sees the request before the upgrade, and may `refuse`.
export function routeSocket(place, connected, admit = () => {}) {
    route(`WS ${place}`, request => {
        admit(request);
        return socket => connected(socket.on("error", () => {}), request);
    });
}

// What the rules or the handler answer.
async function dispatch(method, { url, headers }, octets, response) {
    const body = `${octets}`;
    const { hostname: host, pathname: path, searchParams } = new URL(`https://${headers.host}${url}`);
    const line = `${method} ${host}${path}`;
    const found = routes.find(({ matcher }) => matcher.test(line));
    const request = { route: found?.pattern, method, host, path, query: Object.fromEntries(searchParams), headers, text: body };
    say({ request });

    const ruleOf = kind => rules.find(rule => rule.kind === kind && rule.times > 0 && `${host}${path}`.includes(rule.part));
    if (ruleOf("hold")) await resumed.promise;
    const canned = ruleOf("answer");
    if (canned) {
        canned.times--;
        refuse(canned.status, canned.body);
    }
    if (!expect(found, `no such request: ${line}`)) refuse(404);
    const answer = await found.handle({
        ...request,
        octets,
        params: { ...line.match(found.matcher).groups },
        get json() { return JSON.parse(body); },
        get form() { return Object.fromEntries(new URLSearchParams(body)); },
    }, response);
    if (ruleOf("delay")) await sleep(ruleOf("delay").seconds * 1000);
    return answer;
}

function refusalOf(error) {
    if (error instanceof Refusal) return error;
    say({ wrong: error.stack });
    return new Refusal(500);
}

function send(response, { status, body, headers }) {
    const isJSON = typeof body !== "string" && !Buffer.isBuffer(body);
    response.writeHead(status, { ...(isJSON && { "Content-Type": "application/json" }), ...headers });
    response.end(isJSON ? JSON.stringify(body) : body);
}

const server = createServer({ cert: readFileSync(cert), key: readFileSync(key) }, async (request, response) => {
    const received = await buffer(request).catch(() => {});
    if (received === undefined) return;
    try {
        const body = await dispatch(request.method, request, received, response);
        if (!response.headersSent) send(response, { status: 200, body: body ?? "" });
    } catch (error) {
        send(response, refusalOf(error));
    }
});
server.keepAliveTimeout = 0;  // else a request may cross the server's close

const sockets = new WebSocketServer({ noServer: true });
server.on("upgrade", (request, stream, head) => {
    stream.on("error", () => {});
    dispatch("WS", request, "").then(
        connected => sockets.handleUpgrade(request, stream, head, connected),
        error => stream.end(`HTTP/1.1 ${refusalOf(error).status} No\r\nContent-Length: 0\r\nConnection: close\r\n\r\n`));
});

export function startCloud(commands = {}) {
    const add = rule => void rules.unshift({ times: Infinity, ...rule });
    serve(443, server);
    return start({
        answer: (part, status, times, body) => add({ kind: "answer", part, status: Number(status), body, ...(times !== "always" && { times: Number(times) }) }),
        hold: part => add({ kind: "hold", part }),
        delay: (part, seconds) => add({ kind: "delay", part, seconds }),
        resume() {
            rules = [];
            resumed.resolve();
            resumed = Promise.withResolvers();
        },
        ...commands,
    });
}
