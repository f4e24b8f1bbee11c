// ratgdo boards that fail.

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

trial("boards that don't tell their hardware address aren't mixed up by a Wi-Fi repeater, nor by swapped addresses", async home => {
    const boards = { Left: await startBoard(home, "Left"), Right: await startBoard(home, "Right") };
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

    await box.start("-bridge");
    const phone = await home.homekit(box);
    const obeys = async (name, target) => {
        const door = await phone.find(name, "32");
        await eventually(() => door.write(target).then(() => true, () => false));
        assert.equal((await received(boards[name].fake, "command")).length, 1);
    };
    await obeys("Left", open);
    for (const address of addresses) await repeater.release(address);  // they roam
    await obeys("Right", open);
    for (const address of addresses) await add(address);
    await box.restart();

    for (const [host, from] of [[left, left.address], [right, right.address]]) await host.run(["ip", "address", "del", `${from}/24`, "dev", "eth0"]);
    const give = async (host, address) => {
        await host.run(["ip", "address", "add", `${address}/24`, "dev", "eth0"]);
        await box.host.run(["ip", "neighbour", "flush", "to", address]);
    };
    await give(right, left.address);  // while the left one is still starting
    await box.logged(/Left: .*No Response .*another device answers at its address/);
    await give(left, right.address);
    for (const address of addresses) await add(address);
    assert.deepEqual(saved(), [`Left at ${right.address}`, `Right at ${left.address}`]);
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
    assert.equal(await addAgain(), "");
    await obeys(closed);
});
