// Devices behind a real MQTT broker, controlled by an independent HomeKit controller.

import { assert, trial } from "../trial.mjs";
import { mosquitto } from "../trial/mosquitto.mjs";

const login = { user: "helper", password: "open sesame" };
const signedIn = ["-u", login.user, "-P", login.password];
const unreachable = { status: -70402 };

// A broker with a lamp and a thermometer, which are set up as a person would do it.
async function setUp(home, options) {
    const host = home.host("broker");
    const broker = await mosquitto(host, login);
    const box = home.box(options);
    await box.command(["mqtt", "add", "-host", "broker", "-user", login.user], { input: `${login.password}\n` });
    const add = (...words) => box.command(["mqtt", "add-thing", "-broker", "broker:1883", ...words]);
    await add("-name", "Lamp", "-type", "switch", "-get", "lamp/state", "-set", "lamp/set");
    await add("-name", "Cellar", "-type", "temperature", "-get", "+/celsius");
    const publish = (topic, payload) => host.run(["mosquitto_pub", ...signedIn, "-r", "-q", 1, "-t", topic, "-m", payload]);
    return { host, broker, box, add, publish };
}

trial("states come in, commands go out, and a mistyped topic disturbs no other thing", async home => {
    const { host, broker, box, add, publish } = await setUp(home);
    await assert.rejects(add("-name", "Typo", "-type", "motion", "-get", "sensor+"), /isn't a whole level/);
    const accounts = box.load("bridge/accounts.json");
    accounts.mqtt[0].things.unshift({ id: "typo", name: "Typo", type: "motion", get: "sensor+" });
    box.save("bridge/accounts.json", accounts);
    await publish("cellar/celsius", "12.34");

    await box.start("-bridge");
    await box.logged(/the topic "sensor\+" .*; skipped/);
    const phone = await home.homekit(box);
    await (await phone.find("Cellar", "temperature.current")).becomes(12.3);  // a retained message
    const on = await phone.find("Lamp", "on");
    await on.subscribe();
    await publish("lamp/state", " true ");
    await on.event(true);

    const lamp = host.start(["mosquitto_sub", ...signedIn, "-i", "lamp", "-t", "lamp/set", "-F", "got %p"]);
    await broker.logged(/Sending SUBACK to lamp/);
    await on.write(false);
    await lamp.logged(/^got false$/);
    await broker.logged(/Received PUBLISH from tarnwel-\w{12} \(d0, q0, r0, m0, 'lamp\/set'/);  // r0: not retained

    assert.equal(broker.lines.filter(line => /connected .* as tarnwel-/.test(line)).length, 1);
    assert(!box.process.lines.some(line => line.includes(login.password)));
});

trial("a broker that stops shows as a fault, then as no response, and all heals when it is back", async home => {
    const { host, broker, box, publish } = await setUp(home);
    await publish("cellar/celsius", "12");
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const on = await phone.find("Lamp", "on");
    const fault = await phone.find("Cellar", "status-fault");
    await fault.becomes(0);
    await fault.subscribe();

    await broker.stop();
    await fault.event(1);
    await assert.rejects(on.write(true), unreachable);
    await box.logged(/MQTT broker broker:1883: 3 polls failed/);
    await assert.rejects(on.read(), unreachable);

    await mosquitto(host, login);
    await box.logged(/answering again/);
    assert.equal(await on.read(), false);
    assert.equal(await fault.read(), 1);  // until there is a reading
    await publish("cellar/celsius", "13");
    await fault.event(0);
});

trial("a pulled cable is noticed, and doesn't hold up the stop", async home => {
    const { host, broker, box } = await setUp(home, { hurry: true });
    await box.start("-bridge");
    await broker.logged(/Sending PINGRESP to tarnwel-/);
    host.unplug();
    await box.logged(/3 polls failed/);
    await box.stop();
});
