// An Xbox, asleep at first: xbox LIVE-ID. It prints every {datagram}, in hexadecimal digits.
//
//     power on|off       somebody has pressed its button

import { X509Certificate } from "node:crypto";

import { makeCertificate } from "./certificate.mjs";
import { say, serveDatagrams, start } from "./device.mjs";

const [liveId] = process.argv.slice(2);
let on = false;

const word = number => Buffer.of(number >> 8, number & 0xff);
const text = string => Buffer.concat([word(string.length), Buffer.from(`${string}\0`)]);

function message(type, version, ...members) {
    const payload = Buffer.concat(members);
    return Buffer.concat([word(type), word(payload.length), word(version), payload]);
}

const wakeUp = message(0xdd02, 0, text(liveId));
const certificate = new X509Certificate(makeCertificate().cert).raw;
const description = message(0xdd01, 2,
    word(0), word(2), word(1), text("XboxOne"), text("de305d54-75b4-431b-adb2-eb6b9e546014"), word(0), word(0),
    word(certificate.length), certificate);

serveDatagrams(5050, (octets, reply) => {
    say({ datagram: octets.toString("hex") });
    if (octets.equals(wakeUp)) on = true;
    if (on && octets.readUInt16BE() === 0xdd00) reply(description);
});

await start({ power: state => (on = state === "on") });
