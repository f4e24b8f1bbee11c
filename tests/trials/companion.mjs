// Other programs at the web page's port: the companion app sends the home's state, and a device calls a web hook.

import { assert, trial } from "../trial.mjs";
import { hostile, pageOf, password, shows, signedInBrowser } from "../trial/page.mjs";

const settings = 0xfff1fc00;  // the helper's own cluster
const endpoint = { helper: 1, hook: 801, comparison: 1001 };
const attribute = { pairCode: 0x12, hookToken: 0x14, sourceA: 0x1a, operator: 0x1c, offset: 0x1d };

const accessory = (id, name, kind, value) => ({ id, name, room: "hall", controls: [{ id: "state", kind, value }] });
const house = {
    version: 1,
    home: hostile,
    rooms: [{ id: "hall", name: hostile }],
    accessories: [
        accessory("front", "Front door", "lockCurrent", 1),
        accessory("back", hostile, "lockCurrent", 2),
        accessory("shed", "Shed", "lockCurrent", 0),
        accessory("loft", "Loft", "temperature", 21),
    ],
};

// Pairs the app on that host. Gives a function that sends a request with its token.
async function pairApp(box, host, proof) {
    const url = pageOf(box).replace("http:", "https:");
    const { status, json } = await host.fetch(`${url}/v1/home/pair`, { json: proof });
    assert.equal(status, 200);
    const headers = { Authorization: `Bearer ${json.token}` };
    return (method, path, options) => host.fetch(url + path, { method, headers, ...options });
}

const change = (app, id, value) =>
    app("POST", "/v1/home/changes", { json: { version: 1, changes: [{ accessory: id, control: "state", value }] } });

trial("the app's home shows on the page, and a comparison follows it", async home => {
    const box = home.box();
    await box.start("-compares", 1);
    const page = await signedInBrowser(box, "/home");
    const hub = await home.matter(box);

    const mac = await pairApp(box, home.host("mac"), { password, name: "Mac" });
    const code = "a code of this one time";
    await hub.write(endpoint.helper, settings, attribute.pairCode, code);
    const phone = await pairApp(box, home.host("phone"), { code, name: hostile });
    assert.equal((await home.host("phone").fetch(`${pageOf(box)}/v1/home/pair`, { json: { code } })).status, 401);

    assert.equal((await phone("PUT", "/v1/home", { json: house })).status, 204);
    await page.reload();
    await page.getByText("1 of 3 locked").waitFor();
    await page.getByText("1 jammed").waitFor();
    await page.getByRole("heading", { name: hostile }).first().waitFor();
    assert.deepEqual((await change(phone, "shed", 1)).json, { applied: 1 });
    assert.equal((await change(mac, "shed", 0)).status, 409);
    await shows(page, "2 of 3 locked");  // by its own polling

    // The contact opens while the loft is above 25 degrees.
    await hub.write(endpoint.comparison, settings, attribute.sourceA, "home:loft/state");
    await hub.write(endpoint.comparison, settings, attribute.offset, 2500);
    await hub.write(endpoint.comparison, settings, attribute.operator, 1);
    assert.equal(await hub.read(endpoint.comparison, "BooleanState", "stateValue"), true);
    for (const [degrees, closed] of [[26.5, false], [24, true]]) {
        await change(phone, "loft", degrees);
        await hub.becomes(endpoint.comparison, "BooleanState", "stateValue", closed);
    }

    await page.goto(`${pageOf(box)}/logs`);
    const line = `ui: the home from "${hostile}": 1 room, 4 accessories`;
    await shows(page, line);
    await page.goto(pageOf(box));
    await shows(page, line);

    // A pairing survives a restart and opens the page, until the app ends it.
    await box.restart();
    assert.equal((await change(phone, "shed", 0)).status, 409);
    assert.match((await phone("GET", "/v1/home/signin?next=/account", { follow: true })).text, /Change the password/);
    assert.equal((await phone("GET", "/v1/home/signin?next=//evil.example")).headers.get("Location"), "/");
    assert.equal((await phone("DELETE", "/v1/home/pair")).status, 204);
    assert.equal((await phone("PUT", "/v1/home", { json: house })).status, 401);
});

trial("a web hook presses its button, and guessing meets the limiter", async home => {
    const box = home.box();
    await box.start("-hooks", 1);
    const hub = await home.matter(box);
    const token = await hub.read(endpoint.hook, settings, attribute.hookToken);
    await hub.subscribe(endpoint.hook, "Switch");
    const call = async (host, token) => (await home.host(host).fetch(`${pageOf(box)}/hook/${token}`, { json: { rang: 1 } })).status;

    for (let i = 0; i < 5; i++) assert.equal(await call("stranger", `${token}${i}`), 404);
    assert.equal(await call("stranger", token), 429);
    assert.equal(await call("doorbell", token), 204);
    await hub.peer.heard({ endpoint: endpoint.hook, event: "shortRelease" });
    await box.logged(/hook 1: called/);
    assert.equal(box.process.lines.filter(line => line.includes("hook 1: called")).length, 1);
    assert.equal(box.process.lines.find(line => line.includes(token)), undefined);
});
