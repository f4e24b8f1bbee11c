// The socket to the base stations and lighting bridges of a Ring location: see ring.mjs.

import { setTimeout as sleep } from "node:timers/promises";

import { expect, refuse, routeSocket } from "./cloud.mjs";
import { say } from "./device.mjs";
import { authorized, location, solutions, state, userAgent } from "./ring-cloud.mjs";

const host = "hubs.prd.rings.solutions";
const tickets = new Map();  // to the id of the location; each holds once
const sockets = new Map();  // likewise
let issued = 0;

const general = ["zid", "name", "deviceType", "status", "batteryLevel", "batteryStatus", "tamperStatus", "parentZid"];

function documentOf(fields) {
    const part = wanted => Object.fromEntries(Object.entries(fields).filter(([name]) => general.includes(name) === wanted));
    return { general: { v2: part(true) }, device: { v1: part(false) } };
}

const allDevices = () => Object.entries(state.locations).flatMap(([place, { hubs = [] }]) =>
    hubs.flatMap(hub => hub.devices.map(device => ({ place, hub, device }))));

function report(zid, fields) {
    const { place, hub, device } = allDevices().find(({ device }) => device.zid === zid);
    Object.assign(device, fields);
    const msg = { msg: "DataUpdate", datatype: "DeviceInfoDocType", src: hub.uuid, body: [documentOf({ zid, ...fields })] };
    for (const [socket, at] of sockets) if (at === place) socket.send(JSON.stringify({ channel: "DataUpdate", msg }));
}

const effects = {
    "security-panel.switch-mode": ({ mode }) => ({ mode }),
    "lock.lock": () => ({ locked: "locked" }),
    "lock.unlock": () => ({ locked: "unlocked" }),
    "valve.open": () => ({ valveState: "open" }),
    "valve.close": () => ({ valveState: "closed" }),
    "light-mode.set": ({ lightMode }) => ({ on: lightMode === "on" }),
};

const handlers = {
    DeviceInfoDocGetList: hub => ({ datatype: "DeviceInfoDocType", body: hub.devices.map(documentOf) }),
    DeviceInfoSet(hub, [{ zid, command, device }]) {
        const known = expect(hub.devices.some(one => one.zid === zid), `${hub.uuid} has no device ${zid}`);
        if (known && state.obeys) report(zid, device?.v1 ?? effects[command.v1[0].commandType](command.v1[0].data));
        return { status: 0 };
    },
};

authorized(`GET ${solutions}/api/v1/clap/tickets`, ({ query }) => {
    expect(query.enableExtendedEmergencyCellUsage === "true" && query.requestedTransport === "ws", "a ticket of another kind");
    const assets = (location(query.locationID).hubs ?? []).map(({ uuid, kind }) => ({ uuid, kind, status: "online" }));
    const ticket = `secret-ticket-${++issued}+/=`;
    tickets.set(ticket, query.locationID);
    return { assets: [{ uuid: "a-camera", kind: "floodlight_v2" }, ...assets], host, ticket };
});

function admit({ query, headers }) {
    expect(query.ack === "false" && headers["user-agent"] === userAgent, "a hub socket of another app");
    if (!expect(tickets.has(query.authcode), `no ticket ${query.authcode}`)) refuse(401);
}

routeSocket(`${host}/ws`, (socket, { query }) => {
    const place = tickets.get(query.authcode);
    tickets.delete(query.authcode);
    sockets.set(socket, place);
    socket.on("close", () => {
        sockets.delete(socket);
        say({ hungUp: place });
    });
    socket.on("message", text => {
        const message = JSON.parse(text);
        say({ hub: message });
        const { msg, dst, body, seq } = message.msg;
        const hub = location(place).hubs.find(({ uuid }) => uuid === dst);
        if (!expect(hub && handlers[msg], `no hub takes ${text}`)) return;
        socket.send(JSON.stringify({ channel: "message", msg: { msg, src: dst, seq, ...handlers[msg](hub, body) } }));
    });
}, admit);

export const hubControls = {
    report(changes) {
        for (const [zid, fields] of Object.entries(JSON.parse(changes))) report(zid, fields);
    },
    async chatter(rate, seconds) {
        const [all, begun] = [allDevices(), performance.now()];
        for (let count = 0; count < rate * seconds; count++) {
            const { device } = all[count % all.length];
            report(device.zid, { ...device, lastUpdate: Date.now() });
            await sleep(Math.max(0, begun + ((count + 1) * 1000) / rate - performance.now()));
        }
    },
    frame(text) {
        for (const socket of sockets.keys()) socket.send(text);
    },
};
