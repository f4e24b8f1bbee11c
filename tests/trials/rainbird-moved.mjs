// The driver follows a Rain Bird to its new address, and ignores another one at the old address.

import { assert, trial } from "../trial.mjs";
import { noResponse } from "../trial/driver.mjs";
import { startController } from "../trial/rainbird.mjs";
import { startRepeater } from "../trial/repeater.mjs";

const running = { zone: 1, seconds: 600 };  // so that it is polled often
const savedBy = box => box.load("bridge/accounts.json").rainbird[0];

// Moves a controller to the address `to`. `heir`, if any, takes the old address.
async function move(home, name, to, heir) {
    const lawn = await startController(home, name, { running });
    const from = lawn.host.address;
    const box = home.box({ host: `box-${name}`, hurry: true });
    // The kernel's timers aren't faster, and it would keep the old address for most of a minute.
    await box.host.run(["sh", "-c", "echo 2000 >/proc/sys/net/ipv4/neigh/eth0/base_reachable_time_ms"]);
    await box.command(["rainbird", "add", "-addr", from, "-scheme", "http"], { input: `${lawn.account.password}\n` });
    await box.start("-bridge");
    const phone = await home.homekit(box, { host: `phone-${name}` });
    const active = await phone.find("Sprinkler", "active", "Zone 1");
    await active.becomes(1);

    const address = (host, ...words) => host.run(["ip", "address", ...words, "dev", "eth0"]);
    const knock = (host, source) => host.run(["curl", "--silent", "--interface", source, `http://${box.host.address}:8750/healthz`]);
    await address(lawn.host, "del", `${from}/24`);
    await address(lawn.host, "add", `${to}/24`);
    if (heir) {
        await address(heir.host, "add", `${from}/24`);
        await knock(heir.host, from);
        await box.logged(/is now serial 00000000000000FF, not 0123456789ABCDEF; not using it/);
    }
    await box.logged(/No Response/);
    await assert.rejects(active.write(0), noResponse);

    // By now the first search for it has failed.
    await knock(lawn.host, to);
    await box.logged(new RegExp(`rainbird: controller moved to ${to}`));
    await box.logged(/Rain Bird .*: answering again/);
    assert.equal(savedBy(box).address, to);
    await active.write(0);
    await lawn.fake.heard({ sip: "4200" });
    if (heir) assert.deepEqual(await heir.changes(), []);
}

trial("one that moved is found by its hardware address, also when another has taken its place", async home => {
    const heir = await startController(home, "Heir", { serial: "00000000000000FF", running });
    await Promise.all([move(home, "gone", "192.168.77.201"), move(home, "ousted", "192.168.77.202", heir)]);
});

trial("behind a Wi-Fi repeater it isn't taken for a tablet there", async home => {
    const lawn = await startController(home, "Garden", { running });
    const tablet = await home.host("tablet").fake("denon");
    const [from, to] = [lawn.host.address, "192.168.77.203"];
    const box = home.box({ hurry: true });
    const repeater = await startRepeater(home, box);
    await repeater.take(from);
    await repeater.take(home.host("tablet").address);
    await box.command(["rainbird", "add", "-addr", from, "-scheme", "http"], { input: `${lawn.account.password}\n` });
    await box.start("-bridge");
    const active = await (await home.homekit(box)).find("Sprinkler", "active", "Zone 1");
    await active.becomes(1);

    await lawn.host.run(["ip", "address", "del", `${from}/24`, "dev", "eth0"]);
    await repeater.release(from);
    await tablet.heard({ connected: 80 });
    await box.logged(/No Response/);
    assert.equal(savedBy(box).address, from);

    await lawn.host.run(["ip", "address", "add", `${to}/24`, "dev", "eth0"]);
    await repeater.take(to);
    await box.logged(/Rain Bird .*: answering again/);
    assert.equal(savedBy(box).address, to);
    await active.write(0);
    await lawn.fake.heard({ sip: "4200" });
});
