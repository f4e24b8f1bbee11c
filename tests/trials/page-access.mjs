// Who gets into the web page, tried with curl from other hosts, by name and over plain HTTP.

import { readFileSync } from "node:fs";
import { join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { pageOf, password, setupCode, signIn } from "../trial/page.mjs";

// What a stranger gets at each route once there is a password. "…" stands for the path itself.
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

    const secure = await home.host("tablet").fetch("https://box:8750/login", { form: { password } });
    assert.match(secure.headers.get("Set-Cookie"), /^tarnwel_session_8750=.*HttpOnly; Secure; SameSite=Strict/);

    await box.restart();
    assert.equal(await ask("/settings"), "200");
    await box.command(["ui", "reset"]);
    assert.equal(await ask("/settings"), "303 /setup");
    await signIn(box, home.host("phone"));
    assert.equal(await ask("/settings"), "303 /login?next=%2Fsettings");
});

trial("the sixth wrong code, password or hook token meets the limiter, which spares others", async home => {
    const box = await started(home, "-hooks", "1");
    const fiveTimes = ask => Promise.all(Array.from({ length: 5 }, ask));
    const post = (host, path, form) => home.host(host).fetch(pageOf(box) + path, { form });

    const setup = code => post("stranger", "/setup", { code, password, confirm: password });
    for (const { text } of await fiveTimes(() => setup("AAAA-AAAA-AAAA"))) assert.match(text, /the setup code\./);
    assert.match((await setup(await setupCode(box))).text, /Too many wrong codes\. Try again in 1\d minutes/);
    await signIn(box, home.host("laptop"));

    // All at once: those that are still being checked count.
    const guesses = await Promise.all(Array.from({ length: 9 }, () => post("guest", "/login", { password: "guess" })));
    assert.equal(guesses.filter(({ text }) => /Too many wrong passwords/.test(text)).length, 4);
    assert.match((await post("guest", "/login", { password })).text, /Too many wrong passwords/);

    const hook = () => post("laptop", "/hook/0123456789abcdef", {});
    assert.deepEqual((await fiveTimes(hook)).map(outcome), Array(5).fill("404"));
    const sixth = await hook();
    assert.equal(sixth.status, 429);
    assert(Number(sixth.headers.get("Retry-After")) > 600);
    await signIn(box, home.host("laptop"));
});

trial("large uploads of strangers stay out of memory, and an app's nonsense is refused", async home => {
    const box = await started(home);
    const [laptop, stranger] = [home.host("laptop"), home.host("stranger")];
    await signIn(box, laptop);

    const status = () => readFileSync(`/proc/${box.process.pid}/status`, "utf8");
    const peakKiB = () => Number(status().match(/^Name:\s*tarnwel-server[^]*VmHWM:\s*(\d+)/)[1]);
    const large = join(home.folder, "large");
    await stranger.run(["truncate", "--size", "30M", large]);
    const before = peakKiB();
    // Without "Expect" curl doesn't ask first. It may be cut off before it has read the answer.
    const upload = route => stranger.run([
        "curl", "--silent", "--noproxy", "*", "--output", "/dev/null", "--write-out", "%{http_code}", "--header", "Expect:",
        "--request", route.split(" ")[0], "--upload-file", large, pageOf(box) + route.split(" ")[1],
    ], { mayFail: true });
    const targets = ["POST /snapshot/restore", "PUT /v1/home", "POST /v1/home/pair", "POST /login"];
    const answers = await Promise.all([...targets, ...targets].map(upload));
    answers.forEach(({ stdout }, i) => assert([["303", "401", "413", "200"][i % 4], "000"].includes(stdout), stdout));
    assert(peakKiB() - before < 30 << 10, `it grew by ${peakKiB() - before} KiB`);

    const { token } = (await laptop.fetch(`${pageOf(box)}/v1/home/pair`, { json: { password, name: "phone" } })).json;
    const headers = { Authorization: `Bearer ${token}` };
    const nested = await laptop.fetch(`${pageOf(box)}/v1/home`, { method: "PUT", headers, body: "[".repeat(2 << 20) });
    assert.equal(nested.status, 400);
});
