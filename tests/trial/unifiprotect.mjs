// Starts fake UniFi consoles (tests/peers/fakes/unifiprotect.mjs).

import { received } from "./driver.mjs";

export const login = { username: "viewer", password: 'pro"tect word' };
export const [signIn, bootstrap] = ["/api/auth/login", "/proxy/protect/api/bootstrap"];

// `cameras` and `more` are the fake's settings. Gives {host, fake, account, secrets}; `account` is for the list
// "unifiprotect".
export async function startConsole(home, name, cameras, { host = home.host(name.toLowerCase()), ...more } = {}) {
    const fake = await host.strictFake("unifiprotect", JSON.stringify({ name, cameras, ...login, ...more }));
    const [pin] = await received(fake, "fingerprint");
    const saved = cameras.map(({ id, name, featureFlags }) => ({ id, name, doorbell: featureFlags?.isDoorbell }));
    return { host, fake, account: { address: host.address, ...login, pin, console: name, cameras: saved }, secrets: ["tect word"] };
}

// Runs the subcommand.
export const add = (box, address, password = login.password) =>
    box.command(["unifiprotect", "add", "-address", address, "-username", login.username], { input: `${password}\n` });

// Waits until the console has sent `count` more documents. All but the last have then been processed.
export async function polls({ fake }, count) {
    const given = () => fake.messages.filter(({ request, status }) => request === bootstrap && status === 200).length;
    await fake.ask("wait", 0);
    const wanted = given() + count;
    await fake.until(`${count} polls`, () => (given() >= wanted ? true : undefined));
}
