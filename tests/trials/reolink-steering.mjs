// Turning a Reolink camera on its page and by its views' switches, and its accessories in Home.

import { readFileSync } from "node:fs";

import { assert, trial } from "../trial.mjs";
import { Viewer } from "../trial/camera.mjs";
import { layouts, received, visit } from "../trial/driver.mjs";
import { hook, startBox, startCamera, uid } from "../trial/reolink.mjs";

const press = (box, what, form = {}) => visit(box, `/camera/0/ptz/${what}`, { form });
const pictureOn = ({ html }) => Buffer.from(html.match(/data:image\/jpeg;base64,([^"]*)/)?.[1].replaceAll("&#43;", "+") ?? "", "base64");
const [gate, door] = [{ id: 2, name: "Gate" }, { id: 1, name: "Back door" }];

trial("the arrows share one connection, which is made again when it has broken", async home => {
    const { fake, account, main, sub } = await startCamera(home, "Porch", { views: [gate] });
    const { box, phone } = await startBox(home, { ...account, stream: "mainStream", views: [gate] });

    assert.deepEqual(pictureOn(await press(box, "look")), readFileSync(main.picture));
    await fake.ask("set", JSON.stringify({ busy: 2 }));
    assert.deepEqual(pictureOn(await press(box, "turn", { dir: "left", step: "small" })), readFileSync(sub.picture));
    await fake.heard({ steered: "Left", speed: "32" });
    assert.deepEqual(await received(fake, "login"), [true]);

    await fake.ask("hangUp");
    await press(box, "turn", { dir: "up" });

    // A failure after the move must not repeat the move.
    await fake.ask("set", JSON.stringify({ statuses: { 109: 500 } }));
    assert.match((await press(box, "turn", { dir: "down" })).text, /no picture: reolink: the camera sent no picture \(500\)/);
    assert.deepEqual(await received(fake, "steered"), ["Left", "Stop", "Up", "Stop", "Down", "Stop"]);
    assert.deepEqual(await received(fake, "login"), [true, true]);

    const viewer = new Viewer(phone);
    await viewer.start();
    await viewer.sees(1);
    assert.match((await press(box, "turn", { dir: "right" })).text, /No picture while a live view is on/);
    assert.match((await visit(box, "/camera/0/read", { form: {} })).text, /the camera is showing a live view/);
    await viewer.end();

    // The program's stop also stops the camera's movement.
    await fake.heard({ steered: "Right" });
    const turning = press(box, "turn", { dir: "left", step: "large" }).catch(() => {});
    await fake.heard({ steered: "Left" });
    await box.stop();
    await fake.heard({ steered: "Stop" });
    await turning;
});

trial("ids stay after a restart, a new view and a new address", async home => {
    const { fake, account, state } = await startCamera(home, "Shed", { uid, views: [gate] });
    const { box, phone } = await startBox(home, { ...account, hook, views: [gate] });
    const { Shed: before } = await layouts(phone);

    assert.match((await press(box, "save", { name: " Back <door> " })).text, /Saved .* in the camera/);
    await fake.heard({ preset: "setPos", ...door });
    await box.logged(/reolink Shed: 2 saved views; Home has their switches from the next start$/);

    // The new view comes first. If ids depended on the order, it would take the old one's.
    await box.stop();
    const [saved] = box.load("bridge/accounts.json").reolink;
    assert.deepEqual(saved.views, [gate, door]);
    box.save("bridge/accounts.json", { reolink: [{ ...saved, views: [door, gate] }] });
    await fake.kill();
    const barn = home.host("barn");
    const moved = await barn.fake("reolink", JSON.stringify({ ...state, views: [door, gate] }));
    await box.restart();
    await box.logged(/reolink Shed: battery 87%$/);
    assert.equal(box.load("bridge/accounts.json").reolink[0].address, barn.address);
    const { Shed: after } = await layouts(phone);
    assert.deepEqual({ ...after, services: after.services.filter(({ name }) => name !== door.name) }, before);

    await box.restart();
    assert.deepEqual((await layouts(phone)).Shed, after);
    const on = await (await phone.find("Shed", "on", door.name)).subscribe();
    await on.write(true);
    await moved.heard({ preset: "toPos", id: door.id });
    await on.event(false);
    await box.logged(/reolink Shed: to view "Back door" for Home$/);
});
