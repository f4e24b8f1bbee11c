// Shared by the measurements in Node.

import { readFileSync } from "node:fs";
import { join } from "node:path";

import { require } from "../tests/trial/host.mjs";

export { usage } from "../tests/trial/usage.mjs";

export const several = (count, make) => Array.from({ length: count }, (_, i) => make(i + 1));
export const median = times => times.toSorted((a, b) => a - b)[times.length >> 1];

export async function timed(work) {
    const begun = performance.now();
    await work();
    return performance.now() - begun;
}

// The phone's HomeKit controller again, but in this process, so that no pipe adds to its times.
export function controllerOf(phone) {
    const { id, address, port, keys } = JSON.parse(readFileSync(join(phone.folder, "pairing.json")));
    const client = new (require("hap-controller").HttpClient)(id, address, port, keys, { usePersistentConnections: true });
    phone.host.home.atEnd(() => client.close());
    return client;
}
