// SimpliSafe's alarm, sensors and locks: signed in as a person does, and controlled by an independent HomeKit
// controller.

import { assert, trial } from "../trial.mjs";
import { assertKeptSecret, layouts, noResponse, received, removeByCard, visit } from "../trial/driver.mjs";
import { base, code, doorbell, outdoorCamera, secret, sid, startSimpliSafe, userID } from "../trial/simplisafe.mjs";

const [stay, away, night, disarmed, triggered] = [0, 1, 2, 3, 4];
const [unlocked, locked, jammed] = [0, 1, 2];

// Signs in on SimpliSafe's page, and gives the line that Chrome's console then shows.
async function browse(home, address) {
    const { headers } = await home.host("laptop").fetch(address);
    return `Failed to launch '${headers.get("location")}' because the scheme does not have a registered handler.`;
}

async function addByCommand(home, box, ...options) {
    const command = box.host.start([box.program, "simplisafe", "add", "-dir", box.dir, ...options], { env: { SSL_CERT_FILE: box.host.trusted } });
    command.tell(await browse(home, (await command.logged(/^https:.*/))[0]));
    assert.equal(await command.ended(), 0);
    return command.lines.slice(4).join("\n").replace(/^.*?console\): /, "").split("\n");
}

const linkOf = page => page.html.match(/href="(https:\/\/auth.*?)"/)[1].replaceAll("&amp;", "&");
const savedAccount = box => box.load("bridge/accounts.json").simplisafe[0];
const pageOfDevice = (box, key) => visit(box, `/device/${encodeURIComponent(`simplisafe:${base}${key}`)}`);

// Saves the page with all its boxes inverted.
function flipAll(page) {
    const boxes = page.inputs.filter(({ type }) => type === "checkbox");
    return page.submit(Object.fromEntries(boxes.map(box => [box.name, "checked" in box ? [] : [box.label]])));
}

async function start(home, control) {
    const { fake, account } = await startSimpliSafe(home);
    const box = home.box();
    box.save("bridge/accounts.json", { simplisafe: [{ ...account, control }] });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const watch = async (...which) => (await phone.find(...which)).subscribe();
    await (await phone.find("Cellar", "temperature.current")).becomes(20);
    await fake.heard({ identified: true });
    return {
        fake, box, phone, watch,
        change: (serial, members) => fake.ask("change", serial, JSON.stringify(members)),
        push: (eventCid, more) => fake.ask("event", JSON.stringify({ eventCid, sid, ...more })),
        current: await watch("SimpliSafe", "66"),
        target: await watch("SimpliSafe", "67"),
        bolt: await watch("Front Lock", "1D"),
        key: await watch("Front Lock", "1E"),
    };
}

