// An Xbox, asleep at first: xbox LIVE-ID. It prints every {datagram}, in hexadecimal digits.
//
//     power on|off       somebody has pressed its button

import { say, serveDatagrams, start } from "./device.mjs";

const [liveId] = process.argv.slice(2);
const discoveryRequest = "dd00000a000000000000000300000002";
let on = false;

const word = number => Buffer.of(number >> 8, number & 0xff);
const text = string => Buffer.concat([word(string.length), Buffer.from(`${string}\0`)]);

function message(type, version, ...members) {
    const payload = Buffer.concat(members);
    return Buffer.concat([word(type), word(payload.length), word(version), payload]);
}

const certificate = Buffer.alloc(520, 0x30);
const description = [
    word(0), word(2), word(1), text("XboxOne"), text("de305d54-75b4-431b-adb2-eb6b9e546014"), word(0), word(0),
    word(certificate.length), certificate,
];

serveDatagrams(5050, (octets, reply) => {
    const datagram = octets.toString("hex");
    if (datagram.startsWith("dd02") && octets.includes(text(liveId))) on = true;
    say({ datagram });
    if (datagram !== discoveryRequest) return;
    reply(message(0xdd01, 1, ...description));  // of another version: no sign of life
    if (on) reply(message(0xdd01, 2, ...description));
});

await start({ power: state => (on = state === "on") });
