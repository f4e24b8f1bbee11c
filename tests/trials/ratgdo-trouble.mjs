// ratgdo boards that fail.

import { setTimeout as sleep } from "node:timers/promises";

import { assert, eventually, trial } from "../trial.mjs";
import { forAll, noResponse, received, visit } from "../trial/driver.mjs";
import { startBoard } from "../trial/ratgdo.mjs";
import { startRepeater } from "../trial/repeater.mjs";

const [open, closed] = [0, 1];

trial("a board that fails or loses its power shows a fault, and heals", async home => {
    const failures = ["refuse", "stall", "cut", "nonsense", "flood", "unplugged"];
    const boards = await Promise.all(failures.map(async failure => ({ failure, ...(await startBoard(home, failure)) })));
    const box = home.box({ hurry: true, env: { HURRY_TCP: "1" } });
    box.save("bridge/accounts.json", { ratgdo: boards.map(({ account }) => account) });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    await forAll(boards, async ({ failure, host, fake }) => {
        const [current, target, fault] = await Promise.all(["E", "32", "77"].map(type => phone.find(failure, type)));
        await fake.ask("set", "door", '{"state":"OPEN"}');
        await current.becomes(open);
        await fault.subscribe();

        if (failure === "unplugged") host.unplug();
        else await fake.ask("fail", failure);
        if (failure === "stall") await assert.rejects(target.write(closed), noResponse);  // a quiet stream is no fault
        else await fault.event(1);
        if (failure !== "stall" && failure !== "unplugged") await current.becomes(noResponse);

        await fake.ask("set", "door", '{"state":"CLOSED"}');
        if (failure === "unplugged") host.plug();
        else await fake.ask("heal");
        await current.becomes(closed);
        await fault.becomes(0);
        assert.deepEqual(await received(fake, "command"), []);
    });
});

trial("two garage doors aren't mixed up, whatever address the router gives them and a Wi-Fi repeater shows", async home => {
    const boards = { Left: await startBoard(home, "Left", { hurry: true }), Right: await startBoard(home, "Right", { hurry: true }) };
    const [left, right] = Object.values(boards).map(({ host }) => host);
    const addresses = [left.address, right.address];
    const box = home.box({ hurry: true, env: { HURRY_TCP: "1" } });
    const add = (host, ...more) => box.command(["ratgdo", "add", "-host", host, ...more], { input: "\n" });
    const saved = () => box.load("bridge/accounts.json").ratgdo.map(({ name, host }) => `${name} at ${host}`);
    const repeater = await startRepeater(home, box);
    for (const address of addresses) await repeater.take(address);
    for (const name of ["Left", "Right"]) await add(boards[name].host.address, "-name", name);
    await add(right.address);  // again
    assert.deepEqual(saved(), [`Left at ${left.address}`, `Right at ${right.address}`]);

    // Earlier versions didn't save what a board tells of itself.
    const forget = (...names) => {
        const { ratgdo } = box.load("bridge/accounts.json");
        box.save("bridge/accounts.json", { ratgdo: ratgdo.map(one => (names.includes(one.name) ? { ...one, told_mac: undefined } : one)) });
    };
    forget("Left", "Right");
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const tap = async name => (await phone.find(name, "32")).write(open).then(() => true, () => false);
    const obeyed = async name => (await received(boards[name].fake, "command")).length;
    await eventually(() => tap("Left"));
    await repeater.release(right.address);  // it roams
    await eventually(() => tap("Right"));
    await repeater.take(right.address);
    assert.deepEqual([await obeyed("Left"), await obeyed("Right")], [1, 1]);

    for (const [host, from] of [[left, left.address], [right, right.address]]) await host.run(["ip", "address", "del", `${from}/24`, "dev", "eth0"]);
    await sleep(3500);  // 17 s for the box: boards need longer to start
    await right.run(["ip", "address", "add", `${left.address}/24`, "dev", "eth0"]);
    await left.run(["ip", "address", "add", `${right.address}/24`, "dev", "eth0"]);
    await home.host("repeater").run(["ip", "neighbour", "flush", "all"]);
    await eventually(async () => !(await tap("Left")) && box.logged(/Left: .*another device answers at its address/));
    await add(left.address);
    assert.deepEqual(saved(), [`Left at ${left.address}`, `Right at ${left.address}`]);
    forget("Left");  // as if it had had no power since the update
    await box.restart();
    await eventually(() => tap("Right"));
    await box.logged(/Left: .*another device answers at its address: Right/);
    assert.equal(await tap("Left"), false);
    assert.deepEqual([await obeyed("Left"), await obeyed("Right")], [1, 2]);
});

