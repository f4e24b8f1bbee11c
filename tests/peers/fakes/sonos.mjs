// One Sonos player: sonos ID
//
//     topology GROUPS     what it tells of the household: [[MEMBER, ...], ...], coordinators first. A member is
//                         {id, host, room}, and may have the attributes Invisible and IsZoneBridge
//     set STATE           any of {transport: "PLAYING", volume: 20, mute: 0, source: "radio", large: false, upnp: true}.
//                         A radio can't pause. A soundbar whose source is "tv" always plays. A player of a large
//                         household sends the topology only as an event. Without UPnP it refuses everything
//
// It prints {command: "SetVolume 30"} for what changes it, {asked: ACTION} for the rest, {subscribed: SID},
// {undelivered: WHY} for its event, {unsubscribed: SID}, and {wrong: WHY} for a request that no player would take.

import { createServer } from "node:http";
import { text } from "node:stream/consumers";

import { say, serve, start } from "./device.mjs";

const [id] = process.argv.slice(2);
const state = { transport: "STOPPED", volume: 20, mute: 0, source: "music", large: false, upnp: true };
const sources = { music: "x-sonos-http:song.mp4?sid=204", radio: "x-rincon-mp3radio://radio/live", tv: `x-sonos-htastream:${id}:spdif` };
let groups = [];
let subscriptions = 0;

