// A Rain Bird's first certificate is saved, and no other one is accepted.

import { assert, trial } from "../trial.mjs";
import { received } from "../trial/driver.mjs";
import { startController } from "../trial/rainbird.mjs";

const running = { zone: 1, seconds: 600 };  // so that it is polled often
const savedBy = box => box.load("bridge/accounts.json").rainbird[0];

trial("another certificate gets no request, nor does port 80, until it is trusted", async home => {
    const { fake, account } = await startController(home, "Lawn", { running });
    const box = home.box({ hurry: true });
    box.save("bridge/accounts.json", { rainbird: [{ ...account, scheme: undefined, cert_sha256: undefined }] });
    await box.start("-bridge");
    await fake.heard({ sip: "4C" });
    assert.deepEqual(savedBy(box), account);

    const { certificate } = (await fake.ask("certificate")).find(said => said.certificate);
    const requests = (await received(fake, "sip")).length;
    const refused = /No Response in Home until it answers: rainbird: the controller's certificate changed; run tarnwel-server rainbird repin/;
    await box.logged(refused);
    // Without a scheme, the program would try port 80 after port 443 doesn't answer.
    await box.stop();
    box.save("bridge/accounts.json", { rainbird: [{ ...account, scheme: undefined }] });
    await box.restart();
    await box.logged(refused);
    assert.equal((await received(fake, "sip")).length, requests);

    assert.equal((await box.command(["rainbird", "repin"])).stdout, `Rain Bird ${account.serial}: certificate ${certificate} trusted.\n`);
    await box.restart();
    const phone = await home.homekit(box);
    await (await phone.find("Lawn", "in-use", "Zone 1")).becomes(1);
    assert.deepEqual(savedBy(box), { ...account, cert_sha256: certificate });
    assert(!(await received(fake, "connected")).includes(80));
});
