// A new Reolink camera gets its Wi-Fi over Bluetooth.

import { assert, trial } from "../trial.mjs";
import { startBluetooth } from "../trial/bluetooth.mjs";
import { addByCard } from "../trial/driver.mjs";
import { uid } from "../trial/reolink.mjs";

const ours = "Reolink_d32nTppG9Jym4aTC";
const neighbours = "Reolink_AAAAAAAAAAAAAAAA";

const send = (box, ...words) =>
    box.run(["reolink", "bluetooth", ...words], { input: "secret123\n", mayFail: true });
const said = (daemon, member) => daemon.messages.filter(message => member in message).map(message => message[member]);

trial("the camera of the UID is found, and gets the Wi-Fi as it was typed", async home => {
    const { env, daemon } = await startBluetooth(home, [{ name: neighbours }, { name: "Kettle" }, { name: ours, piece: 3 }]);
    const box = home.box({ env, hurry: true });
    assert.equal((await send(box, "-scan", "-uid", "9527 0000 abcd efgh")).stdout,
        `The UID's name: ${ours}\n${neighbours}  EC:71:DB:00:00:00  -61 dBm\n${ours}  EC:71:DB:00:00:02  -61 dBm\n` +
        "2 Reolink cameras waiting, of 3 devices heard\n");

    const { stdout, stderr } = await send(box, "-ssid", "A&B <x>", "-country", "de", "-uid", uid, "-v");
    assert.match(stdout, /The camera joined the Wi-Fi\.\n$/, stderr);
    assert(!stdout.includes("secret123"));
    await daemon.heard({ hello: 185 });
    await daemon.heard({ on: ours, command: '{"cmd":4,"id":1,"data":{"s":"A&B <x>","p":"secret123","c":"DE"}}' });
    await daemon.heard({ called: "Disconnect" });
    assert.deepEqual(said(daemon, "called"),
        ["StartDiscovery", "StopDiscovery", "StartDiscovery", "StopDiscovery", "Connect", "StopNotify", "Disconnect"]);
});

trial("a lone camera gets the password only when no UID says that it is another", async home => {
    const { env, daemon } = await startBluetooth(home, [{ name: neighbours, code: 3 }]);
    const box = home.box({ env, hurry: true });
    assert.match((await send(box, "-ssid", "Haus", "-uid", uid)).stderr, /none is the one with this UID/);
    await daemon.heard({ called: "StopDiscovery" });
    assert.deepEqual(said(daemon, "on"), []);

    assert.match((await send(box, "-ssid", "Haus")).stderr, /couldn't join the Wi-Fi \(code 3, result 0\)/);
    await daemon.heard({ command: /"c":"US"/ });
    await daemon.heard({ called: "Disconnect" });
});

const firstForm = { ssid: "Küche", password: "geheim 12", uid, camera: "secret12" };
const overBluetooth = { bt: ["Send it the Wi-Fi over Bluetooth instead"] };

trial("the wizard sends a Wi-Fi that no code can hold", async home => {
    const { env, daemon } = await startBluetooth(home, [{ name: ours }]);
    const box = home.box({ env: { ...env, TARNWEL_COUNTRY: "at" } });
    await box.start();
    assert.match((await addByCard(box, "reolink", firstForm, overBluetooth)).text, /The camera has your Wi-Fi.*by its UID\./);
    await daemon.heard({ command: '{"cmd":4,"id":1,"data":{"s":"Küche","p":"geheim 12","c":"AT"}}' });
});

trial("the wizard says when there is no Bluetooth", async home => {
    const box = home.box(await startBluetooth(home));
    await box.start();
    const page = await (await addByCard(box, "reolink", firstForm)).submit(overBluetooth);
    assert.match(page.error, /^This computer has no Bluetooth/);
});
