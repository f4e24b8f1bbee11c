// The owner looks after the helper in a browser, by name and over plain HTTP: the log, a snapshot, the password.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

import { assert, eventually, trial } from "../trial.mjs";
import { flaws, pageOf, password, signedInBrowser } from "../trial/page.mjs";

async function download(page, control) {
    const [file] = await Promise.all([page.waitForEvent("download"), control.click()]);
    return { name: file.suggestedFilename(), path: await file.path() };
}

// While the program is away, the browser tells its console of every request that finds nobody.
const problemsOf = page => page.problems.filter(text => !/ERR_CONNECTION|ERR_EMPTY_RESPONSE|htmx:(sendError|afterRequest)/.test(text));

trial("the log follows what happens, also across a restart, unless the reader scrolls away", async home => {
    const box = home.box();
    await box.start();
    const page = await signedInBrowser(box, "/logs", { viewport: { width: 360, height: 500 } });
    const log = page.getByRole("log");
    const isAtEnd = () => log.evaluate(box => box.scrollTop > 0 && box.scrollHeight - box.clientHeight - box.scrollTop < 2);
    const showCode = () => home.host("laptop").fetch(`${pageOf(box)}/pair/matter`, { method: "POST" });
    const shown = log.getByText("setup code shown to");

    for (let i = 0; i < 10; i++) await showCode();
    await shown.nth(9).waitFor();
    await eventually(isAtEnd);

    await log.evaluate(box => box.scrollTo(0, 0));
    await eventually(async () => !(await page.getByLabel("Follow").isChecked()));
    await showCode();
    await shown.nth(10).waitFor();
    assert.equal(await log.evaluate(box => box.scrollTop), 0);
    assert.equal(await shown.count(), 11);

    await page.getByRole("searchbox").fill("CODE shown");
    await page.keyboard.press("Enter");
    await page.waitForURL(/q=CODE/);
    const file = await download(page, page.getByRole("link", { name: "Download" }));
    assert.equal(file.name, "tarnwel-server-log.txt");
    assert.match(readFileSync(file.path, "utf8"), /^(.* setup code shown to .*\n){11}$/);

    assert.deepEqual(await flaws(page), []);

    await box.restart();
    await log.getByText("— the helper restarted —").waitFor();
    assert.deepEqual(problemsOf(page), []);
});

trial("a snapshot of one helper is restored into another", async home => {
    const setupCodeOf = async box => (await box.command(["-pin"])).stdout.match(/^Setup code: (\S+)/m)[1];
    const old = home.box({ host: "old" });
    await old.start("-name", "Kitchen Pi #2");
    const first = await signedInBrowser(old, "/snapshot");
    await first.getByLabel("password").first().fill(password);
    const snapshot = await download(first, first.getByRole("button", { name: "Download the snapshot" }));
    assert.match(snapshot.name, /^tarnwel-helper-kitchen-pi-2-\d{4}-\d\d-\d\d-\d{4}\.json$/);
    await old.stop();

    const box = home.box();
    await box.start();
    const page = await signedInBrowser(box, "/snapshot");
    const restore = async path => {
        await page.getByLabel("Snapshot file").setInputFiles(path);
        await page.getByLabel("password").last().fill(password);
        await page.getByRole("button", { name: "Restore at the next start" }).click();
    };

    const tooBig = join(home.folder, "film.json");
    writeFileSync(tooBig, Buffer.alloc(40 << 20));
    await restore(tooBig);
    await page.getByText("That file is too big for a snapshot").waitFor();
    page.problems.length = 0;  // that answer's status
    assert.deepEqual(await flaws(page), []);

    await restore(snapshot.path);
    await page.getByRole("button", { name: "Don't restore" }).click();
    await page.getByText("The restore is off").waitFor();
    assert.equal(page.url(), `${pageOf(box)}/snapshot`);

    await restore(snapshot.path);
    await page.getByText("Kitchen Pi #2").waitFor();
    assert.deepEqual(await flaws(page), []);
    assert.notEqual(await setupCodeOf(box), await setupCodeOf(old));
    await page.getByRole("button", { name: "Restart now" }).click();
    await page.waitForURL(`${pageOf(box)}/`);
    await page.goto(`${pageOf(box)}/pair`);
    await page.getByRole("button", { name: "Show the setup code" }).click();
    await page.getByText(await setupCodeOf(old)).waitFor();
    page.problems = problemsOf(page);
    assert.deepEqual(await flaws(page), []);
});

trial("a new password signs the other browser out, and signing out everywhere this one too", async home => {
    const box = home.box();
    await box.start();
    const page = await signedInBrowser(box, "/account");
    const other = await signedInBrowser(box, "/pair");

    await page.getByLabel("Current password").fill(password);
    for (const field of await page.getByLabel("New password").all()) await field.fill("another password");
    await page.keyboard.press("Enter");
    await page.getByText("Password changed.").waitFor();
    await other.waitForURL(`${pageOf(box)}/login`);  // led there by its own polling
    assert.deepEqual(await flaws(page), []);

    page.once("dialog", dialog => dialog.accept());
    await page.getByRole("button", { name: "Sign out everywhere" }).click();
    await page.getByRole("button", { name: "Sign in" }).waitFor();
    assert.deepEqual(problemsOf(page), []);
});
