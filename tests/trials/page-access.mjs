// Access rules of the web page, tried with curl from other hosts, by name and over plain HTTP.

import { assert, trial } from "../trial.mjs";
import { pageOf, password, signIn } from "../trial/page.mjs";

// A stranger's answer from each route once there is a password. "…" stands for the path itself.
const routes = {
    "200": ["GET /healthz", "GET /login", "GET /static/app.css", "GET /static/htmx.min.js"],
    "303 /": ["GET /setup", "POST /setup"],
    "303 /login?next=…": [
        "GET /wizard", "GET /settings", "GET /files/doorwatch.json", "GET /logs", "GET /logs.txt", "GET /pair",
        "GET /home", "GET /devices", "GET /device/a", "GET /camera/0", "GET /add", "GET /add/mqtt",
        "GET /account", "GET /snapshot",
    ],
    "303 /login": [
        "GET /", "GET /part/dashboard", "GET /part/logs", "GET /part/paired", "GET /part/home",
        "GET /part/discovered", "GET /part/restart",
        "POST /logout", "POST /timers/1/cancel", "POST /drivers/restart", "POST /wizard", "POST /settings",
        "POST /files/doorwatch.json", "POST /pair/matter", "POST /home/forget", "POST /home/apps/a/unpair",
        "POST /device/a", "POST /device/a/camera/read", "POST /device/a/camera", "POST /camera/0/read",
        "POST /camera/0", "POST /camera/0/ptz/look", "POST /add/mqtt", "POST /discover", "POST /update/check",
        "POST /update", "POST /restart", "POST /account", "POST /snapshot/download", "POST /snapshot/restore",
        "POST /snapshot/cancel",
    ],
    "303 /login?next=%2F": ["GET /v1/home/signin"],
    "401": ["DELETE /v1/home/pair", "PUT /v1/home", "POST /v1/home/changes"],
    "404": ["POST /hook/0123456789abcdef", "GET /ui.json", "GET /static/../ui.json"],
    "405": ["DELETE /settings", "GET /restart"],
};

const outcome = ({ status, headers }) => [status, headers.get("Location")].filter(Boolean).join(" ");

async function started(home, ...options) {
    const box = home.box();
    await box.start(...options);
    return box;
}

trial("no route opens without a session or token", async home => {
    const box = await started(home, "-hooks", "1");
    await signIn(box, home.host("laptop"));
    const stranger = home.host("stranger");

    const [got, want] = [{}, {}];
    for (const [answer, list] of Object.entries(routes)) {
        await Promise.all(list.map(async route => {
            const [method, path] = route.split(" ");
            want[route] = answer.replace("…", encodeURIComponent(path));
            got[route] = outcome(await stranger.fetch(pageOf(box) + path, { method }));
        }));
    }
    assert.deepEqual(got, want);
});

trial("a session serves only its own site, outlasts a restart and ends with a reset", async home => {
    const box = await started(home);
    const laptop = home.host("laptop");
    const ask = async (path, options) => outcome(await laptop.fetch(pageOf(box) + path, options));
    assert.equal(await ask("/"), "303 /setup");
    await signIn(box, laptop);

    const form = { step: "finish" };
    for (const [headers, want] of [
        [{ "Sec-Fetch-Site": "cross-site" }, "403"],
        [{ "Sec-Fetch-Site": "same-site" }, "403"],
        [{ Origin: "http://box:8080" }, "403"],
        [{ Origin: "null" }, "403"],
        [{ Origin: pageOf(box) }, "303 /"],
    ]) {
        assert.equal(await ask("/wizard", { form, headers }), want, JSON.stringify(headers));
    }
    assert.equal(await ask("/login", { form: { password, next: "//evil.example" } }), "303 /");

    const tablet = home.host("tablet");
    const secure = await tablet.fetch("https://box:8750/login", { form: { password } });
    assert.match(secure.headers.get("Set-Cookie"), /HttpOnly; Secure; SameSite=Strict/);
    await signIn(box, tablet);
    for (const scheme of ["http", "https"]) assert.equal(outcome(await tablet.fetch(`${scheme}://box:8750/settings`)), "200", scheme);

    await box.restart();
    assert.equal(await ask("/settings"), "200");
    await box.command(["ui", "reset"]);
    assert.equal(await ask("/settings"), "303 /setup");
    await signIn(box, home.host("phone"));
    assert.equal(await ask("/settings"), "303 /login?next=%2Fsettings");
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
