// Broadlink blasters and their learned codes, controlled by an independent HomeKit controller.

import { assert, trial } from "../trial.mjs";
import { addByCard, assertIdsStay, fakesToFail, forAll, noResponse, received } from "../trial/driver.mjs";

const mac = number => `24dfa701020${number}`;
const [rm2, rm4] = ["2712", "520b"];
const restart = "restart tarnwel-server -bridge to show it in Home\n";

const set = (fake, state) => fake.ask("set", JSON.stringify(state));

trial("the hello tells the local time, and a locked blaster isn't saved", async home => {
    const blaster = await home.host("blaster").fake("broadlink", mac(1), rm4, "Den");
    await set(blaster, { locked: true });
    const box = home.box();
    const sunday = ["LD_PRELOAD=/usr/$LIB/faketime/libfaketimeMT.so.1", "FAKETIME=@2025-03-02 09:05:00", "FAKETIME_DONT_FAKE_MONOTONIC=1", "TZ=EST5"];
    const add = ["broadlink", "add", "-ip", home.host("blaster").address, "-dir", box.dir];
    await assert.rejects(box.host.run(["env", ...sunday, box.program, ...add]), /the device is locked; unlock it/);
    assert.deepEqual(await received(blaster, "hello"), [
        "0000000000000000fbffffffe907050919070203000000000000000000000000d0c30000000006000000000000000000",
    ]);
    assert.equal((await box.command(["broadlink", "list"])).stdout, "");
});

trial("learned and typed codes are sent by switches, to old and new blasters", async home => {
    const [attic, den] = [home.host("attic"), home.host("den")];
    const [old, blaster] = await Promise.all([attic.fake("broadlink", mac(1), rm2, "RM pro"), den.fake("broadlink", mac(2), rm4, " Den ")]);
    const box = home.box();
    const broadlink = async (...words) => (await box.command(["broadlink", ...words])).stdout;
    assert.equal(await broadlink("add", "-ip", attic.address, "-name", "Attic", "-sensors"), `saved Attic (${mac(1)}, type 2712)\n${restart}`);
    assert.deepEqual(await received(old, "handshake"), ["453452e7f92eda958344930835ef9a6d"]);
    await broadlink("code", "-name", "Fan", "-on", "2600AAbb", "-off-code", "JgD+/w==");

    await box.start("-bridge");
    assert.match((await addByCard(box, "broadlink", { ip: den.address })).text, /\bDen\b/);
    await addByCard(box, "broadlink", { ip: attic.address, name: "Attic" });  // keeps its codes and sensors
    const code = "26000c001a1b1c1d1e1f20210d050000ff";
    await blaster.ask("press", code, 3);
    assert.equal(await broadlink("learn", "-device", "den", "-name", "TV"), `point the remote at Den and press the button\nsaved TV's on code\n${restart}`);
    assert.deepEqual(await received(blaster, "fetched"), [-5, -5, -5, code]);
    assert.equal(await broadlink("list"), `Attic  ${attic.address}  ${mac(1)}\n  Fan (on/off)\nDen  ${den.address}  ${mac(2)}\n  TV (button)\n`);

    await box.restart();
    const phone = await home.homekit(box);
    await (await phone.find("Attic", "temperature.current")).becomes(21.5);
    const fan = await phone.find("Fan", "on");
    await fan.write(true);
    await old.heard({ sent: "2600aabb".padEnd(24, "0") });
    await fan.write(false);
    await old.heard({ sent: "2600feff".padEnd(24, "0") });

    const tv = await (await phone.find("TV", "on")).subscribe();
    await tv.write(false);  // sends nothing
    await tv.write(true);
    const sent = await blaster.heard({ sent: code });
    await tv.event(true);
    await tv.event(false);
    assert(Number(process.hrtime.bigint()) / 1e6 - sent.at >= 1000, "off too early");

    await blaster.ask("forget");
    await tv.write(true);
    await blaster.heard({ sent: code });
    assert.deepEqual(await received(blaster, "sent"), [code, code]);

    await assertIdsStay(box, phone, { label: "Broadlink Attic", gone: ["Attic", "Fan"] });
    for (const fake of [old, blaster]) assert.deepEqual(await received(fake, "wrong"), []);
});

trial("a blaster that fails shows as no response, and heals with the frost that it has measured", async home => {
    const blasters = await fakesToFail(home, "broadlink", ({ failure, number }) => [mac(number), rm4, failure]);
    const box = home.box({ hurry: true });
    for (const { failure, host, fake } of blasters) {
        await box.command(["broadlink", "add", "-ip", host.address, "-sensors"]);
        await set(fake, { sensors: [-4, 50, 61, 0] });
        await fake.ask("fail", failure);
    }
    await box.start("-bridge");
    const phone = await home.homekit(box);
    await forAll(blasters, async ({ failure, fake }) => {
        const temperature = await (await phone.find(failure, "temperature.current")).subscribe();
        await temperature.becomes(noResponse);
        await fake.ask("heal");
        await temperature.event(-3.5);
        await (await phone.find(failure, "relative-humidity.current")).becomes(61);
        await (await phone.find(failure, "status-fault", `${failure} Humidity`)).becomes(0);
    });
});
