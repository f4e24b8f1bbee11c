// The long pauses of SimpliSafe's driver. Both run in parallel.

import { assert, trial } from "../trial.mjs";
import { noResponse } from "../trial/driver.mjs";
import { startSimpliSafe } from "../trial/simplisafe.mjs";

const hurriedSecond = 200;  // milliseconds

trial("after a 403 nothing is asked for five minutes; meanwhile the event socket notices a pulled cable", async home => {
    const { host, fake, account } = await startSimpliSafe(home);
    const box = home.box({ hurry: true });
    box.save("bridge/accounts.json", { simplisafe: [account] });
    await fake.ask("answer", "/sensors", 403, 1);
    await box.start("-bridge");
    await fake.heard({ request: { path: /sensors$/ } });
    const phone = await home.homekit(box);
    await assert.rejects((await phone.find("SimpliSafe", "67")).write(1), noResponse);

    await fake.heard({ ping: true });
    host.unplug();
    await box.logged(/simplisafe: event socket: .*: connection timed out$/);
    host.plug();
    await fake.heard({ identified: true });  // this makes the driver poll the systems

    await (await phone.find("Cellar", "temperature.current")).becomes(20);
    const [, refused, next] = fake.messages.filter(({ request }) => request?.host === "api.simplisafe.com");
    assert.match(refused.request.path, /sensors$/);
    assert(next.at - refused.at >= 300 * hurriedSecond, `asked again after ${next.at - refused.at} ms`);
});
