// ratgdo boards that fail.

import { assert, trial } from "../trial.mjs";
import { forAll, noResponse, received } from "../trial/driver.mjs";
import { startBoard } from "../trial/ratgdo.mjs";

const [open, closed] = [0, 1];

trial("a board that fails or loses its power shows a fault, and heals", async home => {
    const failures = ["refuse", "stall", "cut", "nonsense", "flood", "unplugged"];
    const boards = await Promise.all(failures.map(async failure => ({ failure, ...(await startBoard(home, failure)) })));
    const box = home.box({ hurry: true, env: { HURRY_TCP: "1" } });
    box.save("bridge/accounts.json", { ratgdo: boards.map(({ account }) => account) });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    await forAll(boards, async ({ failure, host, fake }) => {
        const [current, target, fault] = await Promise.all(["E", "32", "77"].map(type => phone.find(failure, type)));
        await fake.ask("set", "door", '{"state":"OPEN"}');
        await current.becomes(open);
        await fault.subscribe();

        if (failure === "unplugged") host.unplug();
        else await fake.ask("fail", failure);
        if (failure === "stall") await assert.rejects(target.write(closed), noResponse);  // a quiet stream is no fault
        else await fault.event(1);
        if (failure !== "stall" && failure !== "unplugged") await current.becomes(noResponse);

        await fake.ask("set", "door", '{"state":"CLOSED"}');
        if (failure === "unplugged") host.plug();
        else await fake.ask("heal");
        await current.becomes(closed);
        await fault.becomes(0);
        assert.deepEqual(await received(fake, "command"), []);
    });
});
