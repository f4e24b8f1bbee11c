// A leak at a Moen Flo detector while the cloud fails. Its polls are a minute apart.

import { assert, trial } from "../trial.mjs";
import { noResponse, received } from "../trial/driver.mjs";
import { startFlo } from "../trial/flo.mjs";

trial("a leak is an event, and no failure of the cloud ends it", async home => {
    const { fake, account } = await startFlo(home);
    const box = home.box({ hurry: true });
    box.save("bridge/accounts.json", { flo: [account] });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const [active, alert, valveFault] = await Promise.all([phone.find("Main", "active"), phone.find("Main", "70"), phone.find("Main", "77", "Main")]);
    const [leak, fault] = [await phone.find("Cellar", "70"), await phone.find("Cellar", "77", "Cellar")];
    await (await phone.find("Cellar", "68")).becomes(55);
    for (const one of [alert, valveFault, leak, fault]) await one.subscribe();

    await fake.ask("set", "d1", '{"fwProperties":{"telemetry_water":true}}');
    await fake.ask("set", "s1", '{"notifications":{"pending":{"criticalCount":1}}}');
    await Promise.all([leak.event(1), alert.event(1)]);

    await fake.ask("answer", "/devices/d1", 200, "always");
    await fake.ask("answer", "/devices/s1", 200, "always", "<html>");
    await Promise.all([fault.event(1), valveFault.event(1)]);
    await box.logged(/polls failed.*: flo: device: the answer names no device/);
    await assert.rejects(active.write(0), noResponse);

    await fake.ask("resume");
    await Promise.all([fault.event(0), valveFault.event(0)]);
    await box.logged(/Flo Cellar: answering again/);
    assert.deepEqual([leak.events, alert.events, await received(fake, "valve")], [[1], [1], []]);
});
