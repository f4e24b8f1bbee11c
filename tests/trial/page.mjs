// Access to the web page of a running box.

import { strict as assert } from "node:assert";

export const password = "correct horse battery";
export const hostile = "<img src=x onerror=alert(1)>";  // as a name

export const pageOf = box => `http://${box.host.name}:8750`;

export async function setupCode(box) {
    return (await box.command(["ui", "code"])).stdout.match(/setup code: (\S+)/)?.[1];
}

// Gives the host's `fetch` a session. The first call sets the password and skips the wizard.
export async function signIn(box, host) {
    const post = async (path, form, next) => {
        assert.equal((await host.fetch(pageOf(box) + path, { form })).headers.get("Location"), next);
    };
    const code = await setupCode(box);
    if (!code) return post("/login", { password }, "/");
    await post("/setup", { code, password, confirm: password }, "/wizard");
    await post("/wizard", { step: "finish" }, "/");
}

// Opens a browser that is signed in and shows the page at `path`. Options: see openPage.
export async function signedInBrowser(box, path = "/", { host = "laptop", ...options } = {}) {
    const { home } = box.host;
    if (await setupCode(box)) await signIn(box, home.host(host));
    const page = await home.browser(`${pageOf(box)}/login?next=${encodeURIComponent(path)}`, { host, ...options });
    await page.getByLabel("Password").fill(password);
    await page.keyboard.press("Enter");
    await page.getByLabel("Password", { exact: true }).and(page.locator("[autofocus]")).waitFor({ state: "detached" });
    return page;
}

// Lists problems of the current page, wide and narrow, light and dark: errors in the console, violations of the
// security policy, findings of axe-core, horizontal scrolling, and `hostile` as markup.
export async function flaws(page) {
    const found = [];
    if (await page.locator("img[src=x]").count()) found.push("a name has become markup");
    const viewport = page.viewportSize();
    for (const width of [360, 1280]) {
        await page.setViewportSize({ width, height: 800 });
        if (await page.evaluate("document.documentElement.scrollWidth > innerWidth")) found.push(`too wide for ${width}`);
        // Dark mode only has other colours.
        for (const [colorScheme, rules] of [["dark", ["color-contrast", "link-in-text-block"]], ["light"]]) {
            await page.emulateMedia({ colorScheme });
            found.push(...(await page.audit(rules)).map(finding => `${width}, ${colorScheme}: ${finding}`));
        }
    }
    await page.setViewportSize(viewport);
    return [...found, ...page.problems];
}

// Waits for the text, and then checks the page for problems.
export async function shows(page, text) {
    await page.getByRole("main").getByText(text).first().waitFor();
    assert.deepEqual(await flaws(page), [], `with "${text}"`);
}

export const follow = (page, name) => page.getByRole("main").getByRole("link", { name, exact: true }).click();
export const press = (page, name) => page.getByRole("button", { name, exact: true }).last().click();

export async function download(page, control) {
    const [file] = await Promise.all([page.waitForEvent("download"), control.click()]);
    return { name: file.suggestedFilename(), path: await file.path() };
}

// While the program is away, the browser logs every failed request. Ignores these errors.
export function excuseAbsence(page) {
    page.problems = page.problems.filter(text => !/ERR_CONNECTION|ERR_EMPTY_RESPONSE|htmx:(sendError|afterRequest)/.test(text));
}
