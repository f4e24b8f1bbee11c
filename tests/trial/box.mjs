// The program on a host of its own.

import { strict as assert } from "node:assert";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";

export class Box {
    process;  // set while it runs
    #options = [];

    // `env` is added to its environment. With `hurry` its timers run five times as fast (tests/hurry). A board's
    // program needs an `emulator`: a command and its options.
    constructor(host, { program = process.argv[2], emulator = [], env = {}, hurry = false } = {}) {
        this.host = host;
        this.program = resolve(program);
        this.emulator = emulator;
        this.dir = join(host.home.folder, host.name);  // the state directory
        this.env = env;
        this.hurry = hurry;
        host.home.atEnd(async () => {
            if (this.process) await this.stop();
        });
    }

    // Starts the server with these options. Waits until it serves Matter and, with -bridge, until the start of
    // HomeKit has finished or failed.
    async start(...options) {
        this.launch(...options);
        await this.logged(/ready to pair on|paired; serving/);
        if (options.includes("-bridge")) await this.logged(/HomeKit bridge (on TCP port|isn't running)/);
    }

    // The same without waiting.
    launch(...options) {
        assert(!this.process, "it runs already");
        this.#options = options;
        const words = [...this.#program(), "-dir", this.dir, ...options];
        this.process = this.host.start(words, { env: this.#env(), name: basename(this.program) });
    }

    // Stops it as a person does. It must exit without an error.
    async stop() {
        const stopping = this.process;
        this.process = undefined;
        assert.equal(await stopping.stop(), 0, `${stopping.name} did not stop well`);
    }

    // Ends it like a power cut.
    async kill() {
        await this.process.kill();
        this.process = undefined;
    }

    // Stops it if it runs, and starts it with the options of the last start.
    async restart() {
        if (this.process) await this.stop();
        await this.start(...this.#options);
    }

    // See Process. Both only check the lines since the latest start.
    logged(pattern) {
        return this.process.logged(pattern);
    }

    next(pattern) {
        return this.process.next(pattern);
    }

    // Runs a subcommand on the state directory. Options and result: see Host.run.
    command(words, options = {}) {
        return this.host.run([...this.emulator, this.program, ...words, "-dir", this.dir], { env: this.#env(), ...options });
    }

    // The same with only these words, and with the box's faster timers if it has them.
    run(words, options = {}) {
        return this.host.run([...this.#program(), ...words], { env: this.#env(), ...options });
    }

    // JSON files in the state directory, such as "bridge/accounts.json".
    load(name) {
        return JSON.parse(readFileSync(join(this.dir, name)));
    }

    save(name, value) {
        const file = join(this.dir, name);
        mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
        writeFileSync(file, JSON.stringify(value), { mode: 0o600 });
    }

    // Makes the state directory read-only, even for the superuser, until the returned function is called.
    async readOnly() {
        await this.host.run(["mount", "--bind", "-o", "ro", this.dir, this.dir]);
        return () => this.host.run(["umount", "--lazy", this.dir]);
    }

    #program() {
        const library = join(dirname(this.program), "libhurry.so");
        assert(!this.hurry || existsSync(library), `${library} is missing: build the target hurry`);
        return this.hurry ? ["env", `LD_PRELOAD=${library}`, this.program] : [...this.emulator, this.program];
    }

    #env() {
        return { ...(existsSync(this.host.trusted) && { SSL_CERT_FILE: this.host.trusted }), ...this.env };
    }
}
