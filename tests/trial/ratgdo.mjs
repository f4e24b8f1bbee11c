// Starts fake ratgdo boards (tests/peers/fakes/ratgdo.mjs).

// `settings` are the fake's. Gives {host, fake, account, secrets}; `account` is for the list "ratgdo".
export async function startBoard(home, name, { host = home.host(name.toLowerCase()), ...settings } = {}) {
    const { user, password } = settings;
    const fake = await host.strictFake("ratgdo", JSON.stringify(settings));
    const account = { id: `board-of-${name}`, host: host.address, name, user, password, features: ["light", "lock", "motion"] };
    return { host, fake, account, secrets: password ? [password] : [] };
}
