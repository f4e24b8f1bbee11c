// Xbox consoles, controlled by an independent HomeKit controller.

import { assert, eventually, trial } from "../trial.mjs";
import { addByCard, assertIdsStay, fakesToFail, forAll, noResponse, received } from "../trial/driver.mjs";

const liveId = "FD00123456789ABC";
const idOf = number => `FD0000000000000${number}`;

trial("it is added both ways, is woken but not turned off, and keeps its ids", async home => {
    const box = home.box();
    const den = home.host("den");
    const fake = await den.fake("xbox", liveId);
    const { stdout } = await box.host.run([box.program, "xbox", "add", "-dir", box.dir, "-name", "Attic", "attic", idOf(1)]);
    assert.equal(stdout, "saved Attic at attic:5050; restart the helper to show it in Home\n");
    await box.start("-bridge");
    const added = await addByCard(box, "xbox", { address: "den", liveid: liveId.toLowerCase(), name: "Den" });
    assert.match(added.text, /Den \(Xbox\)/);
    await box.restart();

    const phone = await home.homekit(box);
    const active = await phone.find("Den", "active");
    const wakeUps = async () => (await received(fake, "datagram")).filter(datagram => !datagram.startsWith("dd00"));
    // A sleeping console may not tell its hardware address.
    await den.run(["ip", "link", "set", "eth0", "arp", "off"]);
    await box.host.run(["ip", "neighbour", "flush", "all"]);
    assert.equal(await active.read(), 0);
    await assert.rejects(active.write(0), { status: -70404 });
    await active.write(1);
    assert.equal(await active.read(), 1);
    await eventually(async () => (await wakeUps()).length > 0);
    await den.run(["ip", "link", "set", "eth0", "arp", "on"]);

    await assertIdsStay(box, phone, { label: "Xbox Attic", gone: ["Attic"] });
    await active.becomes(1);  // as the console reports
});

trial("a console that answers wrongly or not at all is off, a closed port is an error, and both heal", async home => {
    const box = home.box({ hurry: true });
    const failing = await fakesToFail(home, "xbox", ({ number }) => [idOf(number)]);
    const xbox = failing.map(({ failure, host, number }) => ({ id: idOf(number), name: failure, address: `${host.address}:5050` }));
    box.save("bridge/accounts.json", { xbox });
    await box.start("-bridge");
    const phone = await home.homekit(box);

    await forAll(failing, async ({ failure, fake }) => {
        const active = await phone.find(failure, "active");
        await fake.ask("power", "on");
        await active.becomes(1);
        await fake.ask("fail", failure);
        await active.becomes(failure === "refuse" ? noResponse : 0);
        await fake.ask("heal");
        await active.becomes(1);
    });
});
