// ratgdo garage doors, controlled by an independent HomeKit controller.

import { assert, trial } from "../trial.mjs";
import { addByCard, assertIdsStay, assertKeptSecret, noResponse, received, visit } from "../trial/driver.mjs";
import { startBoard } from "../trial/ratgdo.mjs";

const [open, closed, opening, closing, stopped] = [0, 1, 2, 3, 4];
const user = "admin", password = "door:word";

const set = ({ fake }, entity, tells) => fake.ask("set", entity, JSON.stringify(tells));

async function doorOf(phone, name) {
    return { current: await phone.find(name, "E"), target: await phone.find(name, "32") };
}

trial("boards of every firmware are added, obey, and tell what happens", async home => {
    const [shed, barn, moved] = await Promise.all([
        startBoard(home, "Shed", { without: ["light", "lock", "motion"] }),
        startBoard(home, "Barn", { mac: "AA:BB:CC:00:11:22", user, password, identities: "both" }),
        startBoard(home, "Moved", { mac: "AA:BB:CC:00:11:22", user, password, digest: true, identities: "new" }),
        startBoard(home, "Lamp", { without: ["door"] }),
    ]);
    const box = home.box();
    const add = (host, input = "\n", ...options) => box.command(["ratgdo", "add", "-host", host, ...options], { input });
    await Promise.all([
        assert.rejects(add("lamp"), /no ratgdo garage door answers at lamp/),
        assert.rejects(add("barn"), /the ratgdo wants its web password; type it and try again/),
        ...["shed?x=", "barn@shed", "shed:80"].map(host => assert.rejects(add(host, `${password}\n`), /isn't an IP address/)),
    ]);
    assert.deepEqual(await received(shed.fake, "connected"), []);
    const { address } = shed.host;
    assert.match((await add(` ${address} `)).stdout, new RegExp(`\nsaved Garage Door at ${address}; restart the helper to bring it into Home\n$`));

    await box.start("-bridge");
    assert.match((await addByCard(box, "ratgdo", { host: "barn", user, password, name: " Barn " })).text, /Barn \(garage door\)/);
    await addByCard(box, "ratgdo", { host: "barn" });  // with the saved login and name
    assert.match((await visit(box, "/add/ratgdo")).text, /Already set up: 2 garage doors/);
    const mac = (await shed.host.run(["ip", "-brief", "link", "show", "eth0"])).stdout.match(/(\w\w:){5}\w\w/)[0];
    assert.deepEqual(box.load("bridge/accounts.json").ratgdo, [
        { id: mac.replaceAll(":", ""), host: address, mac, told_mac: mac.slice(9), firmware: "2.5.1" },
        { id: "aabbcc001122", host: "barn", name: "Barn", mac: "aa:bb:cc:00:11:22", told_mac: "aa:bb:cc:00:11:22", user, password, firmware: "2.5.1", features: ["motion", "light", "lock"] },
    ]);

    await box.restart();
    const phone = await home.homekit(box);
    const kinds = (await phone.accessories()).slice(-2).map(({ services }) => services.map(({ type }) => type).join(" "));
    assert.deepEqual(kinds, ["3E 41", "3E 41 43 45 85"]);

    const plain = await doorOf(phone, "Garage Door");
    await plain.current.subscribe();
    await shed.fake.ask("send", JSON.stringify('event: state\ndata: {"id":"cover-garage_door","state":"OPEN","position":0.4}\n\n'));
    await plain.current.event(stopped);
    assert.equal(await plain.target.read(), closed);
    await plain.target.write(open);
    await plain.current.event(opening);
    assert.deepEqual(await received(shed.fake, "command"), ["/cover/garage_door/open"]);

    const { current, target } = await doorOf(phone, "Barn");
    const [obstruction, light, lock, locked, motion] = await Promise.all(["24", "on", "1E", "1D", "22"].map(type => phone.find("Barn", type)));
    await locked.becomes(0);
    for (const one of [current, target, obstruction, light, locked, motion]) await one.subscribe();
    await set(barn, "door", { state: "OPEN", position: 1 });
    await Promise.all([current.event(open), target.event(open)]);
    await target.write(closed);
    await current.event(closing);
    await target.write(open);  // while it moves the other way
    await current.event(stopped);
    await light.write(true);
    await lock.write(1);
    await locked.event(1);
    assert.deepEqual(await received(barn.fake, "command"), [
        "/cover/Garage%20Door/close", "/cover/Garage%20Door/stop", "/light/Light/turn_on", "/lock/Lock%20remotes/lock",
    ]);

    await set(barn, "obstruction", { state: "OFF", value: true });
    await set(barn, "motion", { state: "on" });
    await set(barn, "light", { state: "OFF" });
    await set(barn, "lock", { state: "JAMMED" });
    await Promise.all([obstruction.event(true), motion.event(true), light.event(false), locked.event(2)]);
    await barn.fake.ask("status", 500);
    await assert.rejects(light.write(true), noResponse);
    await box.logged(/ratgdo: light turn_on: ratgdo: light\/Light turn_on: 500 Internal Server Error/);
    await assertKeptSecret(box, password, "/add/ratgdo");

    await add("moved", `${password}\n`, "-user", user);
    assert.match((await box.command(["ratgdo", "list"])).stdout, /^Garage Door .*\nBarn {2}moved {2}ratgdo:aabbcc001122\n$/);
    await assertIdsStay(box, phone, { label: "Garage Door (garage door)", gone: ["Garage Door"] });
    await locked.becomes(0);
    await target.write(open);
    assert.deepEqual(await received(moved.fake, "command"), ["/cover/Garage%20Door/open"]);
});
