// See `run` beside it.

import { writeFileSync } from "node:fs";
import { join } from "node:path";

import { trial } from "../../tests/trial.mjs";
import { received } from "../../tests/trial/driver.mjs";
import { login, startConsole } from "../../tests/trial/unifiprotect.mjs";
import { several } from "../measure.mjs";

// The lowest processor time of ten runs, in milliseconds.
async function costOfJq(host, file) {
    const script = `TIMEFORMAT='%3U %3S'; for _ in {1..10}; do time jq -c '.cameras[].id' "$0"; done`;
    const { stderr } = await host.run(["bash", "-c", script, file]);
    return 1000 * Math.min(...stderr.trim().split("\n").map(line => line.split(" ").reduce((user, system) => +user + +system)));
}

trial("30 polls of a console with 30 cameras", async home => {
    const cameras = several(30, n => ({ id: `camera-${n}`, name: `Camera ${n} 🚪` }));
    const { fake } = await startConsole(home, "Console", cameras, { size: 2e6 });
    const box = home.host("box");
    const polled = JSON.parse((await box.run([process.argv[2], "console", login.username, login.password])).stdout);
    const handshakes = (await received(fake, "handshake")).length;

    await box.fetch("https://console/api/auth/login", { json: { ...login, rememberMe: true } });
    const { body } = await box.fetch("https://console/proxy/protect/api/bootstrap");
    const file = join(home.folder, "bootstrap.json");
    writeFileSync(file, body);
    const megabytes = octets => `${(octets / 1e6).toFixed(2)} MB`;
    console.log(`${polled.cameras} cameras in ${megabytes(body.length)}: a poll ${polled.milliseconds.toFixed(1)} ms, ` +
        `jq ${(await costOfJq(box, file)).toFixed(0)} ms; ${megabytes(polled.peak - body.length)} beyond the body; TLS handshakes: ${handshakes}`);
});