const escaped = value => `${value}`.replace(/[&<>"]/g, sign => `&${{ "&": "amp", "<": "lt", ">": "gt", '"': "quot" }[sign]};`);
const elements = values => Object.entries(values).map(([name, value]) => `<${name}>${escaped(value)}</${name}>`).join("");
const attributes = values => Object.entries(values).map(([name, value]) => ` ${name}="${escaped(value)}"`).join("");

const envelope = content => '<?xml version="1.0" encoding="utf-8"?><s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/" ' +
    `s:encodingStyle="http://schemas.xmlsoap.org/soap/encoding/"><s:Body>${content}</s:Body></s:Envelope>`;

class Fault extends Error {}  // its message is the UPnP error code

function description() {
    const own = elements({
        modelName: "Sonos One", displayName: "One", softwareVersion: "16.04.1-200", UDN: `uuid:${id}`,
        roomName: groups.flat().find(member => member.id === id)?.room ?? "",
    });
    const inner = elements({ modelName: "Sonos One Media Renderer", UDN: `uuid:${id}_MR` });
    return `<?xml version="1.0" encoding="utf-8" ?>\n<root xmlns="urn:schemas-upnp-org:device-1-0">
        <device>${own}<deviceList><device>${inner}</device></deviceList></device></root>`;
}

function topology() {
    const member = ({ id, host, room, ...more }) =>
        `<ZoneGroupMember${attributes({ UUID: id, Location: `http://${host}:1400/xml/device_description.xml`, ZoneName: room, ...more })}/>`;
    const group = members => `<ZoneGroup Coordinator="${members[0].id}">${members.map(member).join("")}</ZoneGroup>`;
    return `<ZoneGroupState><ZoneGroups>${groups.map(group).join("")}</ZoneGroups><VanishedDevices/></ZoneGroupState>`;
}

function transport(next) {
    if (groups.some(members => members.slice(1).some(member => member.id === id))) throw new Fault("800");
    if (state.source === "tv" || (next === "PAUSED_PLAYBACK" && state.source === "radio")) throw new Fault("701");
    state.transport = next;
}

// By path: the service, and for each action the pattern of its arguments and what it does with them.
const instance = "<InstanceID>0</InstanceID>";
const master = `${instance}<Channel>Master</Channel>`;
const services = {
    "/MediaRenderer/AVTransport/Control": ["AVTransport", {
        GetTransportInfo: [instance, () => ({ CurrentTransportState: state.source === "tv" ? "PLAYING" : state.transport, CurrentTransportStatus: "OK", CurrentSpeed: 1 })],
        GetPositionInfo: [instance, () => ({ Track: 1, TrackDuration: "0:03:21", TrackURI: sources[state.source] })],
        Play: [`${instance}<Speed>1</Speed>`, () => transport("PLAYING")],
        Pause: [instance, () => transport("PAUSED_PLAYBACK")],
        Stop: [instance, () => transport("STOPPED")],
    }],
    "/MediaRenderer/RenderingControl/Control": ["RenderingControl", {
        GetVolume: [master, () => ({ CurrentVolume: state.volume })],
        GetMute: [master, () => ({ CurrentMute: state.mute })],
        SetVolume: [`${master}<DesiredVolume>(\\d+)</DesiredVolume>`, volume => void (state.volume = volume)],
        SetMute: [`${master}<DesiredMute>([01])</DesiredMute>`, mute => void (state.mute = mute)],
    }],
    "/ZoneGroupTopology/Control": ["ZoneGroupTopology", {
        GetZoneGroupState: ["", () => {
            if (state.large) throw new Fault("501");
            return { ZoneGroupState: topology() };
        }],
    }],
};

function act({ method, url, headers }, body) {
    const [service, actions] = services[url] ?? [];
    const type = `urn:schemas-upnp-org:service:${service}:1`;
    const action = headers.soapaction?.match(`^"?${type}#(\\w+)"?$`)?.[1];
    const [pattern, perform] = actions?.[action] ?? [];
    const values = body.match(`<u:${action} xmlns:u="${type}">${pattern}</u:${action}>`)?.slice(1);
    if (!values || method !== "POST" || headers["content-type"] !== 'text/xml; charset="utf-8"') {
        say({ wrong: `${method} ${url} ${JSON.stringify(headers)} ${body}` });
        throw new Fault("401");
    }
    say(action.startsWith("Get") ? { asked: action } : { command: [action, ...values].join(" ") });
    return `<u:${action}Response xmlns:u="${type}">${elements(perform(...values) ?? {})}</u:${action}Response>`;
}

// Handlers by method. A new subscriber gets the first event at once.
const subscribing = {
    SUBSCRIBE({ headers }, response) {
        const SID = `uuid:${id}_sub${++subscriptions}`;
        response.writeHead(200, { SID, TIMEOUT: headers.timeout ?? "Second-1800" }).end();
        say({ subscribed: SID });
        const body = '<e:propertyset xmlns:e="urn:schemas-upnp-org:event-1-0"><e:property>' +
            `${elements({ ZoneGroupState: topology() })}</e:property></e:propertyset>`;
        const head = { NT: "upnp:event", NTS: "upnp:propchange", SID, SEQ: "0", "Content-Type": "text/xml" };
        fetch(headers.callback.slice(1, -1), { method: "NOTIFY", headers: head, body }).catch(error => say({ undelivered: `${error.cause}` }));
    },
    UNSUBSCRIBE({ headers }, response) {
        response.end();
        say({ unsubscribed: headers.sid });
    },
};

serve(1400, createServer(async (request, response) => {
    const body = await text(request).catch(() => "");
    if (!state.upnp) return response.writeHead(403).end();
    if (request.url === "/ZoneGroupTopology/Event") return subscribing[request.method](request, response);
    response.setHeader("Content-Type", 'text/xml; charset="utf-8"');
    if (request.url === "/xml/device_description.xml") return response.end(description());
    try {
        response.end(envelope(act(request, body)));
    } catch (fault) {
        if (!(fault instanceof Fault)) throw fault;
        const detail = `<UPnPError xmlns="urn:schemas-upnp-org:control-1-0">${elements({ errorCode: fault.message })}</UPnPError>`;
        response.statusCode = 500;
        response.end(envelope(`<s:Fault>${elements({ faultcode: "s:Client", faultstring: "UPnPError" })}<detail>${detail}</detail></s:Fault>`));
    }
}));

await start({
    topology: json => void (groups = JSON.parse(json)),
    set: json => void Object.assign(state, JSON.parse(json)),
});
