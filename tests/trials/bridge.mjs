// The HomeKit bridge as a whole: its setup code, its ids, child bridges, its limit, and two writers of its file.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

import { assert, eventually, trial } from "../trial.mjs";
import { pageOf, signIn } from "../trial/page.mjs";

const times = (count, make) => Array.from({ length: count }, (_, i) => make(i));
const switches = count => times(count, i => ({ id: `s${i}`, name: `Switch ${i}`, kind: "switch" }));

// Reads the drawing like a phone's camera, and gives the setup code in it.
async function scan(phone, printed) {
    const rows = printed.split("\n").filter(line => /^[ ▀▄█]+$/.test(line))
        .flatMap(line => ["▀█", "▄█"].map(dark => [...line].map(cell => (dark.includes(cell) ? "1111" : "0000")).join("")));
    const picture = join(phone.home.folder, "pin.pbm");
    writeFileSync(picture, `P1\n${rows[0].length} ${4 * rows.length}\n${rows.map(row => `${row}\n`.repeat(4)).join("")}`);
    const { stdout } = await phone.run(["zbarimg", "--quiet", "--raw", "--nodbus", picture]);
    const number = parseInt(stdout.match(/^X-HM:\/\/(\w{9})\w{4}\n$/)[1], 36);
    return String(number % 2 ** 27).padStart(8, "0").replace(/(...)(..)(...)/, "$1-$2-$3");
}

async function ids(phone) {
    return (await phone.accessories()).flatMap(({ aid, name, services }) =>
        services.flatMap(({ characteristics }) => characteristics.map(({ iid, kind }) => `${name} ${kind} ${aid}.${iid}`)));
}

// Waits until avahi resolves a bridge of that name with this text in its record.
function advertised(viewer, name, text) {
    viewer.avahi();
    return eventually(async () => {
        const { stdout } = await viewer.run(["avahi-browse", "-rpt", "_hap._tcp"]);
        const records = stdout.replaceAll("\\032", " ").split("\n").filter(line => line.startsWith("="));
        assert(records.some(record => record.includes(`;${name} `) && record.includes(`"${text}"`)), stdout);
        return true;
    });
}

trial("it is paired by its drawing, and keeps every id over a power cut", async home => {
    const box = home.box();
    box.save("bridge/accounts.json", { virtual: switches(3) });
    const code = await scan(home.host("phone"), (await box.command(["bridge", "pin"])).stdout);
    await box.start("-bridge");
    await box.logged(/HomeKit bridge on TCP port 51826 with 3 devices, ready to pair/);

    const phone = await home.homekit(box, { code });
    await advertised(home.host("viewer"), "Tarnwel Bridge", "sf=0");
    assert.match((await box.command(["bridge", "pin"])).stdout, /Paired with a home already/);
    const on = await phone.find("Switch 1", "on");
    await on.write(true);
    const before = await ids(phone);

    await box.kill();
    box.save("bridge/accounts.json", { virtual: switches(3).reverse() });
    await box.restart();
    assert.deepEqual(await ids(phone), before);
    assert.equal(await on.read(), true);
});

trial("151 accessories are too many for one bridge, but not with a child bridge", async home => {
    const box = home.box();
    const things = times(50, i => ({ id: `t${i}`, name: `Plug ${i}`, type: "switch", set: `plug/${i}` }));
    box.save("bridge/accounts.json", { virtual: switches(100), mqtt: [{ id: "b", host: "127.0.0.1:1883", things }] });
    await box.start("-bridge");
    await box.logged(/bridge: hap: 151 accessories.*; the HomeKit bridge isn't running/);
    const hub = await home.matter(box);
    assert.equal(await hub.read(0, "BasicInformation", "vendorName"), "Tarnwel");

    box.save("bridge/bridges.json", { bridges: [{ name: "Attic", drivers: ["mqtt"] }] });
    await box.restart();
    await box.logged(/child bridge Attic on TCP port \d+ with 50 devices/);
    await box.logged(/HomeKit bridge on TCP port 51826 with 100 devices/);
});

trial("a child bridge has a record of its own and takes the same code", async home => {
    const box = home.box();
    const viewer = home.host("viewer");
    box.save("bridge/accounts.json", { virtual: switches(2) });
    box.save("bridge/bridges.json", { bridges: [{ name: "Den", drivers: ["virtual"] }] });
    await box.start("-bridge");
    await advertised(viewer, "Den", "sf=1");

    const phone = await home.homekit(box, { bridge: "Den" });
    assert.deepEqual((await phone.accessories()).map(({ name }) => name), ["Den", "Switch 0", "Switch 1"]);
    await (await phone.find("Switch 0", "on")).write(true);
    await advertised(viewer, "Den", "sf=0");
    await advertised(viewer, "Tarnwel Bridge", "sf=1");
    assert.match((await box.command(["bridge", "pin"])).stdout, /take this code too: Den \(virtual, paired\)\./);
});

trial("fifty commands and the web page save at once, and nothing is lost", async home => {
    const box = home.box();
    const laptop = home.host("laptop");
    const file = join(box.dir, "bridge/accounts.json");
    box.save("bridge/accounts.json", {});
    writeFileSync(file, '{"mqtt":[{"id":"b","host":"127.0.0.1:1883"}],"foreign":[1.50,{"b":1,"a":2}]}');
    await box.start("-bridge");
    await signIn(box, laptop);

    let adding = true;
    const commands = Promise.all(times(50, i =>
        box.command(["mqtt", "add-thing", "-broker", "b", "-name", `Plug ${i}`, "-type", "switch", "-set", `plug/${i}`]),
    )).finally(() => (adding = false));
    let made = 0;
    const page = (async () => {
        while (adding) await laptop.fetch(`${pageOf(box)}/add/virtual`, { form: { name: `Switch ${made++}`, kind: "switch", seconds: 0 } });
    })();
    while (adding) {
        box.load("bridge/accounts.json");  // throws if the file is incomplete
        await new Promise(setImmediate);
    }
    await Promise.all([commands, page]);

    const { mqtt, virtual } = box.load("bridge/accounts.json");
    assert.equal(new Set(mqtt[0].things.map(({ name }) => name)).size, 50);
    assert.equal(virtual.length, made);
    assert(readFileSync(file, "utf8").replace(/\s/g, "").includes('"foreign":[1.50,{"b":1,"a":2}]'));
});
