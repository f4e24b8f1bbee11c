// See bench/flood/run.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

import { assert, trial } from "../../tests/trial.mjs";
import { peers } from "../../tests/trial/host.mjs";

const rounds = Number(process.env.ROUNDS ?? 14);
const floods = (process.env.FLOODS ?? "matter mdns api page homekit").split(" ");
const maxKept = 5;  // MB

function megabytes(box) {
    const status = readFileSync(`/proc/${box.process.pid}/status`, "utf8");
    return (status.match(/^RssAnon:\s*(\d+)/m)[1] * 1024) / 1e6;
}

trial("memory comes back after floods", async home => {
    const box = home.box();
    const token = join(home.folder, "token");
    writeFileSync(token, "0123456789abcdef");
    await box.start("-api", ":8740", "-api-token-file", token, ...(floods.includes("homekit") ? ["-bridge"] : []));
    const ports = { matter: 5540, mdns: 5353, api: 8740, page: 8750 };
    if (floods.includes("homekit")) ports.homekit = (await box.logged(/HomeKit bridge on TCP port (\d+)/))[1];

    const stranger = home.host("stranger");
    const flooder = [join(peers, "node"), join(import.meta.dirname, "stranger.mjs")];
    const before = megabytes(box);
    const after = [];
    for (let round = 0; round < rounds; round++) {
        for (const kind of floods) await stranger.run([...flooder, kind, box.host.address, ports[kind]]);
        after.push(megabytes(box).toFixed(1));
    }
    await sleep(60_000);
    const later = megabytes(box);
    console.log(`RssAnon in MB: ${before.toFixed(1)} before, ${after.join(" ")} after each round, ` +
        `${later.toFixed(1)} a minute later`);
    assert(later - before <= maxKept);
});
