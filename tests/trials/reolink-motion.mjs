// A Reolink camera reports motion in three ways: by its webhook, by mail, and by its alarms.

import { setTimeout as sleep } from "node:timers/promises";

import { assert, trial } from "../trial.mjs";
import { assertKeptSecret, fakesToFail, forAll } from "../trial/driver.mjs";
import { hook, password, postMotion, startBox, uid } from "../trial/reolink.mjs";

const speed = 5;  // of the box's timers
const mailbox = "cam-0011223344556677";
const address = `${mailbox}@tarnwel.lan`;
const mailPassword = "another one";

// The camera never answers, since motion needs no answer.
async function startAsleep(home) {
    const account = { uid, address: home.host("shed").address, name: "Shed", password, hook, mail: mailbox };
    const { box, phone } = await startBox(home, account, { hurry: true, env: { TARNWEL_REOLINK_MAIL_PASSWORD: mailPassword } });
    return { box, motion: await (await phone.find("Shed", "motion-detected")).subscribe() };
}

trial("posts at 0 and 20 s give motion until 50 s; wrong ones give none", async home => {
    const { box, motion } = await startAsleep(home);
    const wake = JSON.stringify({ uid: uid.toLowerCase(), data: { event: "wake", reason: "pir" } });
    for (const [path, request, status, text] of [
        [`/reolink/${"0".repeat(32)}`, { body: wake }, 404, "404 page not found\n"],
        [`/reolink/${hook}/`, { body: wake }, 404, "404 page not found\n"],
        [`/x/../reolink/${hook}`, { body: wake }, 404, "404 page not found\n"],
        ["/reolink/", { body: wake }, 404, "404 page not found\n"],
        [`/reolink/${hook}`, {}, 405, "POST only\n"],
        [`/reolink/${hook}`, { body: wake.padEnd(65537) }, 413, "too long\n"],
        [`/reolink/${hook}`, { body: wake.padEnd(65537), headers: { "Transfer-Encoding": "chunked" } }, 413, "too long\n"],
        [`/reolink/${hook}`, { body: "wake" }, 400, "bad post\n"],
        [`/reolink/${hook}`, { body: wake.replace("abcd", "dcba") }, 400, "bad post\n"],
        [`/reolink/${hook}`, { body: '{"data": {"event": "test"}}'.padEnd(65536) }, 200, "OK"],
    ]) {
        const answer = await home.host("shed").fetch(`http://box:8751${path}`, request);
        assert.deepEqual([answer.status, answer.text], [status, text], `${path} ${request.body?.slice(0, 80)}`);
    }
    await box.logged(/reolink camera Shed: reolink: a webhook post from another camera$/);
    assert.deepEqual(motion.events, []);

    const seconds = () => (speed * performance.now()) / 1000;
    const first = seconds();
    assert.equal((await home.host("shed").fetch(`http://box:8751/reolink/${hook}`, { body: wake })).text, "OK");
    await sleep((1000 * (first + 20 - seconds())) / speed);
    const second = seconds();
    await postMotion(box);
    const inTime = seconds() < first + 30;  // on a very busy machine the first motion may be over
    await motion.becomes(false);
    await motion.event(false);
    assert(seconds() >= second + 30, `it ended ${seconds() - second} s after the second post`);
    if (inTime) assert.deepEqual(motion.events, [true, false]);
    await assertKeptSecret(box, hook);
});

trial("a mail gives motion only after a good login, and to a known mailbox", async home => {
    const { box, motion } = await startAsleep(home);
    // Gives the server's answers, except for its greetings and prompts.
    async function mail({ user = address, secret = mailPassword, mechanism = "LOGIN", to = address, text = "Alarm\r\n" }) {
        const login = user ? ["--user", `${user}:${secret}`, "--login-options", `AUTH=${mechanism}`] : [];
        const { stderr } = await home.host("shed").run(
            ["curl", "-sv", "--noproxy", "*", "smtp://box:2525", ...login, "--mail-from", address, "--mail-rcpt", to, "--upload-file", "-"],
            { input: `Subject: Motion\r\n\r\n${text}`, mayFail: true });
        return stderr.match(/(?<=^< )\d+ \d\.\d\.\d [^\r\n]*/gm).filter(answer => !answer.startsWith("221"));
    }
    for (const [what, last] of [
        [{ secret: "quilmer" }, "535 5.7.8 Authentication credentials invalid"],
        [{ user: "cam-0@tarnwel.lan", mechanism: "PLAIN" }, "535 5.7.8 Authentication credentials invalid"],
        [{ user: "" }, "530 5.7.0 Authentication required"],
        [{ user: "" }, "530 5.7.0 Authentication required"],
        [{ to: "cam-0@tarnwel.lan" }, "550 5.1.1 no such mailbox"],
        [{ to: `${mailbox}@example.com` }, "550 5.1.1 no such mailbox"],
        [{ text: `${"x".repeat(1022)}\r\n`.repeat(4096) }, "552 5.3.4 too big"],
    ]) {
        assert.equal((await mail(what)).at(-1), last, JSON.stringify(what).slice(0, 80));
    }
    assert.equal(box.process.lines.filter(line => line.includes("without a login")).length, 1);
    assert.deepEqual(motion.events, []);

    for (const mechanism of ["LOGIN", "PLAIN"]) {
        assert.deepEqual(await mail({ mechanism }), ["235 2.7.0 OK", "250 2.1.0 OK", "250 2.1.5 OK", "250 2.0.0 OK"]);
        await box.next(/reolink camera Shed: mailed of motion$/);
    }
    await motion.event(true);
    await assertKeptSecret(box, mailPassword);
});

trial("cameras that are kept awake come back from every failure", async home => {
    const cameras = await fakesToFail(home, "reolink", () => [JSON.stringify({ keepAliveMS: 1000 })]);
    await forAll(cameras, ({ fake, failure }) => fake.ask("fail", failure));
    const [first, ...others] = cameras.map(({ failure, host }) => ({ serial: failure, address: host.address, name: failure, password, keep_awake: true }));
    const { box, phone } = await startBox(home, first, { others, hurry: true });
    const fault = await phone.find(first.name, "status-fault");
    await fault.becomes(1);

    await forAll(cameras, async ({ fake, failure }) => {
        await box.logged(new RegExp(`reolink ${failure}: kept awake for motion, but: .+; trying again$`));
        await fake.ask("heal");
        await box.logged(new RegExp(`reolink ${failure}: kept awake, listening for motion$`));
    });
    await fault.becomes(0);
    const motion = await (await phone.find(first.name, "motion-detected")).subscribe();
    await cameras[0].fake.ask("alarm", "none", "people");
    await motion.event(true);
});
