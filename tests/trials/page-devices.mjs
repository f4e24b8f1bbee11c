// Devices come and go through the web page, in a browser on another host.

import { assert, trial } from "../trial.mjs";
import { follow, hostile, pageOf, press, shows, signedInBrowser } from "../trial/page.mjs";

const namesIn = async phone => (await phone.accessories()).slice(1).map(({ name }) => name).sort();

trial("what is added on the page is in the home after a restart, until it is removed", async home => {
    const box = home.box();
    await box.start();
    const page = await signedInBrowser(box, "/add");

    await follow(page, "Make an outlet");
    await page.getByLabel("Name in Home").fill(hostile);
    await page.keyboard.press("Enter");
    await shows(page, "Its HomeKit bridge was off; it turns on with the restart.");

    await follow(page, "← Add a device");
    await follow(page, "Add MQTT broker");
    await page.getByLabel("Broker address").fill("broker:0");
    await page.getByLabel("Password").fill("hunter2");
    await page.keyboard.press("Enter");
    await shows(page, `"0" isn't a port`);
    assert.equal(await page.getByLabel("Broker address").inputValue(), "broker:0");
    assert.equal(await page.getByLabel("Password").inputValue(), "");
    await page.getByLabel("Broker address").fill("broker");
    await page.keyboard.press("Enter");
    await shows(page, "MQTT broker is linked.");
    const [, words] = (await page.locator("main").innerText()).match(/tarnwel-server (mqtt add-thing .*)/);
    const command = `HOME=${home.folder}/owner ${box.program} ${words} -name Pump -type switch -get pump -set pump/set`;
    await box.host.run(["sh", "-c", command]);

    await page.goto(`${pageOf(box)}/files/doorwatch.json`);
    await page.getByLabel("Reminder after").fill("soon");
    await page.getByLabel("Doors").fill("Shed\n");
    await press(page, "Check and save");
    await shows(page, `Not saved: Reminder after: "soon" isn't a duration`);
    await page.getByLabel("Reminder after").fill("30m");
    await press(page, "Check and save");
    await shows(page, "Saved. Restart the helper to use it.");
    assert.deepEqual(box.load("bridge/doorwatch.json"), { delay: "30m", doors: ["Shed"] });

    await box.restart();
    const phone = await home.homekit(box);
    const added = await namesIn(phone);
    for (const name of [hostile, "Pump", "Shed Timer"]) assert(added.includes(name), `${name} is not among ${added}`);

    await page.goto(`${pageOf(box)}/devices`);
    await shows(page, hostile);
    await follow(page, "Remove devices");
    await page.getByLabel(hostile).check();
    await page.getByLabel("Remove the ticked ones").check();
    await press(page, "Remove");
    await shows(page, "Removed 1 device.");
    await box.restart();
    assert.deepEqual(await namesIn(phone), added.filter(name => name !== hostile));
});
