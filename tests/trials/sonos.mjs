// Sonos rooms, controlled by an independent HomeKit controller.

import { assert, eventually, trial } from "../trial.mjs";
import { addByCard, assertIdsStay, fakesToFail, forAll, noResponse, received, visit } from "../trial/driver.mjs";

const playerID = number => `RINCON_000E58A0B1C${number}01400`;
const oddName = "A & B <1>";

async function player(home, host, number, room) {
    const member = { id: playerID(number), host: home.host(host).address, room };
    return { member, fake: await home.host(host).fake("sonos", member.id) };
}

// Tells all players the current groups, each with its coordinator first.
async function group(...groups) {
    const topology = JSON.stringify(groups.map(players => players.map(({ member }) => member)));
    await Promise.all(groups.flat().map(({ fake }) => fake?.ask("topology", topology)));
}

const set = ({ fake }, state) => fake.ask("set", JSON.stringify(state));

async function room(phone, name) {
    return {
        playing: await phone.find(name, "on", "switch"),
        fault: await phone.find(name, "status-fault"),
        audible: await phone.find(name, "on", "lightbulb"),
        volume: await phone.find(name, "brightness", `${name} Volume`),
    };
}

trial("playing goes to the group's coordinator and volume to the room, whatever it is called", async home => {
    const [attic, kitchen, den] = await Promise.all([
        player(home, "attic", 1, "Attic"), player(home, "kitchen", 2, "Kitchen"), player(home, "den", 3, oddName),
    ]);
    const hidden = (number, mark) => ({ member: { ...den.member, id: playerID(number), [mark]: 1 } });
    await group([attic]);
    await group([kitchen, den, hidden(4, "Invisible")], [hidden(5, "IsZoneBridge")]);
    await set(den, { volume: 40, mute: 1, large: true });
    await set(kitchen, { large: true });

    const box = home.box();
    await assert.rejects(box.command(["sonos", "add", "-host", "box"]), /no Sonos speaker answers at box/);
    const { stdout } = await box.command(["sonos", "add", "-host", "attic"]);
    assert.equal(stdout, "saved Attic from attic; restart the helper to bring it into Home\n");
    await box.start("-bridge");
    assert.match((await addByCard(box, "sonos", { host: "den" })).text, /Kitchen \(Sonos\) A & B <1> \(Sonos\)/);
    await addByCard(box, "sonos", { host: "kitchen" });  // the same household
    assert.match((await visit(box, "/add/remove")).text, new RegExp(`Sonos system ${den.member.id} \\(2 rooms\\): Kitchen, ${oddName}`));
    const listed = [attic, kitchen, den].map(({ member }) => `${member.room}  One  ${member.host}  sonos:${member.id}\n`);
    assert.equal((await box.command(["sonos", "list"])).stdout, listed.join(""));

    await box.restart();
    const phone = await home.homekit(box);
    assert.equal(await (await phone.find(oddName, "firmware.revision")).read(), "16.4.1");
    const { playing, audible, volume } = await room(phone, oddName);
    await volume.becomes(40);
    assert.equal(await audible.read(), false);
    await playing.write(true);
    await audible.write(true);
    await volume.write(55);
    await playing.write(false);
    await set(kitchen, { source: "radio" });
    await playing.write(false);
    assert.deepEqual(await received(kitchen.fake, "command"), ["Play", "Pause", "Pause", "Stop"]);
    assert.deepEqual(await received(den.fake, "command"), ["SetMute 0", "SetVolume 55"]);

    await assertIdsStay(box, phone, { label: `Sonos system ${attic.member.id} (1 room): Attic`, gone: ["Attic"] });
    for (const { fake } of [attic, kitchen, den]) assert.deepEqual(await received(fake, "wrong"), []);
});

trial("changes and new groups arrive as events, and an unplugged speaker silences no other", async home => {
    const [kitchen, den, moved] = await Promise.all([
        player(home, "kitchen", 1, "Kitchen"), player(home, "den", 2, "Den"), player(home, "attic", 1, "Kitchen"),
    ]);
    await group([kitchen], [den]);
    const box = home.box({ hurry: true });
    await box.command(["sonos", "add", "-host", "kitchen"]);
    await box.start("-bridge");
    const phone = await home.homekit(box);
    const [inKitchen, inDen] = [await room(phone, "Kitchen"), await room(phone, "Den")];
    for (const one of [inDen.playing, inDen.audible, inDen.volume, inKitchen.fault]) await one.subscribe();

    await set(kitchen, { transport: "TRANSITIONING" });
    await set(den, { volume: 33, mute: 1 });
    await group([kitchen, den]);
    await Promise.all([inDen.playing.event(true), inDen.audible.event(false), inDen.volume.event(33)]);

    await group([kitchen], [den]);
    await inDen.playing.event(false);
    home.host("kitchen").unplug();  // the player whose address was entered
    await box.logged(/Sonos \(2 rooms\): 3 polls failed/);
    await inKitchen.fault.event(1);
    const asked = async () => (await received(den.fake, "asked")).length;
    const before = await asked();
    await eventually(async () => (await asked()) > before);  // the next poll has begun, and waits for the kitchen
    assert.equal(await inDen.volume.read(), 33);
    await assert.rejects(inKitchen.volume.read(), noResponse);

    await set(moved, { volume: 7 });
    await group([moved], [den]);  // it is back, with another address
    await inKitchen.fault.event(0);
    await inKitchen.volume.becomes(7);
});

trial("a speaker that fails shows as no response, and heals", async home => {
    const speakers = await fakesToFail(home, "sonos", ({ number }) => [playerID(number)]);
    const box = home.box({ hurry: true });
    for (const { failure, host, fake, number } of speakers) {
        await group([{ fake, member: { id: playerID(number), host: host.address, room: failure } }]);
        await box.command(["sonos", "add", "-host", host.name]);
    }
    await box.start("-bridge");
    const phone = await home.homekit(box);
    await forAll(speakers, async speaker => {
        const { failure, fake } = speaker;
        const { volume } = await room(phone, failure);
        await volume.becomes(20);
        await fake.ask("fail", failure);
        await assert.rejects(volume.write(70), noResponse);
        await box.logged(new RegExp(`sonos ${failure}: volume 70: `));
        await volume.becomes(noResponse);

        await fake.ask("heal");
        await set(speaker, { volume: 31 });
        await volume.becomes(31);
    });
});
