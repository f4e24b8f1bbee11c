// The disk turns read-only, as a worn card does, and recovers.

import { assert, trial } from "../trial.mjs";

trial("a home that was added meanwhile is kept", async home => {
    const box = home.box();
    await box.start();
    const recover = await box.readOnly();
    await home.matter(box);
    await box.logged(/state: .*read-only file system/);
    assert.equal(box.load("state.json").Fabrics, null);

    await recover();
    await box.logged(/state saved: the disk works again/);
    await box.kill();
    await box.start();
    await box.logged(/paired; serving/);
    assert.equal(box.load("state.json").Fabrics.length, 1);
});

trial("a start says what is wrong and serves the home", async home => {
    const box = home.box();
    await box.start();
    const hub = await home.matter(box);
    await box.stop();
    const recover = await box.readOnly();
    await box.start();
    await box.logged(/state: .*read-only file system/);
    await hub.write(102, 0xfff1fc00, 0, 600);
    await hub.invoke(102, "OnOff", "on");
    await box.stop();
    const { status, stderr } = await box.command(["-reset"], { mayFail: true });
    await recover();
    assert.equal(status, 1);
    assert.match(stderr, /^tarnwel-server: the homes can't be forgotten: .*read-only file system\n$/);
});
