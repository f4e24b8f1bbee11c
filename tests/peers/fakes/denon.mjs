// A Denon receiver: denon MAC. It prints {command, port}, and {octets} as they come on the control port.
//
//     report LINE        somebody has used its own remote control: "MV505"

import { createServer as createWebServer } from "node:http";
import { createServer } from "node:net";

import { say, serve, start } from "./device.mjs";

const [mac] = process.argv.slice(2);
const state = { PW: "STANDBY", SI: "DVD", MV: "30", MU: "OFF" };
const controls = new Set();

function report(line) {
    state[line.slice(0, 2)] = line.slice(2);
    for (const control of controls) control.write(line.startsWith("MV") ? `${line}\rMVMAX 98\r` : `${line}\r`);
}

function obey(command, port) {
    say({ command, port });
    const [subject, value] = [command.slice(0, 2), command.slice(2)];
    if (!(subject in state)) return;
    const step = { MVUP: 1, MVDOWN: -1 }[command];
    if (step) report(`MV${parseInt(state.MV) + step}`);
    else report(subject + (value === "?" ? state[subject] : value));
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

const xml = (root, members) => `<?xml version="1.0" encoding="utf-8"?>\n<${root}>${members.join("\n")}</${root}>`;
const value = (name, text) => `<${name}><value>${text}</value></${name}>`;

const documents = {
    "/goform/Deviceinfo.xml": () => xml("Device_Info", [
        "<BrandCode>0</BrandCode>", "<ModelName>AVR-X1700H</ModelName>",
        `<MacAddress>${mac.replaceAll(":", "").toUpperCase()}</MacAddress>`,
    ]),
    "/goform/formMainZone_MainZoneXmlStatus.xml": () => xml("item", [
        value("Power", state.PW), value("InputFuncSelect", state.SI), value("Mute", state.MU.toLowerCase()),
        value("MasterVolume", (state.MV.slice(0, 2) - 80).toFixed(1)),
    ]),
};

serve(80, createWebServer(({ url }, response) => {
    const [, command] = url.match(/^\/goform\/formiPhoneAppDirect\.xml\?(.*)$/) ?? [];
    if (command) obey(command.replaceAll("%20", " "), 80);
    else if (url in documents) say({ document: url });
    else response.statusCode = 404;
    response.end(documents[url]?.());
}));

await start({ report });
