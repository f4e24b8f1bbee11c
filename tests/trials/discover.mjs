// Lists the devices on the network, by the command and by the settings API.

import { writeFileSync } from "node:fs";
import { join } from "node:path";

import { assert, eventually, trial } from "../trial.mjs";

trial("devices show with what can be done with them, and the helper's own node never does", async home => {
    const token = "sixteen-characters";
    const tokenFile = join(home.folder, "token");
    writeFileSync(tokenFile, token);
    const box = home.box();
    await box.start("-bridge", "-discover", "-api", ":8751", "-api-token-file", tokenFile);
    const hub = await home.matter(box);

    const plug = home.host("plug");
    plug.avahi();
    await plug.start(["avahi-publish", "-s", "Plug", "_hap._tcp", 80, "id=aa:bb:cc:dd:ee:01", "sf=1", "ci=7", "md=P1"])
        .logged(/Established/);
    const tv = home.host("tv");
    const answering = await tv.fake("ssdp", "Television/1.0");
    const bell = home.host("bell");
    await bell.run(["ip", "link", "set", "eth0", "address", "90:48:6c:00:00:01"]);
    await bell.fetch(`http://${box.host.address}:8750/healthz`);  // now the box knows it as a neighbour

    // Questions of a scan that don't name the interface leave by this route to nowhere.
    await box.host.run(["sh", "-c", "ip link add void type veth && ip link set void up && ip route add 224/4 dev void"]);

    const summary = devices => devices.map(({ status, kind, name, brand, addr }) => [status, kind, name, brand, addr]);
    const { stdout } = await box.command(["discover", "-json"]);
    assert.match(stdout, /\]\n$/);
    const printed = JSON.parse(stdout);
    const ownName = printed.find(({ brand }) => brand === "Tarnwel")?.name;
    assert.match(ownName, /^Tarnwel Bridge/);
    const wanted = [
        ["pair-directly", "hap outlet", "Plug", undefined, plug.address],
        ["needs-account", "arp", undefined, "Ring", bell.address],
        ["bridged", "hap bridge", ownName, "Tarnwel", box.host.address],
        ["unsupported", "ssdp", "Television/1.0", undefined, tv.address],
    ];
    const others = devices => devices.filter(({ addr }) => addr !== hub.host.address);
    assert.deepEqual(summary(others(printed)), wanted);
    await answering.heard({ asked: /^M-SEARCH \* HTTP\/1.1\r\n.*ST: ssdp:all\r\n\r\n$/s });

    const api = (method, path, bearer = token) =>
        plug.fetch(`http://box:8751${path}`, { method, headers: { Authorization: `Bearer ${bearer}` } });
    const finished = () => eventually(async () => {
        const { json } = await api("GET", "/v1/discovered");
        return !json.running && json;
    });
    await finished();
    assert.equal((await api("POST", "/v1/discover", "wrong")).status, 401);
    assert.equal((await api("POST", "/v1/discover")).status, 202);
    assert.deepEqual(summary(others((await finished()).devices)), wanted);

    // The settings API behind the two routes still receives request bodies.
    const set = await plug.fetch("http://box:8751/v1/timers/1", {
        method: "PUT", headers: { Authorization: `Bearer ${token}` }, json: { seconds: 90 },
    });
    assert.equal(set.status, 204, set.text);
});
