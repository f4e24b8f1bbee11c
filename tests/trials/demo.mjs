// The static demo of the web page.

import { existsSync, mkdirSync, readFileSync, readdirSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { flaws } from "../trial/page.mjs";

function demo(home, words, { cwd = home.folder, ...options } = {}) {
    const { host, program } = home.box();
    return host.run(["env", "-C", cwd, program, "demo", ...words], options);
}

function plant(path) {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, "precious");
}

// The files' contents by relative path.
function filesIn(folder) {
    const names = readdirSync(folder, { recursive: true }).filter(name => statSync(join(folder, name)).isFile());
    return Object.fromEntries(names.map(name => [name, readFileSync(join(folder, name), "utf8")]));
}

trial("it is the same everywhere, and whole without the program", async home => {
    const [first, second, scratch] = ["first", "second", "scratch"].map(name => join(home.folder, name));
    mkdirSync(scratch);
    const { stdout } = await demo(home, ["-out", first, "-base", "/"], { env: { TMPDIR: scratch } });
    await demo(home, ["-out", second]);
    plant(join(second, "old/page.html"));
    await demo(home, ["-out", "second", "-base", ""], { env: { TZ: "Asia/Tokyo" } });
    const files = filesIn(first);
    assert.equal(stdout, `demo: ${Object.keys(files).length} files in ${first} (/)\n`);
    assert.deepEqual(filesIn(second), files);
    assert.deepEqual(readdirSync(scratch), []);

    for (const [name, text] of Object.entries(files).filter(([name]) => name.endsWith(".html"))) {
        assert.doesNotMatch(text, /<script| hx-|method="post"|<(input|select|textarea|button)[^>]* name=/, name);
        for (const [, link] of text.matchAll(/ (?:href|src|action)="(?!https?:|#)([^"]*)"/g)) {
            assert(link.slice(1).replace(/(^|\/)$/, "$1index.html") in files, `${name} links to ${link}`);
        }
    }
    for (const [name, shown] of [
        ["index.html", /Hall light, off after 5 min/],
        ["home/index.html", /Maple Street/],
        ["camera/1/index.html", /Night vision/],
        ["files/doorwatch-json/index.html", /Back Door/],
        ["add/mqtt/index.html", /MQTT/],
    ]) assert.match(files[name], shown);
});

trial("it empties no folder that somebody would miss", async home => {
    const world = join(home.folder, "world");
    const [user, cwd] = [join(world, "users/kim"), join(world, "work/site")];
    for (const file of [`${user}/.tarnwel-server/bridge/hap.json`, `${cwd}/notes`, `${world}/srv/helper/setup.json`]) plant(file);
    const before = filesIn(world);
    symlinkSync(user, join(home.folder, "link"));

    // This list omits the root itself: if the check failed, the machine would be erased.
    for (const out of [".", "..", "missing/..", cwd, world, user, `${world}/users`, `${home.folder}/link/`,
        `${user}/.tarnwel-server`, `${user}/.tarnwel-server/bridge`, "../../srv/helper", "../../srv"]) {
        const { status, stderr } = await demo(home, ["-out", out], { cwd, env: { HOME: user }, mayFail: true });
        assert.notEqual(status, 0, out);
        assert.match(stderr, /is emptied first/, out);
        assert.deepEqual(filesIn(world), before, out);
    }
    await demo(home, ["-out", "../si"], { cwd, env: { HOME: user } });
    assert(existsSync(join(world, "work/si/index.html")));
});

trial("a browser finds no flaw in any page", async home => {
    const site = join(home.folder, "site");
    await demo(home, ["-out", join(site, "helper/demo")]);
    await home.host("web").fake("site", site);
    const waiting = Object.keys(filesIn(site)).filter(name => name.endsWith(".html"));
    const found = [];
    await Promise.all([1, 2, 3].map(async () => {
        const page = await home.browser();
        for (let name; (name = waiting.pop()); page.problems.length = 0) {
            await page.goto(`http://web/${dirname(name)}/`);
            found.push(...(await flaws(page)).map(flaw => `${name}: ${flaw}`));
        }
    }));
    assert.deepEqual(found, []);
});
