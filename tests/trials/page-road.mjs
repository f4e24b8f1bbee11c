// The path of a new user, in a browser on another host and only with the keyboard: setup code, password,
// wizard, restart, dashboard, pairing by the QR codes, and a forgotten password.

import { join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { excuseAbsence, flaws, hostile, pageOf, password, setupCode } from "../trial/page.mjs";

// Presses Tab until the element has the focus.
async function tabTo(element) {
    await element.waitFor();
    for (let presses = 0; !(await element.evaluate(e => e === document.activeElement)); presses++) {
        assert(presses < 60, `the keyboard doesn't reach ${element}`);
        await element.page().keyboard.press("Tab");
    }
}

async function press(element, key = "Enter") {
    await tabTo(element);
    await element.page().keyboard.press(key);
}

async function type(field, text) {
    await tabTo(field);
    await field.page().keyboard.type(text);
}

// Reads the codes on the screen like a phone's camera.
async function scan(home, picture) {
    const path = join(home.folder, "code.png");
    await picture.screenshot({ path, caret: "initial" });
    return (await home.host("phone").run(["zbarimg", "--quiet", "--raw", "--nodbus", path])).stdout.trim();
}

// The setup code is the lowest 27 bits of the nine digits to base 36.
function homeKitCodeOf(payload) {
    const code = parseInt(payload.match(/^X-HM:\/\/(\w{9})/)[1], 36) % 2 ** 27;
    return String(code).padStart(8, "0").replace(/(...)(..)(...)/, "$1-$2-$3");
}

trial("from the first visit to a paired home", async home => {
    const box = home.box();
    await box.start("-alerts", "3");
    const page = await home.browser(pageOf(box), { timezoneId: "Asia/Kolkata" });  // Chromium says "Asia/Calcutta"
    const button = name => page.getByRole("button", { name, exact: true });
    const field = label => page.getByLabel(label, { exact: true });
    const arrivedAt = async heading => {
        await page.getByRole("heading", { name: heading }).or(page.getByRole("group", { name: heading })).waitFor();
        assert.deepEqual(await flaws(page), [], heading);
    };

    await arrivedAt("Welcome");
    await type(field("Setup code"), (await setupCode(box)).toLowerCase());
    await type(field("Password"), password);
    await type(field("Password again"), `${password}\n`);

    await arrivedAt("The helper");
    await type(field("Name in Home"), hostile);
    assert.equal(await field("Time zone").inputValue(), "Asia/Kolkata");
    await press(field("Run the HomeKit bridge"), "Space");
    await press(page.getByText("More settings"));
    await type(field("Timers"), "500");
    await press(page.getByText("More settings"));
    await press(button("Next"));
    await page.locator("[name=timers]:focus").waitFor();
    await arrivedAt("The helper");
    await page.keyboard.press("Control+A");
    await page.keyboard.type("5\n");

    await arrivedAt("Apply the settings");
    await press(button("Restart now"));
    await page.getByRole("heading", { name: "Pair with Apple Home" }).waitFor();
    await box.logged(/<img src=x onerror=alert\(1\)> \S+ 5 timers, 3 alerts/);
    assert.equal(await page.locator(".brand").innerText(), hostile);
    excuseAbsence(page);

    const reveal = async (which, name) => {
        await press(page.locator(`[hx-post="/pair/${which}"] button`));
        return scan(home, page.getByAltText(`QR code of the ${name}`));
    };
    const offered = await reveal("matter", "Matter helper");
    await arrivedAt("Pair with Apple Home");
    await press(button("Go to the dashboard"));
    await arrivedAt("Dashboard");

    await press(page.getByRole("link", { name: "Pairing", exact: true }));
    await page.getByRole("heading", { name: "Pairing" }).waitFor();
    assert.equal(await reveal("matter", "Matter helper"), offered);
    await home.matter(box, { code: offered });
    await home.homekit(box, { code: homeKitCodeOf(await reveal("bridge", "HomeKit bridge")) });
    await page.getByText("Paired: 1 Matter fabric").waitFor();
    await page.locator("#part-bridge").getByText("Paired", { exact: true }).waitFor();
    await arrivedAt("Pairing");

    await page.goBack();
    await page.getByRole("heading", { name: "Dashboard" }).waitFor();
    await press(page.getByRole("link", { name: "Settings", exact: true }));
    await arrivedAt("Running now");
    await page.goBack();
    await arrivedAt("Dashboard");

    // The dashboard's next poll loads the whole window again.
    await box.command(["ui", "reset"]);
    await arrivedAt("Welcome");
});
