// Strangers guess the web page's secrets and send too much data, with curl from other hosts.

import { readFileSync } from "node:fs";

import { assert, trial } from "../trial.mjs";
import { pageOf, password, setupCode, signIn } from "../trial/page.mjs";

trial("the sixth wrong code, password or hook token meets the limiter, which spares others", async home => {
    const box = home.box();
    await box.start("-hooks", "1");
    const fiveTimes = ask => Promise.all(Array.from({ length: 5 }, ask));
    const post = (host, path, form) => home.host(host).fetch(pageOf(box) + path, { form });

    const setup = code => post("stranger", "/setup", { code, password, confirm: password });
    for (const { text } of await fiveTimes(() => setup("AAAA-AAAA-AAAA"))) assert.match(text, /the setup code\./);
    assert.match((await setup(await setupCode(box))).text, /Too many wrong codes\. Try again in 1\d minutes/);
    await signIn(box, home.host("laptop"));

    // Only a few passwords from one device are checked at a time; other requests must try again later.
    const guess = () => post("guest", "/login", { password: "guess" });
    await Promise.all(Array.from({ length: 9 }, guess));
    for (let more = 0; more < 4; more++) await guess();
    assert.match((await post("guest", "/login", { password })).text, /Too many wrong passwords/);
    assert.equal(box.process.lines.filter(line => line.includes("wrong password from")).length, 5);

    const hook = () => post("laptop", "/hook/0123456789abcdef", {});
    assert.deepEqual((await fiveTimes(hook)).map(({ status }) => status), Array(5).fill(404));
    const sixth = await hook();
    assert.equal(sixth.status, 429);
    assert(Number(sixth.headers.get("Retry-After")) > 600);
    await signIn(box, home.host("laptop"));
});

trial("strangers get nowhere, and their uploads take no memory", async home => {
    const box = home.box();
    await box.start();
    const stranger = home.host("stranger");
    const ask = (method, path, options) => stranger.fetch(pageOf(box) + path, { method, ...options });
    assert.equal((await ask("POST", "/v1/home/pair", { json: { password } })).status, 409);
    await signIn(box, home.host("laptop"));

    const peak = () => Number(readFileSync(`/proc/${box.process.pid}/status`, "utf8").match(/^Name:\s*tarnwel-server.*VmHWM:\s*(\d+)/s)[1]) * 1024;
    const before = peak();
    const upload = { body: Buffer.alloc(30 << 20), headers: { Expect: "" } };  // sent without waiting for permission
    const refusals = [
        ["POST", "/snapshot/restore", 303],
        ["PUT", "/v1/home", 401],
        ["POST", "/v1/home/changes", 401],
        ["DELETE", "/v1/home/pair", 401],
        ["POST", "/v1/home/pair", 413],
        ["POST", "/hook/none", 404],
        ["POST", "/login", 200],
    ];
    const answers = await Promise.all(refusals.map(([method, path]) => ask(method, path, upload)));
    assert.deepEqual(answers.map(({ status }) => status), refusals.map(row => row[2]));
    assert(peak() - before < 10 << 20, `grew by ${peak() - before} octets`);

    const { token } = (await ask("POST", "/v1/home/pair", { json: { password } })).json;
    const nested = size => ask("PUT", "/v1/home", { headers: { Authorization: `Bearer ${token}` }, body: "[".repeat(size) });
    assert.equal((await nested(2 << 20)).status, 400);
    assert.deepEqual((await nested((2 << 20) + 1)).json, { error: "over 2097152 bytes" });

    const fromElsewhere = { json: { password }, headers: { "Sec-Fetch-Site": "cross-site" } };
    assert.equal((await ask("POST", "/v1/home/pair", fromElsewhere)).status, 403);
    const pair = json => home.host("guest").fetch(`${pageOf(box)}/v1/home/pair`, { json });
    for (let i = 0; i < 5; i++) assert.equal((await pair({ code: "guessed" })).status, 401);
    assert.equal((await pair({ password })).status, 429);
});
