// Devices come and go through the web page, in a browser on another host.

import { readFileSync } from "node:fs";
import { join } from "node:path";

import { assert, eventually, trial } from "../trial.mjs";
import { flaws, pageOf, password, signedInBrowser, signIn } from "../trial/page.mjs";

const hostile = "<img src=x onerror=alert(1)>";

const link = (page, name) => page.getByRole("main").getByRole("link", { name, exact: true }).click();
const press = (page, name) => page.getByRole("button", { name, exact: true }).last().click();

// Waits for the text, and holds the page against what every page must be.
async function shows(page, text) {
    await page.getByRole("main").getByText(text).first().waitFor();
    assert.deepEqual(await flaws(page), [], `with "${text}"`);
}

const namesIn = async phone => (await phone.accessories()).slice(1).map(({ name }) => name).sort();

trial("what is added on the page is in the home after a restart, until it is removed", async home => {
    const box = home.box();
    await box.start();
    const page = await signedInBrowser(box, "/add");

    await link(page, "Make an outlet");
    await page.getByLabel("Name in Home").fill(hostile);
    await page.keyboard.press("Enter");
    await shows(page, "Its HomeKit bridge was off; it turns on with the restart.");

    await link(page, "← Add a device");
    await link(page, "Add MQTT broker");
    await page.getByLabel("Broker address").fill("broker:0");
    await page.getByLabel("Password").fill("hunter2");
    await page.keyboard.press("Enter");
    await shows(page, `"0" isn't a port`);
    assert.equal(await page.getByLabel("Broker address").inputValue(), "broker:0");
    assert.equal(await page.getByLabel("Password").inputValue(), "");
    await page.getByLabel("Broker address").fill("broker");
    await page.keyboard.press("Enter");
    await shows(page, "MQTT broker is linked.");
    await box.command(["mqtt", "add-thing", "-broker", "broker:1883", "-name", "Pump", "-type", "switch",
                       "-get", "pump", "-set", "pump/set"]);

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
    await link(page, "Remove devices");
    await page.getByLabel(hostile).check();
    await page.getByLabel("Remove the ticked ones").check();
    await press(page, "Remove");
    await shows(page, "Removed 1 device.");
    await box.restart();
    assert.deepEqual(await namesIn(phone), added.filter(name => name !== hostile));
});

trial("a file's secret stays off the page and survives editing", async home => {
    const box = home.box();
    const secret = "0f3a-application-key";
    box.save("bridge/hue.json", { hue: { bridge_ip: "10.0.0.2", app_key: secret } });
    await box.start();
    const page = await signedInBrowser(box, "/files/hue.json");
    await shows(page, "This version drives no Hue lights.");
    assert(!(await page.content()).includes(secret));

    await link(page, "Edit as JSON");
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

trial("a scan from the page lists a device by the name that it gives itself", async home => {
    const box = home.box();
    await box.start("-discover");
    const page = await signedInBrowser(box, "/devices");

    const plug = home.host("plug");
    plug.avahi();
    await plug.start(["avahi-publish", "-s", hostile, "_hap._tcp", "80", "id=0A:0B:0C:0D:0E:0F", "sf=1", "ci=7", "md=Plug"])
        .logged(/Established/);
    await eventually(async () => {
        await press(page, "Scan now");
        await page.getByText("Scanning…").waitFor();
        await page.getByText("Scanned just now.").waitFor();
        return page.getByRole("rowheader", { name: hostile }).isVisible();
    });
    await shows(page, "Add straight to Home");
    await link(page, "More help");
    await shows(page, "Ready to add straight to Home");
    assert(await page.getByRole("rowheader", { name: hostile }).isVisible());
});

trial("a visitor with a public address may not add devices", async home => {
    const box = home.box();
    await box.start();
    await signIn(box, home.host("laptop"));
    const [outsider, address] = [home.host("outsider"), "203.0.113.9"];
    await outsider.run(["ip", "address", "add", `${address}/32`, "dev", "eth0"]);
    await outsider.run(["ip", "route", "add", box.host.address, "dev", "eth0", "src", address]);
    await box.host.run(["ip", "route", "add", address, "via", outsider.address]);

    const post = (path, form) => outsider.fetch(`http://${box.host.address}:8750${path}`, { form });
    await post("/login", { password });
    assert.match((await post("/add/mqtt", { host: "broker" })).text, /For your safety/);
    await box.logged(/ui: adding mqtt refused from 203\.0\.113\.9, outside the home network/);
    assert.equal((await box.command(["mqtt", "list"])).stdout, "");
});
