// Denon receivers, controlled by an independent HomeKit controller.

import { assert, eventually, trial } from "../trial.mjs";
import { addByCard, assertIdsStay, fakesToFail, forAll, noResponse, received, visit } from "../trial/driver.mjs";

const macOf = number => `00:05:cd:00:00:0${number}`;

trial("it is added both ways, obeys, tells of changes, and keeps its ids", async home => {
    const box = home.box();
    await home.host("attic").fake("denon", macOf(1), "*AVR-X1100W");
    const fake = await home.host("den").fake("denon", macOf(2));
    const { stdout } = await box.command(["denon", "add", "-host", "attic"]);
    assert.equal(stdout, "saved Denon AVR-X1100W at attic; restart the helper to bring it into Home\n");

    await box.start("-bridge");
    const card = await visit(box, "/add/denon");
    assert.equal((await card.submit({ host: "den#x" })).error, '"den#x" isn\'t an IP address');
    assert.equal((await card.submit({ host: "box" })).error, "no Denon or Marantz receiver answers at box");
    assert.match((await addByCard(box, "denon", { host: "den", name: "Den" })).text, /Den \(receiver\)/);
    await box.restart();
    for (const command of ["ZM?", "SI?", "MV?", "MU?"]) await fake.heard({ command, port: 23 });

    const phone = await home.homekit(box);
    const [active, input, key] = await Promise.all(["active", "active-identifier", "remote-key"].map(kind => phone.find("Den", kind, "television")));
    const [volume, mute, step] = await Promise.all(["volume", "mute", "volume-selector"].map(kind => phone.find("Den", kind)));
    await input.becomes(2);
    await volume.becomes(30);
    for (const [characteristic, value, command] of [
        [active, 1, "ZMON"], [input, 1, "SISAT/CBL"], [volume, 50, "MV49"], [volume, 100, "MV70"], [step, 1, "MVDOWN"],
        [mute, true, "MUON"], [key, 8, "MNENT"],
    ]) {
        await characteristic.write(value);
        await fake.heard({ command, port: 23 });
    }
    await fake.ask("report", "Z2ON");
    for (const [line, characteristic, value] of [["MV505", volume, 51], ["SIgame", input, 4], ["MUOFF", mute, false], ["ZMOFF", active, 0]]) {
        await characteristic.subscribe();
        await fake.ask("report", line);
        await characteristic.event(value);
    }

    await fake.ask("fail", "refuse", 23);
    await box.logged(/denon: control port: /);
    await active.write(1);
    await fake.heard({ command: "ZMON", port: 8080 });

    await assertIdsStay(box, phone, { label: "Denon AVR-X1100W (receiver)", gone: ["Denon AVR-X1100W"] });
});

trial("models with one zone, another scale or other inputs obey and show what they do, too", async home => {
    const box = home.box();
    const models = [
        { model: "M-CR610", on: "PWON", volume: "MV30", game: "SIGAME", louder: "MV45", shown: 75 },
        { model: "HOME AMP", on: "PWON", volume: "MV050", game: "SIGAME", louder: "MV065", shown: 65 },
        { model: "AVR-X1800H", on: "ZMON", volume: "MV49", game: "SIGAME1", louder: "MV60", shown: 61 },
    ];
    for (const [number, one] of models.entries()) {
        one.name = `den${number}`;
        one.fake = await home.host(one.name).fake("denon", macOf(number), one.model);
    }
    box.save("bridge/accounts.json", { denon: models.map(({ name }) => ({ id: name, host: name, name })) });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    await forAll(models, async ({ name, fake, on, volume, game, louder, shown }) => {
        const [active, input] = await Promise.all(["active", "active-identifier"].map(kind => phone.find(name, kind, "television")));
        const level = await phone.find(name, "volume");
        await input.becomes(2);
        for (const [characteristic, value, command] of [[active, 1, on], [level, 50, volume], [input, 4, game]]) {
            await characteristic.write(value);
            await fake.heard({ command });
        }
        await fake.ask("report", louder);
        await level.becomes(shown);
        await fake.ask("report", on.replace("ON", on === "PWON" ? "STANDBY" : "OFF"));
        await active.becomes(0);
    });
});

trial("a receiver that fails or loses its cable shows as no response, and heals", async home => {
    const box = home.box({ hurry: true, env: { HURRY_TCP: "1" } });
    const all = await fakesToFail(home, "denon", ({ number }) => [macOf(number)], ["cable", "refuse", "stall", "cut", "nonsense", "flood"]);
    const [cable, ...failing] = all;
    box.save("bridge/accounts.json", { denon: all.map(({ failure }) => ({ id: failure, host: failure, name: failure })) });
    await box.start("-bridge");
    await cable.fake.heard({ command: "MU?" });
    cable.host.unplug();  // the others are tried meanwhile

    const phone = await home.homekit(box);
    await forAll(failing, async ({ failure, fake }) => {
        const volume = await phone.find(failure, "volume");
        await volume.becomes(30);
        await fake.ask("fail", failure, 23);
        await fake.ask("report", "MV40");
        // When the control port fails, the status document replaces it. Silence and unknown lines are no failure.
        await volume.becomes(["stall", "nonsense"].includes(failure) ? 30 : 40);

        await fake.ask("fail", failure, 8080);
        await fake.ask("fail", "refuse", 23);
        await volume.becomes(noResponse);
        await assert.rejects(volume.write(10), noResponse);

        await fake.ask("report", "MV45");
        await fake.ask("heal");
        await volume.becomes(45);
        await eventually(async () => {
            await volume.write(20);
            return (await received(fake, "octets")).includes("MV19\r");
        });
    });

    const volume = await phone.find("cable", "volume");
    await volume.becomes(noResponse);
    cable.host.plug();
    await volume.becomes(30);
});
