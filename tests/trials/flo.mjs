// Moen Flo's shutoffs and detectors, controlled by an independent HomeKit controller.

import { assert, trial } from "../trial.mjs";
import { addByCard, assertKeptSecret, layouts, received } from "../trial/driver.mjs";
import { detector, login, shutoff, startFlo } from "../trial/flo.mjs";

const add = (box, password, ...more) => box.command(["flo", "add", "-email", login.email, ...more], { input: `${password}\n` });

trial("an account is added, keeps what can't be read, and its valve does what was allowed", async home => {
    const { fake } = await startFlo(home, [shutoff, detector, { id: "x1", nickname: "Tap", deviceType: "faucet" }], { legacy: true });
    const box = home.box();
    await assert.rejects(add(box, "wrong"), /Moen Flo refused the email or password/);
    assert((await add(box, login.password)).stdout.endsWith([
        "shutoff Main: flo_device_075_v2, online", "detector Cellar: puck_v1, online", "skipped Tap (faucet): not a Flo device this helper knows",
        "saved 2 Flo devices (shutoff valve: close-only); restart tarnwel-server -bridge to show them in Home\n",
    ].join("\n")));

    await box.start("-bridge");
    const phone = await home.homekit(box);
    const [active, inUse] = [await phone.find("Main", "active"), await phone.find("Main", "in-use")];
    await active.becomes(1);
    await (await phone.find("Cellar", "68")).becomes(55);
    const readings = [["Main", "11"], ["Cellar", "11"], ["Cellar", "10"], ["Main", "70"], ["Cellar", "70"]];
    assert.deepEqual(await Promise.all(readings.map(async where => (await phone.find(...where)).read())), [20, 15, 43, 0, 0]);
    await active.write(0);
    await fake.heard({ valve: "closed", id: "s1" });
    await assert.rejects(active.write(1), { status: -70404 });
    await active.becomes(0);
    assert.equal(await inUse.read(), 1);  // it is still closing
    const expected = await layouts(phone);

    await fake.ask("answer", "/devices/d1", 200, "always");
    const { text } = await addByCard(box, "flo", { email: "ANN@example.com", password: login.password, valve: "control" });
    assert.match(text, /Main \(Smart Water Shutoff\) Cellar \(Water Detector\)/);
    assert.match(text, /skipped device d1: /);
    await fake.ask("resume");
    assert.match((await box.command(["flo", "list"])).stdout, /^ANN@example.com \(valve control\)\n {2}Main {2}shutoff {2}flo_device_075_v2 {2}s1\n {2}Cellar /);
    await assertKeptSecret(box, login.password);
    await box.restart();
    assert.deepEqual(await layouts(phone), expected);
    assert.deepEqual(await received(fake, "valve"), ["closed"]);

    // Home was told that both writes succeeded, so the stop must not lose the second one.
    await inUse.becomes(0);
    await fake.ask("delay", "/devices/s1", 2);
    await active.write(1);
    await fake.heard({ valve: "open" });
    await active.write(0);
    await box.stop();
    assert.deepEqual(await received(fake, "valve"), ["closed", "open", "closed"]);
});

trial("five devices share one renewal, and a refused password is not tried again", async home => {
    const devices = [1, 2, 3, 4, 5].map(n => ({ ...detector, id: `d${n}`, nickname: `Room ${n}` }));
    const { fake, account } = await startFlo(home, devices);
    const box = home.box({ hurry: true });
    box.save("bridge/accounts.json", { flo: [account] });
    const round = async () => {
        for (const _ of devices) await fake.heard({ read: Boolean });
    };
    await fake.ask("delay", "/oauth2/token", 0.3);
    await box.start("-bridge");
    await round();
    const [token, ...more] = await received(fake, "issued");
    assert.deepEqual([await received(fake, "by"), more], [["refresh"], []]);
    const { session } = box.load("bridge/accounts.json").flo[0];
    assert.deepEqual([session.token, session.refresh], [token, "saved-refresh"]);

    await fake.ask("expire");  // earlier than announced
    await box.restart();
    await round();
    assert.deepEqual(await received(fake, "by"), ["refresh", "refresh"]);

    await fake.ask("password", "changed");
    await box.restart();
    await box.logged(/Flo Room 1: 3 polls failed/);
    assert.equal((await received(fake, "request")).filter(({ text }) => text.includes(login.password)).length, 1);
});
