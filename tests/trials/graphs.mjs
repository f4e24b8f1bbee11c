// The dashboard and the Home tab in a browser, and their graphs over a restart.

import { assert, trial } from "../trial.mjs";
import { flaws, pageOf, password, signedInBrowser } from "../trial/page.mjs";

const settings = 0xfff1fc00;  // the helper's own cluster
const timer = { endpoint: 102, seconds: 0, label: 4 };
const label = "<img src=x onerror=alert(1)>";

const longName = "W".repeat(60);  // has no place for a line break

const houseWith = (open, degrees) => ({
    version: 1,
    rooms: [{ id: "nameless", name: "" }],
    accessories: [
        { id: "door", name: "Back door", room: "nameless", controls: [{ id: "state", kind: "contact", name: longName, value: open }] },
        ...["Loft", longName].map(name => ({
            id: name, name, controls: [{ id: "state", kind: "currentTemperature", value: degrees }],
        })),
    ],
});

trial("a timer shows and is cancelled, and after a stop and a start the graphs are back", async home => {
    const box = home.box();
    await box.start();
    const page = await signedInBrowser(box, "/?range=1h");
    const hub = await home.matter(box);
    const card = title => page.locator("section", { has: page.getByRole("heading", { name: title, exact: true }) });
    const tooltips = title => card(title).locator("rect > title").allTextContents();

    await hub.write(timer.endpoint, settings, timer.seconds, 3600);
    await hub.write(timer.endpoint, settings, timer.label, label);
    await hub.invoke(timer.endpoint, "OnOff", "on");
    const cancel = page.getByRole("button", { name: `Cancel ${label}` });
    await cancel.focus();  // it appears with the page's next poll

    // The next poll updates the page's clock but keeps the focus.
    const shown = await page.locator("#live").textContent();
    await page.locator("#live", { hasNotText: shown }).waitFor();
    page.once("dialog", question => question.accept());
    await page.keyboard.press("Enter");
    await card("Timers ran").getByText("stopped").waitFor();
    await hub.becomes(timer.endpoint, "OnOff", "onOff", false);
    const runs = await tooltips("Timeline");
    assert.equal(runs.length, 1);
    assert.deepEqual(await flaws(page), []);

    const mac = home.host("mac");
    const url = `${pageOf(box).replace("http:", "https:")}/v1/home`;
    const { token } = (await mac.fetch(`${url}/pair`, { json: { password, name: longName } })).json;
    const send = async json => {
        const answer = await mac.fetch(url, { method: "PUT", headers: { Authorization: `Bearer ${token}` }, json });
        assert.equal(answer.status, 204);
    };
    for (const house of [houseWith(0, 18), houseWith(1, 25), houseWith(0, 20)]) await send(house);

    await page.goto("about:blank");  // so that no poll fails during the restart
    await box.restart();
    await page.goto(`${pageOf(box)}/?range=1h`);
    assert.deepEqual(await tooltips("Timeline"), runs);
    assert((await tooltips("Timers and alerts")).some(text => text.includes("1 timer running")));

    await page.goto(`${pageOf(box)}/home`);
    await page.getByText("No home yet").waitFor();  // names and rooms are never stored
    await send(houseWith(0, 20));
    await page.reload();
    await card("Activity").getByText("1 change in").waitFor();
    await card("Temperatures").getByRole("img", { name: "18 °C to 25 °C" }).waitFor();
    assert.deepEqual(await flaws(page), []);

    await page.getByRole("button", { name: "Forget the home now" }).click();
    await page.getByText("No home yet").waitFor();
});
