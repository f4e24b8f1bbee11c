// The web page looks for devices on the network.

import { assert, eventually, trial } from "../trial.mjs";
import { follow, hostile, press, shows, signedInBrowser } from "../trial/page.mjs";

trial("a scan from the page lists a device by the name that it gives itself", async home => {
    const box = home.box();
    await box.start("-discover");
    const page = await signedInBrowser(box, "/devices");

    const plug = home.host("plug");
    plug.avahi();
    await plug.start(["avahi-publish", "-s", hostile, "_hap._tcp", "80", "id=0A:0B:0C:0D:0E:0F", "sf=1", "ci=7", "md=Plug"])
        .logged(/Established/);
    const roof = home.host("roof");
    roof.avahi();
    await roof.start(["avahi-publish", "-s", "Solar", "_enphase-envoy._tcp", "80"]).logged(/Established/);
    await eventually(async () => {
        await press(page, "Scan now");
        await page.getByText("Scanning…").waitFor();
        await page.getByText("Scanned just now.").waitFor();
        const found = [hostile, "Solar"].map(name => page.getByRole("rowheader", { name }).isVisible());
        return !(await Promise.all(found)).includes(false);
    });
    await shows(page, "Add straight to Home");
    await follow(page, "More help");
    await shows(page, "Ready to add straight to Home");
    assert(await page.getByRole("rowheader", { name: hostile }).isVisible());

    await page.getByRole("link", { name: /^Add.*Solar/ }).click();
    await shows(page, "Enphase");
    assert.equal(await page.getByLabel("IP address").inputValue(), roof.address);
});
