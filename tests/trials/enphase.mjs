// Enphase gateways, as an independent HomeKit controller sees them.

import { assert, trial } from "../trial.mjs";
import { addByCard, assertIdsStay, assertKeptSecret, received, visit } from "../trial/driver.mjs";
import { login, startEnlighten, startGateway } from "../trial/enphase.mjs";

const lightOf = (phone, name, sensor = "Production") => phone.find(name, "6B", `${name} ${sensor}`);

trial("gateways of both generations are added, and their watts arrive as light", async home => {
    const [cloud, old, roof] = await Promise.all([
        startEnlighten(home), startGateway(home, "Old", { firmware: "R3.17.3", metered: false }), startGateway(home, "Roof", { firmware: "D8.3.5433" }),
    ]);
    const box = home.box({ hurry: true });
    const add = (host, password) => box.command(["enphase", "add", "-host", host, ...(password ? ["-email", login.email] : [])], { input: `${password}\n` });
    await Promise.all([
        assert.rejects(add("box"), /no Enphase gateway answers at box/),
        assert.rejects(add("roof"), /the gateway runs firmware D8.3.5433, which needs your Enlighten email and password/),
        assert.rejects(add("roof", "wrong"), /Enlighten sign-in refused \(HTTP 401\); check the email and password/),
        ...["old?", "old#", "a@old", "old\\", "old\x01"].map(host => assert.rejects(add(host), /isn't an IP address/)),
    ]);
    const { serial } = old.account;
    assert((await add("old", login.password)).stdout.endsWith(`saved Enphase ${serial} at old; restart tarnwel-server -bridge to show it in Home\n`));
    assert.deepEqual(await received(old.fake, "request"), ["http:/info.xml", "http:/production.json", "http:/api/v1/production"]);

    await box.start("-bridge");
    assert.match((await addByCard(box, "enphase", { host: roof.host.address, name: "Roof", ...login })).text, /Roof \(solar gateway\)/);
    assert.match((await visit(box, "/add/enphase")).text, /Already set up: 2 solar gateways/);
    const [token] = await received(cloud, "issued");
    assert.deepEqual(box.load("bridge/accounts.json").enphase, [{ serial, host: "old", firmware: "R3.17.3" }, { ...roof.account, token }]);
    assert.equal((await box.command(["enphase", "list"])).stdout,
        `Enphase ${serial}  old  enphase:${serial}\nRoof  ${roof.host.address}  enphase:${roof.account.serial}\n`);

    await box.restart();
    const phone = await home.homekit(box);
    const sensors = (await phone.accessories()).slice(-2).map(({ services }) => services.map(({ type }) => type).join(" "));
    assert.deepEqual(sensors, ["3E 84 80", "3E 84 84 80"]);
    const [solar, made, used] = [await lightOf(phone, "Solar"), await lightOf(phone, "Roof"), await lightOf(phone, "Roof", "Consumption")];
    const producing = await phone.find("Solar", "6A");
    await Promise.all([solar.becomes(1234), made.becomes(1234), used.becomes(567), producing.becomes(1)]);
    await (await phone.find("Roof", "E863F10C-079E-48FF-8F27-9C2605A29F52")).becomes(9000.25);
    for (const one of [solar, made, used, producing]) await one.subscribe();
    await old.fake.ask("watts", -5);
    await roof.fake.ask("watts", 250000, -5);
    await Promise.all([solar.event(0.0001), producing.event(0), made.event(100000), used.event(0.0001)]);

    await assertKeptSecret(box, "word=1", "/add/enphase");
    await assertIdsStay(box, phone, { label: `Enphase ${serial} (solar gateway)`, gone: ["Solar"] });
});

trial("a token is renewed in its last week and when it is refused, and goes to no other certificate", async home => {
    const [cloud, ...gateways] = await Promise.all([
        startEnlighten(home), ...Object.entries({ Eight: 8, Six: 6, Revoked: 300, Swapped: 300 }).map(([name, days]) => startGateway(home, name, { days })),
    ]);
    const [eight, six, revoked, swapped] = gateways;
    await revoked.fake.ask("revoke", revoked.account.token);
    await swapped.fake.ask("certificate");
    const box = home.box();
    box.save("bridge/accounts.json", { enphase: gateways.map(({ account }) => account) });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    for (const name of ["Eight", "Six", "Revoked"]) await (await lightOf(phone, name)).becomes(1234);
    await (await phone.find("Swapped", "77", "Swapped Producing")).becomes(1);

    await cloud.ask("wait", 0);
    const issuedFor = ({ account }) => cloud.messages.filter(({ serial }) => serial === account.serial).map(({ issued }) => issued);
    assert.deepEqual(gateways.map(gateway => issuedFor(gateway).length), [0, 1, 1, 0]);
    const tokens = [eight.account.token, ...issuedFor(six), ...issuedFor(revoked), swapped.account.token];
    assert.deepEqual(box.load("bridge/accounts.json").enphase.map(({ token }) => token), tokens);
    assert.deepEqual(await received(six.fake, "token"), issuedFor(six));
    assert.deepEqual(await received(swapped.fake, "request"), []);
    await addByCard(box, "enphase", { host: swapped.host.address, ...login });
    await (await lightOf(phone, "Swapped")).becomes(1234);

    box.save("bridge/accounts.json", { enphase: [six.account] });
    await cloud.ask("fail", "refuse");
    await box.restart();
    await (await lightOf(phone, "Six")).becomes(1234);  // with the old token
});
