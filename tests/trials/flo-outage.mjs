// A bridge that starts during an outage of Moen Flo's cloud.

import { assert, trial } from "../trial.mjs";
import { startFlo } from "../trial/flo.mjs";

trial("every failure shows as a fault, costs no session, and heals", async home => {
    const { fake, account } = await startFlo(home);
    const box = home.box({ hurry: true });
    box.save("bridge/accounts.json", { flo: [account] });
    let fault;
    for (const failure of ["stall", "cut", "nonsense", "flood", "refuse"]) {
        await fake.ask("fail", failure);
        await (box.process ? box.restart() : box.start("-bridge"));
        fault ??= await (await home.homekit(box)).find("Main", "77", "Main");
        await fault.becomes(1);
    }
    assert.deepEqual(box.load("bridge/accounts.json").flo[0].session, account.session);
    await fake.ask("heal");
    await fault.becomes(0);
});
