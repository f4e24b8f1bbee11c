// UniFi consoles that fail, or that were replaced by another device.

import { assert, trial } from "../trial.mjs";
import { forAll, noResponse, received, removeByCard, visit } from "../trial/driver.mjs";
import { add, polls, startConsole } from "../trial/unifiprotect.mjs";

async function startBridge(home, accounts) {
    const box = home.box({ hurry: true });
    box.save("bridge/accounts.json", { unifiprotect: accounts });
    await box.start("-bridge");
    return { box, phone: await home.homekit(box) };
}

trial("a console with another certificate gets no request, though it would resume the session", async home => {
    const consoles = await Promise.all(["TLSv1.2", "TLSv1.3"].map(async (failure, n) => {
        const started = await startConsole(home, `Console${n}`, [{ id: failure, name: failure }]);
        await started.fake.ask("tls", failure);
        return { failure, ...started };
    }));
    const unpinned = await startConsole(home, "Unpinned", [{ id: "c1" }]);
    const { box, phone } = await startBridge(home, [...consoles.map(({ account }) => account), { ...unpinned.account, pin: undefined }]);
    await forAll(consoles, async one => {
        const { failure, fake, account } = one;
        const motion = await phone.find(failure, "22");
        await polls(one, 1);
        await fake.ask("hangup");
        await polls(one, 2);
        assert((await received(fake, "handshake")).length > 1);

        await fake.ask("certificate");
        const before = (await received(fake, "request")).length;
        await motion.becomes(noResponse);
        await assert.rejects(add(box, account.address), /the console's certificate isn't the one it had when it was added/);
        assert.equal((await received(fake, "request")).length, before);
    });
    assert.match((await visit(box, "/")).text, /the console's certificate changed since it was added/);

    await polls(unpinned, 1);
    await unpinned.fake.ask("certificate");
    await polls(unpinned, 2);

    const [{ account, fake }] = consoles;
    await removeByCard(box, "UniFi Protect Console0");
    await add(box, account.address);
    assert.equal(box.load("bridge/accounts.json").unifiprotect.at(-1).pin, (await received(fake, "fingerprint")).at(-1));
});

trial("a console that fails shows as no response, and heals", async home => {
    const failures = ["refuse", "stall", "cut", "nonsense", "flood", "password"];
    const consoles = await Promise.all(failures.map(async failure => ({ failure, ...(await startConsole(home, failure, [{ id: failure, name: failure }], { password: "old" })) })));
    const { box, phone } = await startBridge(home, consoles.map(({ account }) => ({ ...account, password: "old" })));
    await forAll(consoles, async one => {
        const { failure, fake } = one;
        const [motion, fault] = [await phone.find(failure, "22"), await phone.find(failure, "77")];
        await fault.subscribe();
        await polls(one, 1);
        if (failure === "password") {
            await fake.ask("password", "new");
            await fake.ask("expire");
            await box.logged(/polls failed.*: the console refused the username or password/);
        } else {
            await fake.ask("fail", failure);
        }
        await fault.event(1);
        await motion.becomes(noResponse);

        await fake.ask("set", failure, '{"isMotionDetected":true}');
        await fake.ask(...(failure === "password" ? ["password", "old"] : ["heal"]));
        await fault.event(0);
        await motion.becomes(true);
    });
});
