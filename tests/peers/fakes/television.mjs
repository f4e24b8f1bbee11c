// What the fakes of televisions have in common.

import { createHash } from "node:crypto";

import { makeCertificate } from "./certificate.mjs";
import { say, serveDatagrams } from "./device.mjs";

export const sha256 = octets => createHash("sha256").update(octets).digest("hex");

// Gives the https server a new certificate that nobody trusts, and prints its {fingerprint}.
export function renewCertificate(server) {
    server.setSecureContext(makeCertificate());
}

// Prints every Wake-on-LAN packet as {wakeUp: its SHA-256}, and calls `wake` for those that name `mac`.
export function awaitWakeUps(mac, wake) {
    const own = "ff".repeat(6) + mac.replaceAll(":", "").repeat(16);
    serveDatagrams(9, packet => {
        if (packet.toString("hex") === own) wake();
        say({ wakeUp: sha256(packet) });
    });
}
