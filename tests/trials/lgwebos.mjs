// LG televisions, controlled by an independent HomeKit controller.

import { assert, eventually, trial } from "../trial.mjs";
import {
    addByCard, assertIdsStay, assertKeptSecret, fakesToFail, forAll, noResponse, received, visit,
} from "../trial/driver.mjs";

const mac = "a8:23:fe:01:02:03";
const macOf = number => `a8:23:fe:00:00:0${number}`;
const idOf = address => address.replaceAll(":", "");
const keyOf = address => `key-of-${idOf(address)}`;
const record = (name, host, address) => ({ id: idOf(address), name, ip: host.address, mac: address, client_key: keyOf(address) });

const keysSent = async fake => (await received(fake, "registration")).map(payload => payload["client-key"]);
const isSaved = (box, text) => JSON.stringify(box.load("bridge/accounts.json")).includes(text);

trial("it is paired both ways, obeys, tells of changes, and keeps its ids", async home => {
    const box = home.box();
    const [attic, den] = [home.host("attic"), home.host("den")];
    const old = await attic.fake("lgwebos", macOf(1));
    await den.run(["ip", "link", "set", "eth0", "address", mac]);
    const fake = await den.fake("lgwebos", mac);
    await old.ask("fail", "refuse", 3001);
    await box.command(["lgwebos", "add", "-ip", attic.address, "-mac", macOf(1), "-name", "Attic"]);
    await old.heard({ registration: Boolean, port: 3000 });

    await box.start("-bridge");
    await old.heard({ registration: { "client-key": keyOf(macOf(1)) }, port: 3000 });
    const typed = { name: "Den", ip: den.address, mac: mac.toUpperCase() };
    await fake.ask("set", '{"accepts": false}');
    assert.match((await (await visit(box, "/add/lgwebos")).submit(typed)).error, /^the TV's prompt wasn't accepted; try again/);
    await fake.ask("set", '{"accepts": true}');
    // The hardware address is mistyped at first. Typing the one that the network has seen corrects it.
    const mistyped = { ...typed, mac: macOf(9) };
    assert.match((await addByCard(box, "lgwebos", mistyped)).text, /Den \(Television\) The TV's MAC address seems to be a8:23:fe:01:02:03, not a8:23:fe:00:00:09\..* Behind a Wi-Fi repeater/);
    await addByCard(box, "lgwebos", typed);
    assert.deepEqual(box.load("bridge/accounts.json").lgwebos.map(tv => tv.mac), [macOf(1), mac]);
    await box.restart();

    const phone = await home.homekit(box);
    const [active, input, key] = await Promise.all(["active", "active-identifier", "remote-key"].map(kind => phone.find("Den", kind, "television")));
    const [volume, mute, step] = await Promise.all(["volume", "mute", "volume-selector"].map(kind => phone.find("Den", kind)));
    await volume.becomes(12);
    for (const [characteristic, value, heard] of [
        [input, 2, { request: "tv/switchInput", payload: { inputId: "HDMI_2" } }],
        [volume, 50, { request: "audio/setVolume", payload: { volume: 50 } }],
        [step, 1, { request: "audio/volumeDown" }],
        [mute, true, { request: "audio/setMute", payload: { mute: true } }],
        [key, 8, { button: "type:button\nname:ENTER\n\n" }],
    ]) {
        await characteristic.write(value);
        await fake.heard(heard);
    }

    for (const characteristic of [active, input, volume]) await characteristic.subscribe();
    await fake.ask("set", '{"appId": "com.webos.app.hdmi3", "volume": 7}');
    await assert.rejects(input.write(4), noResponse);  // the TV refuses, and is asked for its state
    await input.event(3);
    await volume.event(7);

    await active.write(0);
    await fake.heard({ request: "system/turnOff" });
    await active.write(1);
    // Six packets, and another six if a poll still finds it off.
    await eventually(async () => (await received(fake, "wakeUp")).length >= 6);
    assert.deepEqual([...new Set(await received(fake, "wakeUp"))], ["d8ab5599280435079d4106b6b05572d96abc2d18e4dd1116478d317364502f83"]);

    assert.deepEqual(await keysSent(fake), [undefined, undefined, undefined, keyOf(mac)]);
    await assertKeptSecret(box, keyOf(mac), "/add/lgwebos");
    await assertIdsStay(box, phone, { label: "LG TV Attic", gone: ["Attic"] });
});

trial("a TV that fails reads as off and heals; a stranger at its address is told no key", async home => {
    const box = home.box({ hurry: true });
    const all = await fakesToFail(home, "lgwebos", ({ number }) => [macOf(number)], ["impostor", "refuse", "stall", "cut", "nonsense", "flood"]);
    const [impostor, ...failing] = all;
    box.save("bridge/accounts.json", { lgwebos: all.map(({ failure, host, number }) => record(failure, host, macOf(number))) });
    await box.start("-bridge");
    const phone = await home.homekit(box);

    async function impersonate({ fake }) {
        const active = await phone.find("impostor", "active", "television");
        const [fingerprint] = await received(fake, "fingerprint");
        await eventually(() => isSaved(box, fingerprint));
        await fake.ask("fail", "refuse");
        await fake.ask("renew");
        const before = await keysSent(fake);
        await fake.ask("heal");
        await active.becomes(noResponse);
        assert.deepEqual(await keysSent(fake), before);
    }
    await Promise.all([impersonate(impostor), forAll(failing, async ({ failure, fake }) => {
        const active = await phone.find(failure, "active", "television");
        const volume = await phone.find(failure, "volume");
        await active.becomes(1);
        await fake.ask("fail", failure);
        await active.becomes(0);
        await fake.ask("set", JSON.stringify({ volume: 33, key: `new-after-${failure}` }));
        await fake.ask("heal");
        await volume.becomes(33);
        await active.becomes(1);
        assert(isSaved(box, `new-after-${failure}`));
    })]);
    const logged = pattern => box.process.lines.filter(line => pattern.test(line)).length;
    assert.equal(logged(/certificate.*add.* again/), 1);
    assert.equal(logged(/polls failed/), 1);

    const before = await keysSent(impostor.fake);
    const den = home.host("den");
    await den.fake("lgwebos", macOf(impostor.number));
    await box.command(["lgwebos", "add", "-ip", den.address, "-mac", macOf(impostor.number), "-name", "impostor"]);
    await (await phone.find("impostor", "active", "television")).becomes(1);
    assert.deepEqual(await keysSent(impostor.fake), before);

    // These hardware addresses were mistyped long ago, one could say. The network has shown the true ones since.
    const { host } = failing[0];
    const shown = (await host.run(["cat", "/sys/class/net/eth0/address"])).stdout.trim();
    await box.command(["lgwebos", "add", "-ip", host.address, "-mac", shown]);
    assert.equal(box.load("bridge/accounts.json").lgwebos.find(tv => tv.mac === shown).id, idOf(macOf(failing[0].number)));
});

trial("a TV that is off isn't asked for a connection without TLS, which it wouldn't get", async home => {
    const den = home.host("off");
    const fake = await den.fake("lgwebos", mac);
    const unreachable = "tcp dport 3001 reject with icmpx type host-unreachable";
    await den.run(["nft", `add table inet off; add chain inet off in { type filter hook input priority 0; }; add rule inet off in ${unreachable}`]);
    const box = home.box();
    box.save("bridge/accounts.json", { lgwebos: [{ ...record("Den", den, mac), fingerprint: "00" }] });
    await box.start("-bridge");
    const input = await (await home.homekit(box)).find("Den", "active-identifier", "television");
    await assert.rejects(input.write(2), noResponse);
    assert.deepEqual(await received(fake, "connected"), []);
});
