// Combines the saved accounts of several makers. None of their devices answers.

import { readdirSync } from "node:fs";
import { relative } from "node:path";

import { assert, trial } from "../trial.mjs";
import { pageOf, password, signIn } from "../trial/page.mjs";

const away = "127.0.0.1";  // nothing listens there
const macs = { ring: "90:48:6c:00:00:01", rainbird: "cc:7b:5c:00:00:02", flo: "02:00:00:00:00:03" };
const accounts = {
    ring: [{ email: "ann@example.com", hardware_id: "h", refresh_token: "r", items: [
        { kind: "camera", id: "11", name: "Front Door", doorbell: true },
        { kind: "camera", id: "12", name: "Attic", hidden: true },
        { kind: "light", id: "11", name: "Porch" },
    ] }],
    simplisafe: [{ user_id: 7, token: { refresh_token: "r" }, systems: [{
        sid: 8, serial: "S8", name: "Alarm",
        sensors: [{ serial: "e1", type: 5, name: "Window" }], cameras: [{ uuid: "c1", name: "Hall" }],
    }] }],
    reolink: [{ serial: "R1", address: away, password: "p", name: "Yard", model: "E1" }],
    flo: [{ email: "bob@example.com", password: "p", devices: [{ id: "f1", mac: macs.flo, name: "Main", type: "flo_device" }] }],
    rainbird: [{ serial: "B1", address: away, mac: macs.rainbird, password: "p", zones: [3] }],
};

function savedBox(home) {
    const box = home.box();
    box.save("bridge/accounts.json", accounts);
    return box;
}

function includesInOrder(text, pieces) {
    let from = 0;
    for (const piece of pieces) {
        const at = text.indexOf(piece, from);
        assert(at >= 0, `"${piece}" is missing or too early in:\n${text.replace(/<svg.*?<\/svg>/gs, "")}`);
        from = at + piece.length;
    }
}

trial("discovery tells the saved devices from those still to be added", async home => {
    const box = savedBox(home);
    const neighbours = [];
    for (const [name, mac] of Object.entries({ ...macs, other: "cc:7b:5c:00:00:04" })) {
        const host = home.host(name);
        await host.run(["ip", "link", "set", "eth0", "address", mac]);
        await box.host.run(["ip", "neighbour", "replace", host.address, "lladdr", mac, "dev", "eth0", "nud", "stale"]);
        neighbours.push(mac);
    }
    const found = JSON.parse((await box.command(["discover", "-json"])).stdout);
    const shown = neighbours.map(wanted => found.find(({ mac }) => mac === wanted));
    assert.deepEqual(shown.map(({ brand, status }) => `${brand}: ${status}`),
        ["Ring: bridged", "Rain Bird: bridged", "Moen Flo: bridged", "Rain Bird: can-bridge"]);
});

trial("every account is in the mirror, on the page and in the snapshot", async home => {
    const box = savedBox(home);
    box.save("bridge/bridges.json", { bridges: [{ name: "Outside", drivers: ["ring", "rainbird"] }] });
    box.save("bridge/matter.json", { drivers: ["ring", "simplisafe", "flo", "rainbird"] });
    await box.start("-bridge");
    await box.logged(/child bridge Outside on TCP port \d+ with 2 devices/);
    await box.logged(/3 cameras to pair \(Front Door, Hall, Yard\)/);
    assert.match((await box.command(["bridge", "pin"])).stdout, /The cameras take this code too\. To pair: Front Door/);

    const hub = await home.matter(box);
    const mirrored = [];
    for (const { endpoint, value } of await hub.readAll("*", "BridgedDeviceBasicInformation", "vendorName")) {
        if (endpoint < 1000) continue;  // the helper's own
        const [{ deviceType }] = await hub.read(endpoint, "Descriptor", "deviceTypeList");
        mirrored.push(`${value} ${deviceType.toString(16)}`);
    }
    // A valve, a light, a leak sensor, a valve and a contact sensor.
    assert.deepEqual(mirrored.sort(), ["Moen 42", "Moen 43", "Rain Bird 42", "Ring 100", "SimpliSafe 15"]);

    const laptop = home.host("laptop");
    await signIn(box, laptop);
    const pages = {
        "/pair": ["Outside", "Front Door", "Hall", "Yard"],
        "/devices": ["/device/ring:camera:11", "/device/simplisafe:S8:camera:c1", "/camera/reolink:R1",
            ", zone 3", "1 device, valve close-only", "3 devices", "E1"],
        "/device/ring:light:11": ["Porch", "/add/ring"],
        "/device/simplisafe:S8:e1": ["Window", "/add/simplisafe"],
        "/camera/reolink:R1": ["Yard"],
        "/add/ring": ["Already set up: 1 account linked, with 3 devices."],
        "/add/simplisafe": ["Already set up: 1 account linked, with 2 devices."],
        "/add/flo": ["Already set up: 1 account linked, with 1 device."],
        "/add/rainbird": ["Already set up: 1 controller in Home."],
        "/add/remove": ["Reolink camera Yard (E1)", "Ring account ann@example.com (3 devices)", "SimpliSafe account",
            "Moen Flo account bob@example.com (1 devices)", "Rain Bird Sprinkler at "],
    };
    for (const [path, pieces] of Object.entries(pages)) includesInOrder((await laptop.fetch(pageOf(box) + path)).text, pieces);

    const { json: snapshot } = await laptop.fetch(`${pageOf(box)}/snapshot/download`, { form: { password } });
    const written = readdirSync(`${box.dir}/bridge`, { recursive: true, withFileTypes: true })
        .filter(entry => entry.isFile() && !entry.name.startsWith(".") && !entry.name.endsWith(".lock"))
        .map(entry => relative(box.dir, `${entry.parentPath}/${entry.name}`));
    assert.equal(written.filter(path => path.endsWith("/hap.json")).length, 5);
    assert.deepEqual(written.filter(path => !(path in snapshot.files)), []);
});
