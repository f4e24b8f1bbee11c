// A board's program under the emulator, in a home with every driver: see CMakeLists.txt.

import { assert, trial } from "../trial.mjs";
import { startEverything } from "../trial/everything.mjs";

// They are polled once a minute. To wait for that would take most of the trial's time.
const slow = { enphase: "Roof", flo: "Laundry" };

trial("a board runs a home with every driver", async home => {
    const { devices, phones } = await startEverything(home, { emulator: process.argv.slice(3) });
    const published = (await phones.main.accessories()).map(({ name }) => name);
    assert.deepEqual(Object.values(slow).filter(name => !published.includes(name)), []);
    await Promise.all(devices.filter(({ name }) => !(name in slow)).map(device => device.works()));
});
