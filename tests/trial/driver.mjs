// Shared by the trials of drivers. Their fakes are based on tests/peers/fakes/device.mjs.

import { strict as assert } from "node:assert";

import { pageOf, signIn } from "./page.mjs";

export const noResponse = { status: -70402 };

const entities = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };
const unescaped = html => html.replace(/&(#?)(\w+);/g, (all, number, name) => (number ? String.fromCodePoint(Number(`0${name}`)) : (entities[name] ?? all)));
const plain = html => unescaped(html.replace(/<[^>]*>/g, " ")).replace(/\s+/g, " ").trim();

// A page as the owner sees it, but without a browser.
class Page {
    constructor(box, html) {
        const main = html.match(/<main.*<\/main>/s)?.[0] ?? html;
        this.box = box;
        this.html = html;
        this.text = plain(main);
        this.error = plain(main.match(/role="alert">(.*?)<\/p>/s)?.[1] ?? "");
        [, this.action, this.form] = main.match(/<form class="fields[^"]*" method="post" action="(.*?)"[^>]*>(.*?)<\/form>/s) ?? [];
    }

    // The form's inputs: each has its attributes, and the text that follows it as `label`.
    get inputs() {
        return [...(this.form ?? "").matchAll(/<(?:input|select|textarea)\b([^>]*)>(?=(.*?)(?:<\/label>|$))/gs)].map(([, attributes, after]) => ({
            ...Object.fromEntries([...attributes.matchAll(/([\w-]+)(?:="(.*?)")?/gs)].map(([, name, value]) => [name, unescaped(value ?? "")])),
            label: plain(after),
        }));
    }

    // Fills in the fields, by name, and returns the next page. Other fields are unchanged. A list of labels
    // ticks boxes.
    async submit(typed = {}) {
        const { inputs } = this;
        assert(this.form, `no form in: ${this.text}`);
        const form = inputs
            .filter(input => !(input.name in typed) && (input.type !== "checkbox" || "checked" in input))
            .map(({ name, value = "" }) => [name, value]);
        for (const [name, wanted] of Object.entries(typed)) {
            const own = inputs.filter(input => input.name === name);
            assert(own.length > 0, `no field ${name} in: ${this.text}`);
            const ticked = label => own.find(box => box.label === label)?.value ?? assert.fail(`no box "${label}" in: ${this.text}`);
            form.push(...(Array.isArray(wanted) ? wanted.map(ticked) : [wanted]).map(value => [name, value]));
        }
        return visit(this.box, this.action, { form });
    }
}

const signedIn = new WeakMap();  // the box's process of that time, by box

// Gets the page at `path` of a running box: {text, error, html, inputs, submit}.
export async function visit(box, path, request) {
    const laptop = box.host.home.host("laptop");
    if (signedIn.get(box) !== box.process) await signIn(box, laptop);
    signedIn.set(box, box.process);
    const { status, text } = await laptop.fetch(pageOf(box) + path, request);
    assert.equal(status, 200, `${path}: ${text}`);
    return new Page(box, text);
}

// Submits a card's steps with these inputs, and returns the last page. No step may fail.
export async function addByCard(box, card, ...steps) {
    let page = await visit(box, `/add/${card}`);
    for (const typed of steps) {
        page = await page.submit(typed);
        assert.equal(page.error, "");
    }
    return page;
}

// Removes a saved device on the page, by its label there.
export async function removeByCard(box, label) {
    const confirm = ["Remove the ticked ones from the helper and from Home"];
    assert.match((await addByCard(box, "remove", { remove: [label], confirm })).text, /Removed 1 device/);
}

// Everything that Home remembers about the accessories, so everything except their values: by name.
export async function layouts(phone) {
    const withoutValues = (key, value) => (key === "value" ? undefined : value);
    const accessories = await phone.accessories();
    return Object.fromEntries(accessories.map(accessory => [accessory.name, JSON.parse(JSON.stringify(accessory, withoutValues))]));
}

// Restarts the box, removes the saved device `label`, and restarts again. The accessories named in `gone` must
// disappear, and no other may change an id. For the strongest test, remove the device that was added first.
export async function assertIdsStay(box, phone, { label, gone }) {
    const expected = await layouts(phone);
    await box.restart();
    assert.deepEqual(await layouts(phone), expected);

    for (const name of gone) assert(name in expected && delete expected[name], `no accessory ${name}`);
    await removeByCard(box, label);
    await box.restart();
    assert.deepEqual(await layouts(phone), expected);
}

// Starts one fake for each kind of failure, on a host of that name, so that all failures can be tried in
// parallel: [{failure, host, fake, number}]. `words` gives the fake's arguments; the numbers begin at 1.
export function fakesToFail(home, name, words = () => [], failures = ["refuse", "stall", "cut", "nonsense", "flood"]) {
    return Promise.all(failures.map(async (failure, index) => {
        const device = { failure, host: home.host(failure), number: index + 1 };
        return { ...device, fake: await device.host.fake(name, ...words(device)) };
    }));
}

// Calls the function for all of them in parallel. An error names the failure that caused it.
export function forAll(devices, check) {
    return Promise.all(devices.map(device => check(device).catch(cause => {
        throw new Error(`${device.failure}: ${cause.message}`, { cause });
    })));
}

// Gives the fake's messages that have this member, after everything it knows was printed.
export async function received(fake, member) {
    await fake.ask("wait", 0);
    return fake.messages.filter(message => member in message).map(message => message[member]);
}

// Asserts that the secret is in no line of the log, and on none of the pages about devices or in `more`.
export async function assertKeptSecret(box, secret, ...more) {
    for (const path of ["/", "/devices", "/add", "/add/remove", "/logs.txt", ...more]) {
        assert(!(await visit(box, path)).html.includes(secret), `the secret is on ${path}`);
    }
    assert.deepEqual(box.process.lines.filter(line => line.includes(secret)), []);
}
