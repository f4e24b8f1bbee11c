// The owner maintains the helper in a browser, by name and over plain HTTP: the log and the password.

import { readFileSync } from "node:fs";

import { assert, eventually, trial } from "../trial.mjs";
import { download, excuseAbsence, flaws, hostile, pageOf, password, signedInBrowser, signIn } from "../trial/page.mjs";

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
    excuseAbsence(page);
    assert.deepEqual(page.problems, []);
});

trial("the log is downloaded, and never taken for markup, when signing in comes between", async home => {
    const box = home.box();
    await box.start("-name", hostile);
    await signIn(box, home.host("laptop"));
    const page = await home.browser(`${pageOf(box)}/logs.txt`);
    await page.getByLabel("Password").fill(password);
    const file = await download(page, page.getByRole("button", { name: "Sign in" }));
    assert(readFileSync(file.path, "utf8").includes(hostile));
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
    await other.waitForURL(`${pageOf(box)}/login`);  // redirected by its own polling
    assert.deepEqual(await flaws(page), []);

    page.once("dialog", dialog => dialog.accept());
    await page.getByRole("button", { name: "Sign out everywhere" }).click();
    await page.getByRole("button", { name: "Sign in" }).waitFor();
    assert.deepEqual(page.problems, []);
});
