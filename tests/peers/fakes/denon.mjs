// A Denon receiver: denon MAC [MODEL]. Those since 2016, as it is without a MODEL, forbid everything at port 80 and have
// their web server at port 8080. One whose name begins with an asterisk, as in "*AVR-X1100W", is older, and so is the
// network CD receiver M-CR610.
//
// It prints {command, port}, {octets} as they come on the control port, and {document: PATH}.
//
//     report LINE        somebody has used its own remote control: "MV505"

import { createServer as createWebServer } from "node:http";
import { createServer } from "node:net";
import { text } from "node:stream/consumers";

import { say, serve, start } from "./device.mjs";

const [mac, model = "AVR-X1700H"] = process.argv.slice(2);
const isOld = model.startsWith("*") || model === "M-CR610";

const { zones = 2, loudest = 98, digits = 2, game = "GAME" } = {
    "M-CR610": { zones: 1, loudest: 60 },  // with one zone it doesn't know ZM
    "HOME AMP": { zones: 1, loudest: 100, digits: 3 },
    "AVR-X1800H": { game: "GAME1" },
}[model] ?? {};
const inputs = ["SAT/CBL", "DVD", "BD", game, "MPLAY", "TV", "AUX1", "CD", "TUNER", "NET", "BT"];

// PW is the whole receiver, ZM its main zone and Z2 the second. The rest is the main zone's.
const state = { PW: "STANDBY", ...(zones > 1 && { ZM: "OFF", Z2: "OFF" }), SI: "DVD", MV: "30".padStart(digits, "0"), MU: "OFF" };
const controls = new Set();
let deafUntil = 0;

function report(line) {
    state[line.slice(0, 2)] = line.slice(2);
    for (const control of controls) control.write(line.startsWith("MV") ? `${line}\rMVMAX ${loudest}\r` : `${line}\r`);
}

// It sleeps while all zones are off, and obeys nothing in the second after it has woken up.
function turn(command) {
    const power = state.PW;
    if (zones > 1) {
        ({ PWON: ["ZMON"], PWSTANDBY: ["ZMOFF", "Z2OFF"] }[command] ?? [command]).forEach(report);
        report([state.ZM, state.Z2].includes("ON") ? "PWON" : "PWSTANDBY");
    } else report(command);
    if (power !== "ON" && state.PW === "ON") deafUntil = performance.now() + 1000;
}

const isPower = line => /^(PW|ZM|Z2)(ON|OFF|STANDBY)$/.test(line) && line.slice(0, 2) in state;
const change = line => (isPower(line) ? turn(line) : report(line));

function obey(command, port) {
    if (performance.now() < deafUntil) return;
    say({ command, port });
    const subject = command.slice(0, 2);
    const step = { MVUP: 1, MVDOWN: -1 }[command];
    if (subject in state && command === `${subject}?`) report(subject + state[subject]);
    else if (isPower(command)) turn(command);
    else if (state.PW !== "ON") return;
    else if (step) report(`MV${`${parseInt(state.MV) + step}`.padStart(digits, "0")}`);
    else if (subject === "SI" ? inputs.includes(command.slice(2)) : /^(MV|MU)/.test(command)) report(command);
}

serve(23, createServer(control => {
    let rest = "";
    controls.add(control);
    control.on("close", () => controls.delete(control));
    control.on("data", octets => {
        say({ octets: `${octets}` });
        const commands = (rest + octets).split("\r");
        rest = commands.pop();
        for (const command of commands) obey(command, 23);
    });
}));

const xml = (root, ...members) => `<?xml version="1.0" encoding="utf-8"?>\n<${root}>${members.join("\n")}</${root}>`;
const value = (name, text) => `<${name}><value>${text}</value></${name}>`;
const level = () => Number(state.MV.slice(0, digits));
const decibels = () => (level() - 80).toFixed(1);

const answers = {
    GetAllZonePowerStatus: () => `<zone1>${state.ZM ?? state.PW}</zone1><zone2>${state.Z2 ?? "OFF"}</zone2>`,
    GetAllZoneSource: () => `<zone1><source>${state.SI}</source></zone1><zone2><source>DVD</source></zone2>`,
    GetAllZoneVolume: () => `<zone1><volume>${decibels()}</volume><state>variable</state><limit>OFF</limit>` +
        `<disptype>ABSOLUTE</disptype><dispvalue>${level().toFixed(1)}</dispvalue></zone1><zone2><volume>-40</volume></zone2>`,
    GetAllZoneMuteStatus: () => `<zone1>${state.MU.toLowerCase()}</zone1><zone2>off</zone2>`,
};

// By path. They are given what was posted.
const documents = {
    "/goform/Deviceinfo.xml": () => xml("Device_Info",
        "<BrandCode>0</BrandCode>", `<ModelName>${model}</ModelName>`, `<MacAddress>${mac.replaceAll(":", "").toUpperCase()}</MacAddress>`,
        `<DeviceZones>${zones}</DeviceZones>`, `<Volume><MaxValue>${loudest}</MaxValue></Volume>`),
    "/goform/AppCommand.xml": posted => {
        const asked = [...posted.matchAll(/<cmd id="1">(\w+)<\/cmd>/g)];
        return xml("rx", ...asked.map(([, name]) => (name in answers ? `<cmd>${answers[name]()}</cmd>` : "<error>2</error>")));
    },
    ...(isOld && {
        "/goform/formMainZone_MainZoneXmlStatus.xml": () => xml("item",
            value("Power", state.PW), ...(zones > 1 ? [value("ZonePower", state.ZM)] : []), value("InputFuncSelect", state.SI),
            value("Mute", state.MU.toLowerCase()), value("MasterVolume", decibels())),
    }),
};

const webPort = isOld ? 80 : 8080;
serve(webPort, createWebServer(async (request, response) => {
    const { url } = request;
    const posted = await text(request).catch(() => "");
    const [, command] = url.match(/^\/goform\/formiPhoneAppDirect\.xml\?(.*)$/) ?? [];
    if (command) obey(command.replaceAll("%20", " "), webPort);
    else if (url in documents) say({ document: url });
    else response.statusCode = 403;
    response.end(documents[url]?.(posted));
}));
if (!isOld) serve(80, createWebServer((_, response) => void response.writeHead(403).end("Error 403: Forbidden")));

await start({ report: change });
