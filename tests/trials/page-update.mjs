// The owner has the helper update itself, on a computer whose system watches for that request.

import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { press, shows, signedInBrowser } from "../trial/page.mjs";

// Replaces the host's system folders by its own, like those of an installed service.
const install = `
    mkdir -p "$0/lib/tarnwel-server"
    cp -r /etc "$0" 2>/dev/null || true
    mkdir -p "$0/etc/systemd/system"
    touch "$0/etc/systemd/system/tarnwel-server-update.path"
    mount --bind "$0/etc" /etc
    mount --bind "$0/lib" /var/lib`;

trial("the update button leaves word for the system", async home => {
    const box = home.box({ program: `${process.argv[2]}-with-site` });
    await box.host.run(["sh", "-ec", install, join(home.folder, "installed")]);
    box.dir = "/var/lib/tarnwel-server";
    await box.start();

    const page = await signedInBrowser(box, "/settings");
    await press(page, "Look now");
    await shows(page, "The last look didn't get through: 127.0.0.1 didn't answer");

    const site = join(home.folder, "site");
    mkdirSync(join(site, "download"), { recursive: true });
    writeFileSync(join(site, "download/VERSION.txt"), "1.0.360\n");
    await box.host.peer("web", 8098, site).heard({ listening: "8098" });
    await press(page, "Look now");
    await shows(page, "Version 1.0.360 is out.");
    await press(page, "Update to 1.0.360");
    await shows(page, "Updating…");
    const { stdout } = await box.host.run(["cat", `${box.dir}/update-request`]);
    assert.match(stdout, /^\d{10}\n$/);
});
