// Sets up Reolink cameras fresh from the box.

import { readFileSync } from "node:fs";
import { join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { Viewer } from "../trial/camera.mjs";
import { addByCard, assertKeptSecret, received, visit } from "../trial/driver.mjs";
import { flaws, signedInBrowser } from "../trial/page.mjs";
import { password, startBox, startCamera, uid } from "../trial/reolink.mjs";

const firstForm = { ssid: "Haus", password: "geheim 12", camera: password };
const ready = { ready: ["It's plugged in and switched on, or it said it connected"] };
const saved = box => box.load("bridge/accounts.json").reolink;

// A wired camera with its factory settings.
async function unpack(home, name, web, more) {
    const identity = await home.host(name.toLowerCase()).impersonate(`${name}.example`);
    return startCamera(home, name, { password: "", web: { ...identity, ...web }, ...more });
}

trial("a battery camera, from the code in the browser to its picture on the phone", async home => {
    const { fake, host, main } = await startCamera(home, "Shed", { uid, password: "" });
    const box = home.box();
    await box.start("-bridge");
    const page = await signedInBrowser(box, "/add/reolink");
    await page.getByLabel("Name in Home").fill("Shed");
    await page.getByLabel("Wi-Fi name").fill("Haus");
    await page.getByLabel("Wi-Fi password").fill("geheim 12");
    await page.getByLabel("The camera's UID").fill(`uid: ${uid.toLowerCase()}`);
    await page.getByLabel("A new password for the camera").fill(password);
    await page.keyboard.press("Enter");

    await page.getByText("hold this one in front of its lens").waitFor();
    const path = join(home.folder, "code.png");
    await page.screenshot({ path, fullPage: true });
    assert.equal((await host.run(["zbarimg", "--quiet", "--raw", "--nodbus", path])).stdout, "<QR><S>Haus</S><P>geheim 12</P></QR>\n");
    assert.deepEqual(await flaws(page), []);

    await page.getByLabel("It's plugged in and switched on").check();
    await page.getByRole("button", { name: "Continue" }).click();
    await page.getByText("Shed: password set and on your Wi-Fi.").waitFor();
    assert.deepEqual(await received(fake, "password"), [password]);
    const [first] = saved(box);
    assert.deepEqual([first.uid, first.address, first.password], [uid, host.address, password]);

    await box.restart();
    const phone = await home.homekit(box, { bridge: "Shed" });
    assert.deepEqual(await new Viewer(phone).snapshot(), readFileSync(main.picture));
    await fake.ask("wake");
    await (await phone.find("Shed", "motion-detected")).becomes(true);

    const views = [{ id: 1, name: "Gate" }];
    box.save("bridge/accounts.json", { reolink: [{ ...saved(box)[0], views }] });
    await addByCard(box, "reolink", { ...firstForm, uid, name: "Barn" }, ready);
    assert.deepEqual(saved(box).map(again => [again.name, again.hook, again.views]), [["Barn", first.hook, views]]);
    await assertKeptSecret(box, password);
    assert(!box.process.lines.some(line => line.includes("geheim") || line.includes(first.hook)));
});

trial("of the cameras on cables the chosen one gets password and Wi-Fi, is found there, and mails", async home => {
    const withoutHook = { statuses: { 806: 405 } };
    const [cabled, other, locked] = await Promise.all([
        unpack(home, "Porch", { wifi: true }, withoutHook),
        unpack(home, "Other", {}),
        startCamera(home, "Locked", { password: "somebody's" }),
    ]);
    const box = home.box();
    await box.start("-bridge");
    let page = await addByCard(box, "reolink", firstForm, ready);
    assert.match(page.text, /more than one new Reolink camera/);
    page = await page.submit({ cam: locked.host.address });
    assert.equal(page.error, "choose one of the cameras");

    page = await page.submit({ cam: cabled.host.address });
    assert.match(page.text, /Now unplug its network cable/);
    assert.deepEqual(await received(cabled.fake, "port"), ["Https", "Http", "Rtsp", "Onvif"]);
    assert.deepEqual(await received(cabled.fake, "web"), ["Login", "ModifyUser", "Login", "GetDevInfo", "GetLocalLink", "SetWifi", "Logout"]);
    assert(!(await received(cabled.fake, "secure")).includes(false));
    assert.deepEqual(await received(cabled.fake, "wifi"), [{ ssid: "Haus", password: "geheim 12" }]);
    assert.deepEqual(await received(other.fake, "port"), []);

    const unplugged = { unplugged: ["I unplugged the network cable"] };
    page = await page.submit(unplugged);
    assert.match(page.error, /can't see the camera on your Wi-Fi yet/);
    await cabled.fake.stop();
    const onWiFi = await startCamera(home, "Porch", { host: home.host("wireless"), ...withoutHook });
    // For the first camera, the program listens for mail only after the restart.
    assert.match((await page.submit(unplugged)).text, /RLC-520A: password set and on your Wi-Fi\..*It emails the helper.*didn't get the camera's test email/);
    const [first] = saved(box);
    assert.deepEqual([first.serial, first.address], ["serial-of-Porch", onWiFi.host.address]);

    await box.restart();
    const phone = await home.homekit(box, { bridge: "RLC-520A" });
    await onWiFi.fake.ask("mail");
    await (await phone.find("RLC-520A", "motion-detected")).becomes(true);
});

trial("a refused password isn't repeated; a camera that is set up again is reached at once, and no other is locked out", async home => {
    const [hall, porch] = await Promise.all([startCamera(home, "Hall", { password: "hallpass1" }), unpack(home, "Porch", {}, { newer: true })]);
    await porch.fake.ask("set", JSON.stringify({ password: "changed12" }));
    const { box } = await startBox(home, { ...porch.account, password }, { others: [hall.account] });
    const look = () => visit(box, "/camera/0/ptz/look", { form: {} });
    for (let times = 0; times < 5; times++) assert.match((await look()).text, /the camera refused the password/);
    assert.deepEqual(await received(porch.fake, "login"), [false]);

    await porch.fake.ask("set", JSON.stringify({ password: "" }));  // it was reset
    for (const again of ["at its address", "at another one"]) {
        if (again === "at another one") {
            await porch.fake.stop();
            await unpack(home, "Cable", {}, { serial: porch.state.serial });
        }
        assert.match((await addByCard(box, "reolink", firstForm, ready)).text, /RLC-520A: password set/);
        assert.match((await look()).html, /data:image\/jpeg/, again);
    }
    assert(!(await received(hall.fake, "login")).includes(false));
});

trial("the new password goes to no other certificate than the first", async home => {
    const { cert: nextCert, key: nextKey } = await home.host("porch").impersonate("impostor.example");
    const { fake } = await unpack(home, "Porch", { nextCert, nextKey });
    const box = home.box();
    await box.start();
    const page = await (await addByCard(box, "reolink", firstForm)).submit(ready);
    assert.match(page.error, /setting the password.*Press Continue to try again/);
    assert.deepEqual(await received(fake, "web"), ["Login"]);
});
