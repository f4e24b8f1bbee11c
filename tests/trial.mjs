// The base of the trials in Node. A file tests/trials/NAME.mjs is the test "trial.NAME"; to run it by hand:
//
//     tests/lan new tests/peers/node tests/trials/NAME.mjs build/release/tarnwel-server
//
//     import { assert, trial } from "../trial.mjs";
//
//     trial("a lamp is switched", async home => {
//         const lamp = await home.host("lamp").fake("lamp");        // tests/peers/fakes/lamp.mjs
//         const box = home.box();                                   // the program, on the host "box"
//         await box.command(["lamp", "add", "-host", "lamp"], { input: "secret\n" });
//         await box.start("-bridge");                               // also: stop, kill, restart, logged
//
//         const phone = await home.homekit(box);                    // paired
//         const on = await phone.find("Lamp", "on");
//         await on.write(true);                                     // also: read, subscribe, event, becomes
//         await lamp.heard({ power: true });
//
//         const hub = await home.matter(box);                       // commissioned
//         assert.equal(await hub.read(1000, "OnOff", "onOff"), true);
//
//         const { status, json } = await home.host("laptop").fetch("http://box:8750/healthz");
//         const page = await home.browser("http://box:8750/");      // a Playwright page
//         await page.getByRole("link", { name: "Devices" }).click();
//         assert.deepEqual(page.problems, []);
//     });
//
// Every trial has a folder of its own. Everything that it started is ended afterwards, and the program must
// then stop without an error. A failed trial shows the last lines of every log. Never sleep and hope: every
// wait is for an event, and fails after a minute. The files in tests/trial have the details.

import { setMaxListeners } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";

import { Box } from "./trial/box.mjs";
import { openPage } from "./trial/browser.mjs";
import { HomeKit } from "./trial/homekit.mjs";
import { Host } from "./trial/host.mjs";
import { Matter } from "./trial/matter.mjs";

export { strict as assert } from "node:assert";
export { eventually } from "./trial/process.mjs";

if (hostname() !== "router") throw new Error("a trial runs only in the test network: tests/lan new ...");

// The hosts of one trial, and the processes on them.
class Home {
    folder = mkdtempSync(join(tmpdir(), "trial."));
    processes = [];
    #hosts = new Map();
    #endings = [];
    #over = new AbortController();

    constructor() {
        setMaxListeners(0, this.over);
    }

    // Ends with the trial. When one of several parallel actions fails, the others go on for a moment, but must
    // not start anything new.
    get over() {
        return this.#over.signal;
    }

    host(name) {
        if (!this.#hosts.has(name)) this.#hosts.set(name, new Host(this, name));
        return this.#hosts.get(name);
    }

    // Options: see Box.
    box({ host = "box", ...options } = {}) {
        return new Box(this.host(host), options);
    }

    // Options: see HomeKit.pair.
    homekit(box, { host = "phone", ...options } = {}) {
        return HomeKit.pair(this.host(host), box, options);
    }

    // Options: see Matter.commission.
    matter(box, { host = "hub", ...options } = {}) {
        return Matter.commission(this.host(host), box, options);
    }

    // Options: see openPage.
    browser(url, { host = "laptop", ...options } = {}) {
        return openPage(this.host(host), url, options);
    }

    // Calls the function when the trial is over; the last one added is called first. An exception in it fails
    // the trial.
    atEnd(ending) {
        this.over.throwIfAborted();
        this.#endings.unshift(ending);
    }

    // Returns the errors.
    async end() {
        this.#over.abort(new Error("the trial is over"));
        const errors = [];
        const attempt = act => Promise.resolve().then(act).catch(error => errors.push(error));
        for (const ending of this.#endings) await attempt(ending);
        await Promise.all(this.processes.map(process => attempt(() => process.kill())));
        await attempt(() => rmSync(this.folder, { recursive: true, force: true }));
        return errors;
    }
}

// The trials of a file run one after another.
export function trial(name, body) {
    test(name, async () => {
        const home = new Home();
        const errors = [];
        await body(home).catch(error => errors.push(error));
        errors.push(...(await home.end()));
        if (errors.length === 0) return;
        for (const process of home.processes) console.log(process.tail());
        throw errors[0];
    });
}
