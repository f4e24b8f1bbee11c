// Whatever is lost while a Rain Bird's schedule is written: a mix of old and new pages never has a start time.
//
// EVERY_FAULT=1 in the environment tries every step and every pair of steps, which takes some minutes.

import { isDeepStrictEqual } from "node:util";

import { assert, trial } from "../trial.mjs";
import { startGarden } from "../trial/rainbird.mjs";

const everyFault = Boolean(process.env.EVERY_FAULT);
const range = (first, last) => Array.from({ length: last - first + 1 }, (_, i) => first + i);

// The numbers of a check's exchanges. Each of the four writes is followed by a read.
const [startsOff, days, runTimes, starts, lastRead, lastStep] = [19, 21, 23, 25, 26, 40];
const writing = range(startsOff, lastRead);
const undoLength = step => (step < days ? 2 : 8);
const cutsInUndo = step => range(step, step + undoLength(step) - 1);

const program = { 10: "a00010540203016400", 60: "a00060012cffffffffffff", 80: "a00080002800000000002800000000" };
const noStarts = "a00060ffffffffffffffff";
const rain = { rain: 6 };

// Tries the plans (see the fake) in `count` gardens in parallel, each time from the old pages. `attempt` gets
// the garden, the plan, and a function that asserts that the pages are the "old" or the "new" ones.
async function tryAll(home, count, plans, attempt) {
    const left = [...plans];
    const failures = [];
    const gardens = await Promise.all(range(1, count).map(number => startGarden(home, `g${number}`)));
    await Promise.all(gardens.map(async garden => {
        const { controller, controller: { fake } } = garden;
        const { pages, clock } = await controller.state();
        const whole = { old: pages, new: { ...pages, ...program } };
        const isSafe = seen => seen[60] === noStarts || Object.values(whole).some(one => isDeepStrictEqual(seen, one));
        const assertPages = async which => assert.deepEqual((await controller.state()).pages, whole[which]);

        for (let plan; failures.length === 0 && (plan = left.shift());) {
            await fake.ask("plan", "{}");  // so that a new start can read the controller
            await garden.ready();
            const first = fake.messages.length;
            await controller.set({ pages, clock, delay: 0 });
            await fake.ask("plan", JSON.stringify(plan));
            await attempt(garden, plan, assertPages).then(async () => {
                await fake.ask("wait", 0);
                assert.deepEqual(fake.messages.slice(first).filter(said => said.pages && !isSafe(said.pages)), []);
            }).catch(cause => failures.push(new Error(`${JSON.stringify(plan)}: ${cause.message}`, { cause })));
        }
    }));
    if (failures.length > 0) throw failures[0];
}

trial("a reply is lost, the controller falls silent, or both", home => {
    const steps = everyFault ? range(1, lastStep) : writing;
    const plans = [
        ...steps.map(lose => ({ lose })),
        ...(everyFault ? steps : [days, runTimes + 1, starts + 1]).map(step => ({ last: step - 1 })),
        ...(everyFault ? writing : [starts]).flatMap(lose => cutsInUndo(lose).map(last => ({ lose, last }))),
    ];
    return tryAll(home, everyFault ? 6 : 4, plans, async (garden, { lose, last }, assertPages) => {
        const said = (await garden.check(rain)).at(-1);
        const failed = lose ?? last + 1;
        if (!writing.includes(failed)) {
            assert.match(said, /unreachable.*; the controller keeps its last schedule$/);
            await assertPages(failed < startsOff ? "old" : "new");
        } else if (last === undefined) {
            assert.match(said, /and the old (starts are|schedule is) back/);
            await assertPages("old");
        } else {
            assert.match(said, /back failed .*; the old pages are in .*-original.json$/);
            await garden.controller.fake.ask("plan", "{}");
            await garden.check();  // the next one repairs it
            await assertPages("new");
        }
    });
});

trial("the program is stopped during a write", home => {
    const plans = everyFault
        ? writing.flatMap(hold => [{ hold }, ...cutsInUndo(hold).map(last => ({ hold, last }))])
        : [{ hold: startsOff }, { hold: runTimes }, { hold: starts }, { hold: starts, last: starts + 3 }];
    return tryAll(home, everyFault ? 10 : plans.length, plans, async (garden, { last }, assertPages) => {
        const { box, controller } = garden;
        const { lines } = box.process;
        await garden.begin(rain);
        await controller.fake.heard({ held: Boolean });
        await box.stop();
        if (last === undefined) await assertPages("old");
        else assert.match(lines.join("\n"), /back failed .*; the old pages are in /);
    });
});
