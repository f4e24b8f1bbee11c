// The activities of Harmony hubs as switches, controlled by an independent HomeKit controller.

import { assert, eventually, trial } from "../trial.mjs";
import { addByCard, assertIdsStay, fakesToFail, forAll, noResponse, received } from "../trial/driver.mjs";

const [watchTV, music] = ["31000001", "31000002"];

trial("switches start activities, and follow the hub's remote", async home => {
    const [attic, hub] = await Promise.all([home.host("attic").fake("harmony", 111), home.host("den").fake("harmony", 12345678)]);
    const box = home.box();
    await assert.rejects(box.command(["harmony", "add", "-host", "box"]), /no Harmony Hub answers at box: /);
    const { stdout } = await box.command(["harmony", "add", "-host", "attic"]);
    assert.equal(stdout, "saved Harmony Hub at attic with 2 activities; restart the helper to bring it into Home\n");
    const { provisioning } = await attic.heard({ provisioning: '{"id":1,"cmd":"setup.account?getProvisionInfo","params":{}}' });
    assert.equal(provisioning.length, 59);
    await attic.heard({ opened: "/?domain=svcs.myharmony.com&hubId=111" });
    await attic.heard({ closed: 1000 });

    await box.start("-bridge");
    assert.match((await addByCard(box, "harmony", { host: "den", name: " Den " })).text, /Den \(2 activities\)/);
    await addByCard(box, "harmony", { host: "den" });  // keeps its name
    const listed = "Harmony Hub  attic  harmony:111  2 activities\nDen  den  harmony:12345678  2 activities\n";
    assert.equal((await box.command(["harmony", "list"])).stdout, listed);

    await hub.ask("notify", music, 2);
    await box.restart();
    const phone = await home.homekit(box);
    const [tv, radio] = [await phone.find("Den", "on", "Watch TV"), await phone.find("Den", "on", "Music")];
    await radio.becomes(true);
    const link = async () => (await box.host.run(["ss", "--tcp", "--options", "dport", "8088"])).stdout;
    await eventually(async () => /timer:\(keepalive/.test(await link()));  // TCP keepalive detects a pulled cable
    await tv.subscribe();
    await radio.subscribe();
    await tv.write(true);
    await radio.event(false);
    await radio.write(false);  // it isn't running, so this sends nothing
    await tv.write(false);
    await tv.event(false);
    assert.deepEqual(await received(hub, "started"), [watchTV, "-1"]);

    await hub.ask("notify", watchTV, 1);  // this only reports the start
    await hub.ask("notify", music, 2);
    await radio.event(true);
    await hub.ask("notify", music, 0);
    await radio.event(false);
    assert.deepEqual(tv.events, [true, false]);

    await hub.ask("deny", 503);
    await assert.rejects(tv.write(true), noResponse);
    assert.equal(await tv.read(), false);

    await assertIdsStay(box, phone, { label: "Harmony Hub (Harmony Hub)", gone: ["Harmony Hub"] });
});

trial("a hub that fails shows as no response, and the link is back when it has healed", async home => {
    const hubs = await fakesToFail(home, "harmony", ({ number }) => [number]);
    const box = home.box({ hurry: true });
    for (const { failure } of hubs) await box.command(["harmony", "add", "-host", failure, "-name", failure]);
    await box.start("-bridge");
    const phone = await home.homekit(box);
    await forAll(hubs, async ({ failure, fake }) => {
        const tv = await phone.find(failure, "on", "Watch TV");
        await tv.becomes(false);
        await fake.ask("fail", failure);
        await assert.rejects(tv.write(true), noResponse);
        // A stalled hub can't be told from a hub that has nothing to report.
        if (failure !== "stall") {
            await box.logged(new RegExp(`${failure}: 3 polls failed`));
            await assert.rejects(tv.read(), noResponse);
        }
        await fake.ask("heal");
        await fake.ask("notify", watchTV, 2);
        await tv.becomes(true);
        await fake.heard({ ping: true });
    });

    await hubs[0].fake.ask("fail", "stall");
    hubs[1].host.unplug();
    await box.stop();  // must not wait for either of them
});

trial("one lost packet while nothing happens doesn't end the link", async home => {
    const den = home.host("den");
    const hub = await den.fake("harmony", 12345678);
    const box = home.box({ hurry: true, env: { HURRY_TCP: "1" } });
    box.save("bridge/accounts.json", { harmony: [{ id: "12345678", host: den.address, name: "Den", activities: [{ id: watchTV, label: "Watch TV" }] }] });
    await box.start("-bridge");
    const tv = await (await home.homekit(box)).find("Den", "on", "Watch TV");
    await tv.becomes(false);
    // Of the packets without data only the next one gets lost.
    const lost = "tcp dport 8088 ip length 52 limit rate 1/day burst 1 packets drop";
    await den.run(["nft", `add table inet lossy; add chain inet lossy in { type filter hook input priority 0; }; add rule inet lossy in ${lost}`]);
    await hub.heard({ ping: true });
    assert.equal((await received(hub, "opened")).length, 1);
});