trial("signing in by command and by card; what the pages choose and the ids stay", async home => {
    const older = { sid: 2, serial: "OLD2", version: 2 };
    const cabin = { sid: 3, serial: "00C0FFEE" };
    const { fake } = await startSimpliSafe(home, { cameras: [doorbell, outdoorCamera], more: [older, cabin] });
    const box = home.box();
    await assert.rejects(box.command(["simplisafe", "add"], { input: "what?\n" }), /that doesn't hold a SimpliSafe sign-in code/);
    assert.deepEqual(await received(fake, "request"), []);
    await assert.rejects(box.command(["simplisafe", "add"], { input: `x?code=${code}\n` }), /SimpliSafe didn't take that sign-in/);

    assert.deepEqual(await addByCommand(home, box, "-control", "read-only"), [
        "skipped system OLD2: only SimpliSafe 3 systems work with the helper",
        "Entry Sensor Back Door", "Motion Sensor Hall", "Temperature Sensor Cellar", "Smoke and CO Detector Kitchen",
        "Smart Lock Front Lock", "camera Stoop", "camera Yard",
        "saved 2 SimpliSafe systems (read-only); restart tarnwel-server -bridge to show them in Home",
    ]);
    const listed = (await box.command(["simplisafe", "list"])).stdout.split("\n");
    assert.deepEqual(listed.slice(0, 4), [
        `user ${userID} (read-only)`, "  SimpliSafe FFEE  00C0FFEE", `  SimpliSafe 2C3D  ${base}`, "    Back Door  Entry Sensor  s-door",
    ]);

    await box.start("-bridge");
    await box.logged(/HomeKit camera Yard on TCP port/);
    const phone = await home.homekit(box);
    const writable = async () => (await phone.find("SimpliSafe 2C3D", "67")).description.perms.includes("pw");
    assert.equal(await writable(), false);
    const before = await layouts(phone);

    assert.match((await pageOfDevice(box, "")).text, /Alarm \(the base station\).*Home may only show them/);
    assert.match((await pageOfDevice(box, ":camera:c-stoop")).text, /Video doorbell.*no, it's wired/);
    await flipAll(await pageOfDevice(box, ":s-door"));
    await flipAll(await pageOfDevice(box, ":camera:c-yard"));
    assert.match((await pageOfDevice(box, ":s-door")).text, /In Home no/);

    // While the list of sensors fails, the saved ones stay.
    await fake.ask("answer", "/sensors", 500, "always");
    const prompt = await (await visit(box, "/add/simplisafe")).submit({ control: "arm-only" });
    const done = await prompt.submit({ pasted: await browse(home, linkOf(prompt)) });
    assert.match(done.text, /SimpliSafe 2C3D \(alarm\) Back Door \(Entry Sensor\)/);
    await fake.ask("resume");
    const { control, systems } = savedAccount(box);
    assert.equal(control, "arm-only");
    assert.deepEqual(systems[1].cameras[1], { uuid: "c-yard", name: "Yard", model: "SSOBCM4", battery: true, hidden: true, save_battery: true });
    await assertKeptSecret(box, secret, "/add/simplisafe", `/device/simplisafe:${base}`);

    await box.restart();
    await box.logged(/HomeKit camera Stoop on TCP port/);
    assert.equal(await writable(), true);
    const ids = all => JSON.stringify(all, (name, value) => (name === "perms" ? undefined : value));
    delete before["Back Door"];
    assert.equal(ids(await layouts(phone)), ids(before));
    await (await phone.find("Cellar", "temperature.current")).becomes(20);
    assert(!box.process.lines.some(line => line.includes("camera Yard")));

    await removeByCard(box, "SimpliSafe account");
    await box.restart();
    assert.equal((await phone.accessories()).some(({ name }) => name === "Cellar"), false);
});

trial("Home arms and locks, and follows events and polls", async home => {
    const { fake, box, phone, watch, change, push, current, target, bolt, key } = await start(home);
    await assert.rejects(target.write(night), { status: -70410 });
    await target.write(away);
    await fake.heard({ state: "away" });
    await fake.heard({ request: { path: /sensors$/ } });
    assert.equal(await current.read(), disarmed);  // during the exit delay

    // Events still arrive while all polls fail.
    const motion = await watch("Hall", "motion-detected");
    await fake.ask("hold", "/v1/subscriptions");
    await push(1132, { sid: sid + 1 });
    await push(3401);
    await push(1409, { sensorSerial: "s-hall" });
    await push(9703, { sensorSerial: "s-lock" });
    await push(1134, { sid: 0 });
    await current.event(triggered);
    await motion.event(true);
    await bolt.event(jammed);
    assert.deepEqual(current.events, [away, triggered]);
    await change(base, { alarmState: "HOME" });
    await fake.ask("resume");
    await current.event(stay);
    await bolt.event(unlocked);

    // Two writes meet an expired token: there is one refresh, and it is saved.
    await fake.ask("expire");
    await Promise.all([target.write(disarmed), key.write(locked)]);
    await current.event(disarmed);
    await bolt.event(locked);
    assert.deepEqual(await received(fake, "issued"), [savedAccount(box).token.refresh_token]);
    assert.deepEqual(await received(fake, "state"), ["away", "off"]);

    // A value that the cloud refuses is reset.
    await fake.ask("answer", "/doorlock", 500, 1);
    await key.write(unlocked);
    await box.logged(new RegExp(`simplisafe ${base}: unlock s-lock: simplisafe: set lock: HTTP 500$`));
    await key.becomes(locked);

    const [door, cellar, co] = [await watch("Back Door", "6A"), await watch("Cellar", "11"), await watch("Kitchen", "69")];
    await change("s-cellar", { status: { temperature: null } });
    await change("s-door", { status: { triggered: true }, flags: { lowBattery: true } });
    await change("s-kitchen", { status: { coTriggered: true } });
    await push(1429);
    await door.event(1);
    await co.event(1);
    assert.deepEqual([await cellar.read(), await (await phone.find("Back Door", "79")).read(), await (await phone.find("Kitchen", "76")).read()], [20, 1, 0]);
    await change("s-cellar", { status: { temperature: 14 } });
    await push(1429);
    assert.equal(await cellar.event(), -10);

    const fault = await watch("SimpliSafe", "77");
    await change(base, { isOffline: true });
    await push(1350);
    await fault.event(1);
    await push(1429);
    await (await phone.find("Back Door", "77")).becomes(1);
    await assert.rejects(target.write(stay), noResponse);
    await change(base, { isOffline: false });
    await push(3350);
    await fault.event(0);

    await box.stop();
    await fake.heard({ closed: 1000 });
});

trial("with arm-only, Home neither disarms nor unlocks", async home => {
    const { fake, box, current, target, bolt, key } = await start(home, "arm-only");
    await target.write(stay);
    await key.write(locked);
    await current.event(stay);
    await bolt.event(locked);

    await assert.rejects(target.write(disarmed), { status: -70404 });
    await assert.rejects(key.write(unlocked), { status: -70404 });
    await box.logged(new RegExp(`simplisafe ${base}: Home asked to disarm; arm-only, so not sent$`));
    const polls = () => fake.messages.filter(({ request }) => request?.path.endsWith("sensors")).length;
    const before = polls();
    await fake.until("a poll", () => polls() > before || undefined);
    assert.deepEqual([await target.read(), await key.read()], [stay, locked]);
    assert.deepEqual([await received(fake, "state"), await received(fake, "lock")], [["home"], ["lock"]]);
});
