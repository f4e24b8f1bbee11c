// Enphase gateways that fail. Their polls are a minute apart.

import { assert, trial } from "../trial.mjs";
import { forAll, noResponse, received } from "../trial/driver.mjs";
import { startEnlighten, startGateway } from "../trial/enphase.mjs";

trial("a gateway that fails shows a fault and then no response, keeps its token, and heals", async home => {
    const cloud = await startEnlighten(home);
    const gateways = await Promise.all(["refuse", "stall", "cut", "nonsense", "flood"].map(async failure => {
        const gateway = await startGateway(home, failure);
        await gateway.fake.ask("fail", failure);
        return { failure, ...gateway };
    }));
    const box = home.box({ hurry: true });
    box.save("bridge/accounts.json", { enphase: gateways.map(({ account }) => account) });
    await box.start("-bridge");
    const phone = await home.homekit(box);
    await forAll(gateways, async ({ failure, fake, account }) => {
        const [light, fault] = await Promise.all(["6B", "77"].map(type => phone.find(failure, type, `${failure} Production`)));
        await fault.becomes(value => value === 1 || value.status === noResponse.status);
        await box.logged(/polls failed.*: enphase: \/production.json: /);
        await light.becomes(noResponse);

        await fake.ask("heal");
        await light.becomes(1234);
        await fault.becomes(0);
        assert.equal((await received(fake, "token")).at(-1), account.token);
    });
    assert.deepEqual(await received(cloud, "request"), []);
});
