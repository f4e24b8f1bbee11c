// Samsung televisions, controlled by an independent HomeKit controller.

import { assert, eventually, trial } from "../trial.mjs";
import {
    addByCard, assertIdsStay, assertKeptSecret, fakesToFail, forAll, noResponse, received, visit,
} from "../trial/driver.mjs";

const macOf = number => `8c:79:f5:00:00:0${number}`;
const token = "73918264";  // the fakes'
const channel = "/api/v2/channels/samsung.remote.control?name=VGFybndlbCBIZWxwZXI%3D";

trial("it is added both ways, obeys, keeps its token to itself, and keeps its ids", async home => {
    const box = home.box();
    const [attic, den] = [home.host("attic"), home.host("den")];
    await attic.fake("samsungtv", macOf(1));
    const fake = await den.fake("samsungtv", macOf(2));
    await fake.ask("set", `{"token": ${token}, "forgets": true}`);  // a number, and asks at each connection
    const add = (name, host, mac) => box.host.run([box.program, "samsungtv", "add", "-dir", box.dir, "-name", name, host.address, mac]);
    assert.equal((await add("Attic", attic, macOf(1))).stdout, "saved Attic; choose Allow on the TV if it asks\n");
    assert.equal(box.load("bridge/accounts.json").samsungtv[0].token, token);

    await box.start("-bridge");
    const typed = { name: "Den", ip: den.address, mac: macOf(2) };
    await fake.ask("fail", "refuse");
    assert.match((await addByCard(box, "samsungtv", typed)).text, /it will ask to allow the Tarnwel Helper/);
    await fake.ask("heal");
    await fake.ask("set", '{"allows": false}');
    assert.match((await (await visit(box, "/add/samsungtv")).submit(typed)).error, /the TV didn't allow the helper/);
    await fake.ask("set", '{"allows": true}');
    await box.restart();

    const phone = await home.homekit(box);
    const [active, input, key] = await Promise.all(["active", "active-identifier", "remote-key"].map(kind => phone.find("Den", kind, "television")));
    const [mute, step] = await Promise.all(["mute", "volume-selector"].map(kind => phone.find("Den", kind)));
    await key.write(8);
    await fake.heard({
        message: '{"method":"ms.remote.control","params":{"Cmd":"Click","DataOfCmd":"KEY_ENTER","Option":"false","TypeOfRemote":"SendRemoteKey"}}',
    });
    for (const [characteristic, value] of [[input, 1], [mute, true], [step, 1], [active, 0]]) await characteristic.write(value);
    await fake.heard({ key: "KEY_POWER" });
    await active.write(0);  // the power key would now turn it on
    await active.write(1);
    await eventually(async () => (await received(fake, "wakeUp")).length >= 3);
    assert.deepEqual(await received(fake, "key"), ["KEY_ENTER", "KEY_TV", "KEY_MUTE", "KEY_VOLDOWN", "KEY_POWER"]);
    assert.deepEqual(await received(fake, "channel"), [channel, channel]);  // the first was refused
    assert.deepEqual(box.load("bridge/accounts.json").samsungtv.map(tv => tv.token), [token, token]);

    await assertIdsStay(box, phone, { label: "Attic", gone: ["Attic"] });
    await active.becomes(1);

    await fake.ask("renew");
    await assert.rejects(key.write(8), noResponse);
    await box.logged(/samsungtv Den: KEY_ENTER: .*certificate changed/);
    assert.equal((await received(fake, "channel")).length, 2);
    await assertKeptSecret(box, token, "/add/samsungtv");

    const hall = home.host("hall");
    const moved = await hall.fake("samsungtv", macOf(2));
    await add("Den", hall, macOf(2));
    await key.write(8);
    await moved.heard({ key: "KEY_ENTER" });
    await moved.ask("set", '{"power": "standby"}');
    await active.becomes(0);
});

trial("a TV that fails reads as off, fails its keys, and heals", async home => {
    const box = home.box({ hurry: true });
    const failing = await fakesToFail(home, "samsungtv", ({ number }) => [macOf(number)]);
    const samsungtv = failing.map(({ failure, host, number }) => ({ name: failure, ip: host.address, mac: macOf(number), token }));
    box.save("bridge/accounts.json", { samsungtv });
    await box.start("-bridge");
    const phone = await home.homekit(box);

    await forAll(failing, async ({ failure, fake }) => {
        const [active, key] = await Promise.all(["active", "remote-key"].map(kind => phone.find(failure, kind, "television")));
        await active.becomes(1);
        await active.subscribe();
        await fake.ask("fail", failure);
        await assert.rejects(key.write(8), noResponse);
        await active.becomes(0);
        await fake.ask("heal");
        await active.event(1);
        await key.write(9);
        await fake.heard({ key: "KEY_RETURN" });
    });
    await assertKeptSecret(box, token);
});
