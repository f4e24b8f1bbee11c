// The settings page of a Ring camera, in a browser.

import { assert, trial } from "../trial.mjs";
import { received } from "../trial/driver.mjs";
import { hostile, press, shows, signedInBrowser } from "../trial/page.mjs";
import { camera, cloudItem, email, startRing } from "../trial/ring.mjs";

const yard = camera(12, hostile, { battery_life: 80, led_status: "off", siren_status: { seconds_remaining: 0 } });

trial("choices are saved, and only what was changed on the page goes to the camera", async home => {
    const { fake, account } = await startRing(home, { listing: { stickup_cams: [yard] } });
    const box = home.box();
    box.save("bridge/accounts.json", { ring: [account(cloudItem("camera", yard))] });
    await box.start("-bridge");
    const page = await signedInBrowser(box, "/device/ring:camera:12");
    const says = (text, options) => page.getByRole("main").getByText(text, options).first().waitFor();
    await says(email);

    await page.getByLabel("Save the battery").check();
    await page.getByLabel("Show in Home").uncheck();
    await press(page, "Save");
    await says("In Home", { exact: true });  // "Show in Home" was there before
    assert.deepEqual(box.load("bridge/accounts.json").ring[0].items,
        [cloudItem("camera", yard, { battery: true, save_battery: true, hidden: true })]);

    await page.locator("#camera-settings").getByRole("button").click();
    await page.getByLabel("Motion detection").uncheck();
    await fake.ask("camera", 12, JSON.stringify({ led_status: "on" }));  // meanwhile motion has switched it on
    await press(page, "Save in the camera");
    await shows(page, "Saved in the camera.");
    assert(await page.getByLabel("Light on").isChecked());
    const written = (await received(fake, "request")).filter(({ method, path }) => /^(PUT|PATCH)/.test(method) && path.includes("/12/"));
    assert.deepEqual(written.map(({ text }) => JSON.parse(text)), [{ motion_settings: { motion_detection_enabled: false } }]);

    await fake.ask("set", JSON.stringify({ obeys: false }));
    await fake.ask("answer", "floodlight", 500, 1, "broken");
    await page.getByLabel("Light on").uncheck();
    await page.getByLabel("Siren sounding").check();
    await press(page, "Save in the camera");
    await says("Light on: ring: HTTP 500 broken");
    await says("Siren sounding: the camera kept its old value");
});
