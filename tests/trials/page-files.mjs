// A file with a secret is edited on the web page, in a browser on another host.

import { readFileSync } from "node:fs";
import { join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { follow, press, shows, signedInBrowser } from "../trial/page.mjs";

trial("a file's secret stays off the page and survives editing", async home => {
    const box = home.box();
    const secret = "0f3a-application-key";
    box.save("bridge/hue.json", { hue: { bridge_ip: "10.0.0.2", app_key: secret } });
    await box.start();
    const page = await signedInBrowser(box, "/files/hue.json");
    await shows(page, "This version drives no Hue lights.");
    assert(!(await page.content()).includes(secret));

    await follow(page, "Edit as JSON");
    const editor = page.getByRole("textbox", { name: "hue.json" });
    const text = await editor.inputValue();
    assert(!text.includes(secret));
    await editor.fill(text.replace("keep it)", "keep it) #2"));
    await press(page, "Check and save");
    await shows(page, "stands where no secret is saved");

    await editor.fill(`${text.replace("10.0.0.2", "10.0.0.3")}\n\n`);
    await press(page, "Check and save");
    await shows(page, "Saved. Restart the helper to use it.");
    assert.equal(readFileSync(join(box.dir, "bridge/hue.json"), "utf8"),
                 `{"hue":{"bridge_ip":"10.0.0.3","app_key":"${secret}"}}\n`);

    page.once("dialog", dialog => dialog.accept());
    await press(page, "Remove");
    await shows(page, "hue.json is gone.");
});
