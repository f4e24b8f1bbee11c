// The subcommand for Reolink cameras.

import { join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { received } from "../trial/driver.mjs";
import { password, startCamera, uid } from "../trial/reolink.mjs";

const oddDocument = (bright, mode) => `<?xml version="1.0" encoding="UTF-8" ?>\n<body>\t<!-- <bright>1</bright> -->
<VideoInput  version='1.1' ><channelId>0</channelId><future a="&gt;"><bright>7</bright></future><empty/>
   <bright>${bright}</bright><contrast> 128 </contrast></VideoInput>\r\n<InputAdvanceCfg version="1.1"><name>&#65;&amp;ü</name>
<DayNight><mode>${mode}</mode></DayNight ></InputAdvanceCfg></body>\n\n`;

trial("settings change their leaves and no other octet", async home => {
    const { fake, account } = await startCamera(home, "Porch");
    const box = home.box();
    box.save("bridge/accounts.json", { reolink: [account] });
    const reolink = (verb, ...words) =>
        box.run(["reolink", verb, "-dir", box.dir, "-camera", "porch", ...words], { mayFail: true });
    await fake.ask("document", 26, JSON.stringify(oddDocument(128, "auto")).replaceAll(" ", "\\u0020"));

    assert.match((await reolink("settings")).stdout, /^bright +128 +Brightness \(0 to 255\)/m);
    assert.match((await reolink("settings", "bright=99", "daynight=color")).stdout, /^bright +99 /m);
    assert.deepEqual(await received(fake, "document"), [oddDocument(99, "color")]);

    const refused = await reolink("settings", "bright=256");
    assert.match(refused.stdout, /^problem: Brightness/m);
    assert.match(refused.stderr, /some settings didn't take/);

    const { stdout } = await reolink("dump", "-cmd", "26,44");
    assert.equal(stdout, `== 26 picture (Image/Isp): 200\n${oddDocument(99, "color")}\n== 44 on-screen text (Osd): 405\n\n`);
    assert.match((await reolink("secure-video", "on")).stdout, /^Porch: secure video on\./);
    assert.equal(box.load("bridge/accounts.json").reolink[0].secure_video, true);
    assert.equal((await received(fake, "document")).length, 1);
});

trial("a probe tells all about a camera and changes nothing", async home => {
    const [porch, shed] = await Promise.all([startCamera(home, "Porch"), startCamera(home, "Shed", { uid, password: "", codec: "h265" })]);
    const box = home.box();
    const probe = (camera, input, ...words) =>
        box.run(["reolink", "probe", "-addr", camera.host.address, ...words], { input, mayFail: true });

    const locked = await probe(porch, "", "-webhook");
    assert.match(locked.stdout, /has a password \(not the one tried\)/);
    assert.match(locked.stderr, /-webhook needs the camera's password/);

    const [wired, battery] = await Promise.all([
        probe(porch, `${password}\n`, "-password", "-webhook", "-settings", "-alarms", "8s"),
        probe(shed, `${uid}\n`, "-udp", "-video", "-sharper", join(home.folder, "sharper.h264")),
        porch.fake.heard({ subscribed: true }).then(() => porch.fake.ask("alarm", "MD")),
    ]);
    assert.match(wired.stdout, /the password worked\nname "Porch", model "RLC-520A".*\nwebhook: supported, on false, calls nowhere\nvideo settings:/);
    assert.match(wired.stdout, /\nalarm at \S+: \{Motion:true .*\nalarms: done\n$/s);
    assert.match(battery.stdout, /new or reset.*\nsubStream: H264 160x96 .*picture \d+ bytes\nmainStream: H265 320x192 .*\nsharper: [1-9]\d* pictures/s);
    assert.equal(battery.status, 0, battery.stderr);
    for (const { fake } of [porch, shed]) {
        for (const change of ["written", "password", "port"]) assert.deepEqual(await received(fake, change), []);
    }
});
