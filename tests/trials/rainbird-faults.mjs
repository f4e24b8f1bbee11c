// Rain Bird controllers that fail in every way.

import { assert, trial } from "../trial.mjs";
import { forAll, noResponse, received } from "../trial/driver.mjs";
import { startController } from "../trial/rainbird.mjs";

const running = { zone: 1, seconds: 600 };  // so that it is polled often

const failing = failure => ({ failure, spoil: ({ fake }) => fake.ask("fail", failure, 443), heal: ({ fake }) => fake.ask("heal") });
const answering = (failure, state, usual, why) => ({ failure, spoil: one => one.set(state), heal: one => one.set(usual), why });

trial("one that fails shows a fault, takes no writes, and heals", async home => {
    const all = await Promise.all([
        ...["refuse", "stall", "cut", "nonsense", "flood"].map(failing),
        answering("busy", { status: 503 }, { status: 200 }, "the controller is busy"),
        answering("short", { replies: { "4C": "CC0E" } }, { replies: {} }, "unexpected reply CC 0E"),
    ].map(async (one, index) => ({ ...one, controller: await startController(home, one.failure, { running, serial: `000000000000000${index}` }) })));
    const box = home.box({ hurry: true });
    box.save("bridge/accounts.json", { rainbird: all.map(({ controller }) => controller.account) });
    await box.start("-bridge");
    const phone = await home.homekit(box);

    await forAll(all, async ({ failure, controller, spoil, heal, why = "" }) => {
        const [fault, active] = await Promise.all(["status-fault", "active"].map(kind => phone.find(failure, kind, "Zone 1")));
        await active.becomes(1);
        await spoil(controller);
        await box.logged(new RegExp(`Rain Bird ${failure}: .*No Response in Home until it answers: rainbird: ${why}`));
        await assert.rejects(active.write(0), noResponse);
        await fault.becomes(value => value === 1 || value.status === noResponse.status);

        await heal(controller);
        await box.logged(new RegExp(`Rain Bird ${failure}: answering again`));
        await fault.becomes(0);
        await active.write(0);
        await controller.fake.heard({ sip: "4200" });
        assert(!(await received(controller.fake, "connected")).includes(80));
    });
});
