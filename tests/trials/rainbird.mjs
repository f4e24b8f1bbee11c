// Rain Bird controllers, added by the command and by the card, as an independent HomeKit controller sees them.

import { assert, trial } from "../trial.mjs";
import { addByCard, assertIdsStay, assertKeptSecret, received, visit } from "../trial/driver.mjs";
import { startController } from "../trial/rainbird.mjs";

trial("it is added both ways, and keeps its ids and run times", async home => {
    const [lawn, beds] = await Promise.all([
        startController(home, "Lawn", { replies: { "4C": "CC0E1E0F1977EA000000010064025803" } }),
        startController(home, "Beds", { serial: "0000000000000000", zones: [1, 2, 9, 32] }),  // a controller without one
    ]);
    const box = home.box();
    const { password, cert_sha256 } = lawn.account;
    const rainbird = (typed, ...words) => box.command(["rainbird", ...words, "-addr", lawn.host.address], { input: `${typed}\n` });
    await assert.rejects(rainbird("wrong", "add"), /is the password right\?/);
    assert.equal((await rainbird(password, "probe")).stdout.replace(/^.*password: \n?/, ""), [
        "Model:       ESP-TM2 (0005, protocol 2.9)", "Firmware:    1.77.300", "Serial:      0123456789ABCDEF", "Zones:       [1 2 3 4]",
        "Supports:    4B 42 4C 3B 0B", "Transport:   https", `Certificate: ${cert_sha256}`,
        "Watering:    on; rain sensor dry; delay 0 days", "Running:     zone 3, 600 s left", "",
    ].join("\n"));
    assert.match((await rainbird(password, "add", "-name", "Lawn")).stdout, /Saved Rain Bird 0123456789ABCDEF in .*, showing every zone/);
    assert.deepEqual([...new Set(await received(lawn.fake, "handshake"))], ["TLSv1"]);
    assert(!(await received(lawn.fake, "connected")).includes(80));

    await box.start("-bridge");
    await beds.fake.ask("fail", "refuse", 443);
    const card = await visit(box, "/add/rainbird");
    const typed = { addr: beds.host.address, password };
    for (const [state, wrong, error] of [
        ...["?", "#", "@", "\\", "\x01", "/"].map(sign => [{}, { addr: `beds${sign}lawn` }, /^type the controller's address/]),
        [{}, { addr: "box" }, /^no Rain Bird answered/],
        [{}, { password: "wrong" }, /^the controller refused the password/],
        [{ status: 403 }, {}, /^the controller refused the password/],
        [{ status: 200, error: -32002 }, {}, /^the controller is busy/],
    ]) {
        await beds.set(state);
        assert.match((await card.submit({ ...typed, ...wrong })).error, error);
    }
    await beds.set({ error: 0 });
    const added = await addByCard(box, "rainbird", typed, { name: "Beds", zones: ["Zone 2", "Zone 32"] });
    assert.match(added.text, /Beds, zone 2 .*Beds, zone 32/);

    const { cert_sha256: _, ...plain } = beds.account;
    const macOf = ({ host }) => `02:77:00:00:00:${Number(host.address.split(".")[3]).toString(16).padStart(2, "0")}`;
    assert.deepEqual(box.load("bridge/accounts.json").rainbird, [
        { ...lawn.account, mac: macOf(lawn) },
        { ...plain, serial: `${plain.serial}-${macOf(beds)}`, mac: macOf(beds), scheme: "http", show_zones: [2, 32] },
    ]);

    await box.restart();
    const phone = await home.homekit(box);
    const { services } = (await phone.accessories()).find(({ name }) => name === "Beds");
    assert.deepEqual(services.slice(1).map(({ type, name }) => `${type} ${name}`), ["CF Beds", "D0 Zone 2", "D0 Zone 32"]);
    assert.deepEqual(services[1].linked, [services[2].iid, services[3].iid]);
    await (await phone.find("Lawn", "remaining-duration", "Zone 3")).becomes(600);
    const duration = await phone.find("Beds", "set-duration", "Zone 32");
    await duration.write(900);
    await assertKeptSecret(box, password, "/add/rainbird");
    await assertIdsStay(box, phone, { label: `Rain Bird Lawn at ${lawn.host.address}`, gone: ["Lawn"] });
    assert.equal(await duration.read(), 900);
});
