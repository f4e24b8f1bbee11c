// An independent HomeKit controller runs the automations for a door that is left open.

import { assert, trial } from "../trial.mjs";

trial("Left Open works only after the delay, and closing the door ends it", async home => {
    const box = home.box({ hurry: true });
    box.save("bridge/doorwatch.json", { delay: "1m", doors: ["Garage"] });
    await box.start("-bridge");
    await box.logged(/doorwatch: 1 doors, reminders after 1m/);

    const phone = await home.homekit(box);
    const timer = await phone.find("Garage Timer", "on");
    const elapsed = await phone.find("Garage Timer", "contact-state");
    const leftOpen = await phone.find("Garage Left Open", "on");
    const alert = await phone.find("Garage Left Open", "contact-state");
    for (const watched of [elapsed, leftOpen, alert]) await watched.subscribe();

    await timer.write(true);
    await assert.rejects(leftOpen.write(true), { status: -70410 });
    await elapsed.event(1);
    assert.equal(await (await phone.find("Door Reminder Ready", "contact-state")).read(), 1);

    await leftOpen.write(true);
    await alert.event(1);
    await box.logged(/doorwatch: Garage left open/);

    await timer.write(false);
    await Promise.all([elapsed.event(0), alert.event(0), leftOpen.event(false)]);
});
