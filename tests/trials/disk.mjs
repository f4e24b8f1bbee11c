// The disk becomes read-only, as a worn card does, and recovers.

import { rmSync } from "node:fs";
import { join } from "node:path";

import { assert, eventually, trial } from "../trial.mjs";

trial("a home that was added meanwhile is kept", async home => {
    const box = home.box();
    await box.start();
    const recover = await box.readOnly();
    await home.matter(box);
    await box.logged(/state: .*read-only file system/);
    assert.equal(box.load("state.json").Fabrics, null);

    await recover();
    await box.logged(/state: saved, the disk works again/);
    await box.kill();
    await box.start();
    await box.logged(/paired; serving/);
    assert.equal(box.load("state.json").Fabrics.length, 1);
});

trial("a start says what is wrong and serves the home", async home => {
    const box = home.box();
    const switches = names => box.save("bridge/accounts.json", { virtual: names.map(name => ({ id: name, name, kind: "switch" })) });
    switches(["Fan"]);
    box.save("bridge/matter.json", { drivers: ["virtual"] });
    await box.start("-bridge");
    const [hub, phone] = await Promise.all([home.matter(box), home.homekit(box)]);
    const [fan, mirrored] = [await phone.find("Fan", "on"), await hub.find("Fan")];
    await fan.write(true);
    await box.stop();
    switches(["Fan", "Heater"]);
    for (const name of ["setup.json", "ui.json"]) rmSync(join(box.dir, name));
    const recover = await box.readOnly();
    await box.start("-bridge");
    await box.logged(/state: .*read-only file system/);
    assert.equal(await fan.read(), true);
    assert.equal(await hub.read(mirrored, "OnOff", "onOff"), true);
    await hub.write(102, 0xfff1fc00, 0, 600);
    await hub.invoke(102, "OnOff", "on");
    await box.stop();
    const { status, stderr } = await box.command(["-reset"], { mayFail: true });
    assert.equal(status, 1);
    assert.match(stderr, /^tarnwel-server: the homes can't be forgotten: .*read-only file system\n$/m);

    await box.start("-bridge");
    await recover();
    await eventually(() => phone.find("Heater", "on"));
    await eventually(() => box.load("setup.json").passcode);
});
