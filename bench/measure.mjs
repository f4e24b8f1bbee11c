// What the measurements in Node have in common.

import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";

import { require } from "../tests/trial/host.mjs";

export const several = (count, make) => Array.from({ length: count }, (_, i) => make(i + 1));
export const median = times => times.toSorted((a, b) => a - b)[times.length >> 1];

export async function timed(work) {
    const begun = performance.now();
    await work();
    return performance.now() - begun;
}

// `sleeps` is how often its threads have gone to sleep.
export function usage(pid) {
    const field = (file, name) => Number(readFileSync(file, "utf8").match(new RegExp(`^${name}:\\s+(\\d+)`, "m"))[1]);
    const threads = readdirSync(`/proc/${pid}/task`);
    const sleeps = threads.map(id => field(`/proc/${pid}/task/${id}/status`, "voluntary_ctxt_switches"));
    return {
        threads: threads.length,
        sleeps: sleeps.reduce((a, b) => a + b),
        megabytes: (field(`/proc/${pid}/status`, "RssAnon") * 1024) / 1e6,
        descriptors: readdirSync(`/proc/${pid}/fd`).length,
    };
}

// The phone's HomeKit controller once more, in this process: no pipe adds to its times.
export function controllerOf(phone) {
    const { id, address, port, keys } = JSON.parse(readFileSync(join(phone.folder, "pairing.json")));
    const client = new (require("hap-controller").HttpClient)(id, address, port, keys, { usePersistentConnections: true });
    phone.host.home.atEnd(() => client.close());
    return client;
}
