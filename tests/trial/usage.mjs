// The resources that a process uses.

import { readdirSync, readFileSync } from "node:fs";

// `sleeps` is how often its threads have gone to sleep, not counting threads that have ended.
export function usage(pid) {
    const field = (file, name) => Number(readFileSync(file, "utf8").match(new RegExp(`^${name}:\\s+(\\d+)`, "m"))[1]);
    const threads = readdirSync(`/proc/${pid}/task`);
    const sleepsOf = id => {
        try {
            return field(`/proc/${pid}/task/${id}/status`, "voluntary_ctxt_switches");
        } catch {
            return 0;
        }
    };
    return {
        threads: threads.length,
        sleeps: threads.map(sleepsOf).reduce((a, b) => a + b),
        megabytes: (field(`/proc/${pid}/status`, "RssAnon") * 1024) / 1e6,
        descriptors: readdirSync(`/proc/${pid}/fd`).length,
    };
}
