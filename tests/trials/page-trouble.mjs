// The web page's messages when a request fails or the helper is away.

import { assert, eventually, trial } from "../trial.mjs";
import { flaws, pageOf, signedInBrowser } from "../trial/page.mjs";

trial("no request fails silently, and none is sent twice", async home => {
    const box = home.box();
    await box.start();
    const page = await signedInBrowser(box, "/settings", { viewport: { width: 360, height: 700 } });
    const trouble = text => page.getByRole("alert").filter({ hasText: text });

    const held = [];
    await page.route("**/settings", route => held.push(route));
    const save = page.getByRole("button", { name: /^Sav/ });
    await save.click();
    await page.getByText("Saving…").waitFor();
    await save.click({ force: true });
    await (await eventually(() => held[0])).fulfill({ status: 500, contentType: "text/plain", body: "out of order\n" });
    await trouble("That didn’t work: out of order").waitFor();

    // A button works as soon as it is visible.
    const pressed = page.evaluate(() => new Promise(done => {
        new MutationObserver((_, observer) => {
            const button = document.querySelector("[hx-post='/pair/matter'] button");
            if (!button) return;
            observer.disconnect();
            done(button.click());
        }).observe(document.body, { childList: true, subtree: true });
    }));
    await page.getByRole("button", { name: "More" }).click();
    await page.getByRole("link", { name: "Pairing" }).click();
    await pressed;
    await page.getByAltText("QR code of the Matter helper").waitFor();
    assert.equal(held.length, 1);

    await box.stop();
    await trouble("The helper doesn’t answer. This page keeps trying.").waitFor();
    await box.restart();
    await trouble("The helper doesn’t answer").waitFor({ state: "hidden" });

    await page.goto(`${pageOf(box)}/login`);
    page.problems.length = 0;
    assert.deepEqual(await flaws(page), []);

    await page.goto(`${pageOf(box)}/account`);
    await page.getByRole("link", { name: "Add a device" }).click();
    await page.getByRole("heading", { name: "Make a virtual device" }).waitFor();
    await box.stop();
    await page.goBack();
    await trouble("The helper doesn’t answer. Try again in a moment.").waitFor();
});
