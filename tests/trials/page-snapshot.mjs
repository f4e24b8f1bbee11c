// A helper moves to another computer by a snapshot, in a browser, by name and over plain HTTP.

import { writeFileSync } from "node:fs";
import { join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { download, excuseAbsence, flaws, pageOf, password, signedInBrowser } from "../trial/page.mjs";

trial("a snapshot of one helper is restored into another", async home => {
    const setupCodeOf = async box => (await box.command(["-pin"])).stdout.match(/^Setup code: (\S+)/m)[1];
    const old = home.box({ host: "old" });
    await old.start("-name", "Kitchen Pi #2");
    const first = await signedInBrowser(old, "/snapshot");
    await first.getByLabel("password").first().fill("not the password");
    await first.keyboard.press("Enter");
    const refusal = first.getByText("That isn't the password.");
    await refusal.waitFor();
    await first.getByLabel("password").first().fill(password);
    const snapshot = await download(first, first.getByRole("button", { name: "Download the snapshot" }));
    assert.match(snapshot.name, /^tarnwel-helper-kitchen-pi-2-\d{4}-\d\d-\d\d-\d{4}\.json$/);
    assert(!await refusal.isVisible());
    await old.stop();

    const box = home.box();
    await box.start();
    const page = await signedInBrowser(box, "/snapshot");
    const restore = async path => {
        await page.getByLabel("Snapshot file").setInputFiles(path);
        await page.getByLabel("password").last().fill(password);
        const loaded = page.waitForEvent("load");  // including its script, before the next button is pressed
        await page.getByRole("button", { name: "Restore at the next start" }).click();
        await loaded;
    };

    const tooBig = join(home.folder, "film.json");
    writeFileSync(tooBig, Buffer.alloc(40 << 20));
    await restore(tooBig);
    await page.getByText("That file is too big for a snapshot").waitFor();
    page.problems.length = 0;  // the expected error status of that answer
    await page.getByRole("link", { name: "Devices", exact: true }).click();
    await page.getByRole("heading", { name: "Devices" }).waitFor();
    await page.goBack();
    await page.getByRole("heading", { name: "Restore a snapshot" }).waitFor();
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
    excuseAbsence(page);
    assert.deepEqual(await flaws(page), []);
});
