// Debian's Chromium on a host of the test network, under Playwright's remote control.

import { writeFileSync } from "node:fs";
import { join } from "node:path";

import { lan, require } from "./host.mjs";
import { timeout } from "./process.mjs";

const browsers = new WeakMap();  // by Host

function launch(host) {
    host.home.over.throwIfAborted();
    const executablePath = join(host.home.folder, `${host.name}.chromium`);
    writeFileSync(executablePath, `#!/bin/sh\nexec '${lan}' run ${host.name} chromium "$@"\n`, { mode: 0o700 });
    const browser = require("playwright-core").chromium.launch({
        executablePath,
        args: ["--disable-background-networking", "--disable-component-update", "--disable-quic", "--no-proxy-server"],
    });
    host.home.atEnd(async () => (await browser).close());
    return browser;
}

// Opens the address, if any, in a window with cookies of its own. The options are those of Playwright's
// `newContext`: viewport, colorScheme, javaScriptEnabled, ... The result is Playwright's page
// (`page.screenshot({ path, fullPage: true })`), and has besides:
//
//     page.problems        errors in the console, uncaught exceptions, violations of the security policy
//     await page.audit()   what axe-core finds against the page's accessibility, as texts; a list of
//                          rules limits it to those
export async function openPage(host, url, options) {
    if (!browsers.has(host)) browsers.set(host, launch(host));
    const context = await (await browsers.get(host)).newContext({ ignoreHTTPSErrors: true, ...options });
    context.setDefaultTimeout(timeout);
    const page = await context.newPage();

    page.problems = [];
    page.on("pageerror", error => page.problems.push(error.message));
    page.on("console", message => {
        if (message.type() === "error") page.problems.push(`${message.text()} (${message.location().url})`);
    });
    page.audit = async runOnly => {
        if (await page.evaluate("!window.axe")) await page.evaluate(require("axe-core").source);
        const run = async options => (await axe.run(options)).violations;
        const violations = await page.evaluate(run, { runOnly, resultTypes: ["violations"] });
        return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
    };

    if (url) await page.goto(url);
    return page;
}
