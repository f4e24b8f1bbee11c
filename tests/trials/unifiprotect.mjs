// The cameras of UniFi consoles, as an independent HomeKit controller sees them.

import { assert, trial } from "../trial.mjs";
import { addByCard, assertIdsStay, assertKeptSecret, received, visit } from "../trial/driver.mjs";
import { add, bootstrap, login, polls, signIn, startConsole } from "../trial/unifiprotect.mjs";

const yard = { id: "c1", name: "Yard", mac: "F492BF000001" };
const porch = { id: "c2", name: "Porch", marketName: "", type: "UVC G4", featureFlags: { isDoorbell: true }, lastRing: 1000 };

trial("consoles are added, and motion and rings arrive as events", async home => {
    const [attic, hall] = await Promise.all([startConsole(home, "Attic", [{ id: "a1", name: "Roof", isConnected: false }]), startConsole(home, "Hall", [yard, porch])]);
    const box = home.box({ hurry: true });
    await Promise.all(["attic?x=", "hall@attic", "attic#", "attic:443@hall"].map(address => assert.rejects(add(box, address), /isn't an IP address/)));
    assert.deepEqual([await received(attic.fake, "connected"), await received(hall.fake, "connected")], [[], []]);
    await assert.rejects(add(box, "attic", "wrong"), /the console refused the username or password; use a local user/);
    await assert.rejects(add(box, "attic:444"), /couldn't read UniFi Protect on attic:444: /);
    assert.match((await add(box, " https://attic:443/protect/dashboard ")).stdout,
        /camera Roof: G4 Bullet, offline\nsaved 1 camera on attic:443; restart tarnwel-server -bridge to show them in Home\n$/);

    await box.start("-bridge");
    const [address] = (await hall.host.run(["ip", "-6", "-o", "address", "show", "eth0", "scope", "global"])).stdout.match(/fd77:[\w:]+/);
    assert.match((await addByCard(box, "unifiprotect", { address, ...login })).text, /Yard \(Camera\) Porch \(Doorbell\)/);
    assert.match((await visit(box, "/add/unifiprotect")).text, /Already set up: 2 accounts linked, with 3 devices/);
    assert.equal((await box.command(["unifiprotect", "list"])).stdout, "Attic (attic:443, user viewer)\n  Roof  Camera  G4 Bullet  a1\n" +
        `Hall (${address}, user viewer)\n  Yard  Camera  G4 Bullet  c1\n  Porch  Doorbell  UVC G4  c2\n`);
    const { stdout } = await box.host.run(["sh", "-c", "openssl s_client -connect attic:443 | openssl x509 -noout -fingerprint -sha256"]);
    assert.equal(box.load("bridge/accounts.json").unifiprotect[0].pin, stdout.trim().split("=")[1].replaceAll(":", "").toLowerCase());

    await box.restart();
    const phone = await home.homekit(box);
    const [motion, active, fault] = await Promise.all(["22", "75", "77"].map(type => phone.find("Yard", type)));
    const bell = await phone.find("Porch", "73");
    await polls(hall, 2);
    for (const one of [motion, active, fault, bell]) await one.subscribe();
    const before = hall.fake.messages.length;
    const set = (id, changes) => hall.fake.ask("set", id, JSON.stringify(changes));

    await set("c1", { lastMotion: 1_700_000_000_001 });  // motion that began and ended between two polls
    await set("c2", { lastRing: 2000 });
    await Promise.all([motion.event(true), bell.event(0)]);
    await motion.event(false);
    await hall.fake.ask("expire");
    await polls(hall, 2);
    await set("c2", { lastRing: 1500 });
    await set("c1", { isMotionDetected: true });
    await motion.event(true);
    await hall.fake.ask("remove", "c1");
    await Promise.all([fault.event(1), active.event(false)]);
    assert.deepEqual(bell.events, [0]);
    const said = hall.fake.messages.slice(before).filter(({ request, status }) => request !== bootstrap || status !== 200);
    assert.deepEqual(said.flatMap(({ request, status, handshake, staleCSRF }) => handshake ?? staleCSRF ?? (request ? `${request} ${status}` : [])),
        [`${bootstrap} 401`, `${signIn} 200`]);

    await assertKeptSecret(box, hall.secrets[0], "/add/unifiprotect");
    await addByCard(box, "unifiprotect", { address: "hall", ...login });  // with another address, and without one camera
    await assertIdsStay(box, phone, { label: "UniFi Protect Attic", gone: ["Roof"] });
});
