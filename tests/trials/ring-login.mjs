// Signing in to Ring, by command and on the page.

import { assert, trial } from "../trial.mjs";
import { assertKeptSecret, received } from "../trial/driver.mjs";
import { shows, signedInBrowser } from "../trial/page.mjs";
import { camera, code, email, hubDevice, panel, password, startRing } from "../trial/ring.mjs";

const wrongCode = "111111";
const listing = { doorbots: [camera(11, "Door")], stickup_cams: [camera(12, "Yard", { battery_life: "87", led_status: "off" })] };
const devices = [panel, hubDevice("Window", "sensor.contact"), hubDevice("Keypad", "security-keypad")];

const savedAccount = box => box.load("bridge/accounts.json").ring[0];

// The file contains the latest token and the installation's id, but neither the password nor the code.
async function assertSignedIn(box, fake) {
    const account = savedAccount(box);
    assert.equal(account.refresh_token, (await received(fake, "granted")).at(-1));
    const ids = (await received(fake, "request")).filter(({ method }) => method !== "WS").map(({ headers }) => headers.hardware_id);
    assert.equal(ids.at(-1), account.hardware_id);
    assert.doesNotMatch(JSON.stringify(account), new RegExp(`${password}|${code}|secret-access`));
    return ids;
}

trial("by command, with a second try at the code", async home => {
    const { fake, secrets } = await startRing(home, { listing, devices, lifetime: 60 });  // a grant for every request
    const box = home.box();
    const login = (...lines) => box.command(["ring", "login", "-email", email], { input: `${lines.join("\n")}\n`, mayFail: true });

    const refused = await login("wrong");
    assert.match(refused.stderr, /ring: HTTP 401 access_denied invalid user credentials/);
    const unlucky = await login(password, wrongCode, wrongCode, wrongCode, code);
    assert.match(unlucky.stderr, /ring: wrong verification code/);
    assert.equal((await box.command(["ring", "list"])).stdout, "");

    const done = await login(password, wrongCode, code);
    const items = ["camera          Door", "camera          Yard", "contact         Window", "light           Yard Light", "security-panel  Alarm"]
        .map(line => `  ${line}\n`).join("");
    assert.match(done.stdout, /Enter the code sent to \+1xxxxxxxx42 by sms\.\n.*That code was wrong\.\n.*Logged in\.\n/s);
    assert(done.stdout.endsWith(`${items}saved 5 Ring accessories; restart tarnwel-server -bridge to show them in Home\n`), done.stdout);
    assert.deepEqual([refused.status, unlucky.status, done.status], [1, 1, 0]);
    assert((await received(fake, "granted")).length > 2);
    await assertSignedIn(box, fake);
    assert.deepEqual(savedAccount(box).items.slice(0, 2).map(({ doorbell, battery }) => [doorbell, battery]), [[true, false], [undefined, true]]);
    assert.equal((await box.command(["ring", "list"])).stdout, `${email}\n${items}`);
    for (const secret of secrets) assert(!JSON.stringify([refused, unlucky, done]).includes(secret), secret);

    await fake.ask("revoke");
    await assert.rejects(box.command(["ring", "devices"]), /ring: not logged in; run tarnwel-server ring login/);
});

trial("with an exported token, which is saved even if the devices can't be listed", async home => {
    const { fake, account } = await startRing(home, { listing });
    const { refresh_token: rt, hardware_id: hid } = account();
    const box = home.box();
    await fake.ask("answer", "ring_devices", 503, 1, "later");
    const { stdout, stderr } = await box.command(["ring", "login", "-token"], { input: `${btoa(JSON.stringify({ rt, hid }))}\n`, mayFail: true });
    assert.match(stdout, /Logged in to Ring as ann@example.com with the refresh token\./);
    assert.match(stderr, /ring: HTTP 503 later/);

    assert.match((await box.command(["ring", "devices"])).stdout, /saved 3 Ring accessories/);
    assert.deepEqual([...new Set(await assertSignedIn(box, fake))], [hid]);
});

trial("by the card, in a browser", async home => {
    const { fake, secrets } = await startRing(home, { listing, devices, lifetime: 60 });
    const box = home.box();
    await box.start("-bridge");
    const page = await signedInBrowser(box, "/add/ring");
    async function enter(fields, answer) {
        for (const [label, text] of Object.entries(fields)) await page.getByLabel(label).fill(text);
        await page.keyboard.press("Enter");
        await shows(page, answer);
        for (const secret of secrets) assert(!(await page.content()).includes(secret), `${secret} with "${answer}"`);
    }

    await enter({ Email: email, Password: "wrong" }, "Ring refused the email or password");
    await enter({ Email: email, Password: password }, "Enter the code sent to +1xxxxxxxx42 by sms.");
    await enter({ "Verification code": wrongCode }, "that code isn't right; check it and try again");
    await enter({ "Verification code": code }, "Alarm (security-panel)");
    const [, ...sincePassword] = await assertSignedIn(box, fake);
    assert.equal(new Set(sincePassword).size, 1);
    for (const secret of secrets) await assertKeptSecret(box, secret);
});
