// The way into the web page of a box that runs.

import { strict as assert } from "node:assert";

export const password = "correct horse battery";

export const pageOf = box => `http://${box.host.name}:8750`;

export async function setupCode(box) {
    return (await box.command(["ui", "code"])).stdout.match(/setup code: (\S+)/)?.[1];
}

// Gives the host's `fetch` a session. The first call sets the password and passes over the wizard.
export async function signIn(box, host) {
    const post = async (path, form, next) => {
        assert.equal((await host.fetch(pageOf(box) + path, { form })).headers.get("Location"), next);
    };
    const code = await setupCode(box);
    if (!code) return post("/login", { password }, "/");
    await post("/setup", { code, password, confirm: password }, "/wizard");
    await post("/wizard", { step: "finish" }, "/");
}

// A browser that is signed in and shows the page at `path`. Options: see openPage.
export async function signedInBrowser(box, path = "/", { host = "laptop", ...options } = {}) {
    const { home } = box.host;
    if (await setupCode(box)) await signIn(box, home.host(host));
    const page = await home.browser(`${pageOf(box)}/login?next=${encodeURIComponent(path)}`, { host, ...options });
    await page.getByLabel("Password").fill(password);
    await page.keyboard.press("Enter");
    await page.getByLabel("Password", { exact: true }).and(page.locator("[autofocus]")).waitFor({ state: "detached" });
    return page;
}

// What is wrong with the page as it stands, wide and narrow, light and dark: errors in the console,
// violations of the security policy, findings of axe-core, and scrolling sideways.
export async function flaws(page) {
    const found = [];
    const viewport = page.viewportSize();
    for (const width of [360, 1280]) {
        await page.setViewportSize({ width, height: 800 });
        if (await page.evaluate("document.documentElement.scrollWidth > innerWidth")) found.push(`too wide for ${width}`);
        for (const colorScheme of ["dark", "light"]) {
            await page.emulateMedia({ colorScheme });
            found.push(...(await page.audit()).map(finding => `${width}, ${colorScheme}: ${finding}`));
        }
    }
    await page.setViewportSize(viewport);
    return [...found, ...page.problems];
}
