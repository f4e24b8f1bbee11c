// The certificates that devices sign themselves.

import { execFileSync } from "node:child_process";
import { createHash, X509Certificate } from "node:crypto";

import { say } from "./device.mjs";

// Returns the {key, cert} of a new one that nobody trusts, and prints its {fingerprint}.
export function makeCertificate() {
    const pem = execFileSync("openssl", [
        "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
        "-subj", "/CN=device", "-keyout", "-",
    ], { stdio: ["ignore", "pipe", "ignore"] });
    say({ fingerprint: createHash("sha256").update(new X509Certificate(pem).raw).digest("hex") });
    return { key: pem, cert: pem };
}