trial("boards with one copied title, which earlier versions took, aren't mixed up by swapped addresses", async home => {
    const boards = await Promise.all(["Front", "Back"].map(name => startBoard(home, name, { title: "ratgdo32 a1b2c3" })));
    const saved = await Promise.all(boards.map(async ({ host, account }) => {
        const { stdout } = await host.run(["cat", "/sys/class/net/eth0/address"]);
        return { ...account, mac: stdout.trim() };
    }));
    const box = home.box();
    box.save("bridge/accounts.json", { ratgdo: saved });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const tap = async name => (await phone.find(name, "32")).write(open).then(() => true, () => false);
    for (const name of ["Front", "Back"]) await eventually(() => tap(name));

    const [front, back] = boards;
    const repeater = await startRepeater(home, box);
    await repeater.take(front.host.address);  // for a moment, and its connections stay open
    assert.equal(await tap("Front"), false);
    await repeater.release(front.host.address);
    await eventually(() => tap("Front"));

    const asked = async () => (await received(back.fake, "stream")).length;
    const before = await asked();
    for (const { host } of boards) await host.run(["ip", "address", "del", `${host.address}/24`, "dev", "eth0"]);
    await back.host.run(["ip", "address", "add", `${front.host.address}/24`, "dev", "eth0"]);
    await box.host.run(["ip", "neighbour", "flush", "all"]);
    await eventually(async () => !(await tap("Front")) && (await asked()) > before);
    assert.equal((await received(back.fake, "command")).length, 1);
});

trial("a board whose new firmware wants Basic in place of Digest is added again; another device at its address isn't", async home => {
    const [barn, other] = ["barn", "other"].map(name => home.host(name));
    const login = { user: "admin", password: "door:word" };
    const { fake } = await startBoard(home, "Barn", { ...login, digest: true });
    const box = home.box({ hurry: true });
    await box.command(["ratgdo", "add", "-host", barn.address, "-user", login.user], { input: `${login.password}\n` });
    await box.start("-bridge");
    const door = await (await home.homekit(box)).find("Garage Door", "32");
    const obeys = target => eventually(() => door.write(target).then(() => true, () => false));
    await obeys(open);
    const addAgain = async () => (await (await visit(box, "/add/ratgdo")).submit({ host: barn.address, ...login })).error;
    const giveAddress = async (from, to) => {
        await from.run(["ip", "address", "del", `${barn.address}/24`, "dev", "eth0"]);
        await to.run(["ip", "address", "add", `${barn.address}/24`, "dev", "eth0"]);
        await box.host.run(["ip", "neighbour", "flush", "all"]);
    };
    await fake.stop();
    await giveAddress(barn, other);
    const stranger = await startBoard(home, "Other", login);
    await eventually(async () => /the web password in the clear.* add it again/.test((await visit(box, "/")).text));
    assert.match(await addAgain(), /the network doesn't show the ratgdo's hardware address there/);
    assert.deepEqual(await received(stranger.fake, "stream"), []);

    await giveAddress(other, barn);
    await startBoard(home, "Barn", login);
    const { stdout: mac } = await barn.run(["cat", "/sys/class/net/eth0/address"]);
    await box.host.run(["sh", "-c", `  # the box has Wi-Fi, too, and sees the board on both
        ip link add wlan0 type veth peer name air && ip link set wlan0 up && ip link set air up
        ip neighbour add ${barn.address} lladdr ${mac.trim()} dev wlan0`]);
    assert.equal(await addAgain(), "");
    await obeys(closed);
});
