// Rings and motion reach the phone from Ring through the push service.

import { readFileSync } from "node:fs";
import { join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { received } from "../trial/driver.mjs";
import { camera, cameraItem, cloudItem, startRing } from "../trial/ring.mjs";
import { notice, quietIsOver, startPush } from "../trial/ring-cameras.mjs";

const door = camera(11, "Door", { subscribed_motions: false });
const gate = camera(12, "Gate", { kind: "intercom_handset_audio", subscribed: false, subscribed_motions: false });
const hidden = camera(13, "Bedroom", { subscribed: false });
const items = [cameraItem(door, { doorbell: true }), cloudItem("intercom", gate), cameraItem(hidden, { hidden: true })];

async function setUp(home, { saved, key, hurry }) {
    const listing = { doorbots: [door, hidden], other: [gate] };
    const [ring, push] = await Promise.all([startRing(home, { script: "ring-cameras", listing }), startPush(home)]);
    const box = home.box({ env: key ? push.env : {}, hurry });
    box.save("bridge/accounts.json", { ring: [{ ...ring.account(...items), ...(saved && { fcm: push.credentials }) }] });
    return { ring, push, box };
}

function assertNoSecretIsLogged(box, ...fakes) {
    const secrets = fakes.flatMap(fake => fake.secrets);
    assert.deepEqual(box.process.lines.filter(line => secrets.some(secret => line.includes(secret))), []);
}

trial("after a whole registration a ring is one event, also after a restart", async home => {
    const { ring, push, box } = await setUp(home, { key: true });
    await push.fake.ask("answer", "register3", 200, 1, "Error=PHONE_REGISTRATION_ERROR");
    await box.start("-bridge");
    const { registered } = await push.fake.heard({ registered: Boolean });
    await ring.fake.heard({ pushToken: registered });
    const { login } = await push.fake.heard({ login: Boolean });
    assert.match(readFileSync(join(box.dir, "bridge/accounts.json"), "utf8"), new RegExp(`"androidId": ?${login}\\b`));

    const [phone, main] = await Promise.all([home.homekit(box, { bridge: "Door" }), home.homekit(box)]);
    const [bell, motion] = [await phone.find("Door", "73"), await phone.find("Door", "motion-detected")];
    const intercom = await main.find("Gate", "73");
    for (const one of [bell, motion, intercom]) await one.subscribe();
    await quietIsOver(box, push);

    for (const encoding of ["aes128gcm", "aesgcm"]) {
        const ding = notice("ding", door);
        const { pushed } = await push.send(ding, encoding);
        await bell.event(0);
        await push.fake.heard({ acknowledged: pushed });
        await push.send(ding, encoding);
    }
    await push.send(notice("ding", door), "garbled");
    await push.send(notice("low_battery", door));
    await push.send(notice("intercom", gate));
    await intercom.event(0);
    assert.equal(await motion.read(), false);
    await push.send(notice("motion", door));
    await motion.event(true);
    assert.deepEqual(bell.events, [0, 0]);

    await ring.fake.until("the subscriptions", () => ring.fake.messages.find(said => said.subscribed === gate.id));
    const subscriptions = ring.fake.messages.filter(said => said.subscribed).map(({ subscribed, to }) => `${subscribed} ${to}`);
    assert.deepEqual(subscriptions, ["11 motions_subscribe", "12 subscribe"]);
    assertNoSecretIsLogged(box, ring, push);

    // The saved registration is enough, without the key.
    box.env = {};
    await box.restart();
    await push.fake.heard({ login });
    await ring.fake.heard({ pushToken: registered });
    const again = await (await phone.find("Door", "73")).subscribe();
    await quietIsOver(box, push);
    await push.send(notice("ding", door));
    await again.event(0);
    assert.deepEqual(await received(push.fake, "registered"), [registered]);
});

trial("without a key and usable credentials, one line says that push is off", async home => {
    const { push, box } = await setUp(home, { saved: true });
    await push.fake.ask("disown");
    for (const asks of [1, 0]) {
        const before = (await received(push.fake, "request")).length;
        await box.start("-bridge");
        await box.logged(/ring push: rings and motion by push are off; set TARNWEL_RING_PUSH_KEY to turn them on$/);
        const { lines } = box.process;
        await box.stop();
        assert.equal(lines.filter(line => line.includes("ring push")).length, 1);
        assert.equal((await received(push.fake, "request")).length - before, asks);

        const { ring: [{ fcm, ...account }] } = box.load("bridge/accounts.json");
        box.save("bridge/accounts.json", { ring: [account] });
    }
});

trial("a quiet link stays, a dead one is replaced, and so are credentials that the service has forgotten", async home => {
    const { ring, push, box } = await setUp(home, { saved: true, key: true, hurry: true });
    await ring.fake.ask("answer", "clients_api/device", 500, 1);
    await box.start("-bridge");
    await box.logged(/ring push: registering the token: .*500/);
    await ring.fake.heard({ pushToken: push.credentials.token });
    await push.fake.heard({ login: Boolean });
    await push.fake.ask("ping");
    await push.fake.heard({ pong: true });
    await push.fake.heard({ ping: true });
    assert.equal((await received(push.fake, "login")).length, 1);

    // With a new session Ring forgets the push token.
    const told = (await received(ring.fake, "pushToken")).length;
    await ring.fake.ask("forget");
    await ring.fake.until("the token again", () => ring.fake.messages.filter(said => said.pushToken)[told]);

    await push.fake.ask("fail", "stall", 5228);
    await push.fake.ask("disown");
    await box.next(/ring push: push: no answer to a ping$/);
    await push.fake.ask("heal");
    await box.next(/ring push: FCM refused the saved credentials; registering again$/);
    const { registered } = await push.fake.heard({ registered: Boolean });
    await ring.fake.heard({ pushToken: registered });
    assert.equal(box.load("bridge/accounts.json").ring[0].fcm.token, registered);
    await box.next(/ring push: answering again$/);

    await push.fake.ask("hangUp");
    await box.next(/ring push: push: the service ended the connection$/);
    await box.next(/ring push: answering again$/);
    for (const failure of ["nonsense", "flood", "cut"]) {
        await push.fake.ask("fail", failure, 5228);
        await push.fake.until(failure, () => push.fake.messages.some(said => said.failed === failure));
        const logins = (await received(push.fake, "login")).length;
        await push.fake.ask("heal");
        await push.fake.until("another login", () => push.fake.messages.filter(said => said.login)[logins]);
    }
    assertNoSecretIsLogged(box, ring, push);
});
