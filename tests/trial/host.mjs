// A host of the test network.

import { strict as assert } from "node:assert";
import { execFile, execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, join } from "node:path";

import { Peer, Process, timeout } from "./process.mjs";

export const lan = join(import.meta.dirname, "../lan");
export const peers = join(import.meta.dirname, "../peers");

// Loads one of the packages in tests/peers/package.json.
export const require = createRequire(join(peers, "package.json"));

// Finds the last answer in curl's output: earlier ones were redirections or "100 Continue".
function parseHead(text) {
    const [first, ...lines] = text.trimEnd().split("\r\n\r\n").at(-1).split("\r\n");
    const headers = new Headers(lines.map(line => line.match(/^(.*?): *(.*)$/).slice(1)));
    return { status: Number(first.split(" ")[1]), headers };
}

const withAvahi = new Set();  // hosts with a running avahi-daemon, by name

export class Host {
    #requests = 0;

    constructor(home, name) {
        this.home = home;
        this.name = name;
        const found = execFileSync(lan, ["run", name, "getent", "ahostsv4", name], { encoding: "utf8" });
        this.address = found.match(/^\S+/)[0];
    }

    // Runs a command to its end: {status, stdout, stderr}. Throws if the status isn't 0, except with `mayFail`.
    // With the encoding "buffer" the outputs are octets.
    run(words, { input = "", env, mayFail = false, encoding = "utf8" } = {}) {
        const signal = this.home.over;
        const options = { env: { ...process.env, ...env }, encoding, timeout, signal, maxBuffer: 1 << 28 };
        return new Promise((resolve, reject) => {
            signal.throwIfAborted();
            const child = execFile(lan, ["run", this.name, ...words.map(String)], options, (error, stdout, stderr) => {
                const status = error ? (error.code ?? error.signal) : 0;
                if (status === 0 || mayFail) resolve({ status, stdout, stderr });
                else reject(new Error(`${words.join(" ")} on ${this.name} ended with ${status}: ${stdout}${stderr}`));
            });
            child.stdin.on("error", () => {}).end(input);  // it may end without reading all
        });
    }

    // Starts a command that runs until it is stopped or the trial is over. Gives a Process, or a Peer if that
    // is its Kind.
    start(words, { env, name = basename(words[0]), Kind = Process } = {}) {
        this.home.over.throwIfAborted();
        const started = new Kind(`${name} on ${this.name}`, [lan, "run", this.name, ...words], env);
        this.home.processes.push(started);
        return started;
    }

    // Starts tests/peers/NAME.mjs and gives a Peer.
    peer(name, ...words) {
        return this.start([join(peers, "run"), name, ...words], { name, Kind: Peer });
    }

    // Starts tests/peers/fakes/NAME.mjs, waits until it prints {"listening": ...}, and gives a Peer.
    async fake(name, ...words) {
        const fake = this.peer(`fakes/${name}`, ...words);
        await fake.heard({ listening: value => value !== undefined });
        return fake;
    }

    // The same, but the trial fails if the fake reports something {wrong}.
    async strictFake(name, ...words) {
        const fake = await this.fake(name, ...words);
        this.home.atEnd(() => assert.deepEqual(fake.messages.filter(message => "wrong" in message), []));
        return fake;
    }

    // The same for a fake based on tests/peers/fakes/cloud.mjs, under these names: see `impersonate`.
    async cloud(name, names, ...words) {
        const { cert, key } = await this.impersonate(...names);
        return this.strictFake(name, cert, key, ...words);
    }

    // Makes an HTTP request from this host: {status, headers, body (octets), text, json}. The host keeps its
    // cookies, accepts any certificate, and follows redirections only with `follow`.
    async fetch(url, { method, headers = {}, body, form, json, follow = false } = {}) {
        if (form) body = `${new URLSearchParams(form)}`;
        if (json !== undefined) [body, headers] = [JSON.stringify(json), { "Content-Type": "application/json", ...headers }];
        const cookies = join(this.home.folder, `${this.name}.cookies`);
        const head = join(this.home.folder, `${this.name}.head${++this.#requests}`);
        const { stdout } = await this.run([
            "curl", "--silent", "--show-error", "--insecure", "--globoff", "--path-as-is", "--noproxy", "*",
            "--cookie", cookies, "--cookie-jar", cookies, "--dump-header", head,
            ...Object.entries(headers).flatMap(([name, value]) => ["--header", `${name}: ${value}`]),
            ...(method === "HEAD" ? ["--head", "--output", "/dev/null"] : method ? ["--request", method] : []),
            ...(body === undefined ? [] : ["--data-binary", "@-"]),
            ...(follow ? ["--location"] : []),
            url,
        ], { input: body, encoding: "buffer" });
        return {
            ...parseHead(readFileSync(head, "latin1")),
            body: stdout,
            text: stdout.toString(),
            get json() { return JSON.parse(this.text); },
        };
    }

    // Lets the host replace a service on the internet: the names lead here until the trial is over. Returns the
    // files of a certificate for these names and of its key. Boxes started later trust it.
    async impersonate(...names) {
        const line = `${this.address} ${names.join(" ")}\n`;
        this.home.atEnd(() => writeFileSync("/etc/hosts", readFileSync("/etc/hosts", "utf8").replace(line, "")));
        writeFileSync("/etc/hosts", line, { flag: "a" });

        const [cert, key] = ["pem", "key"].map(kind => join(this.home.folder, `${names[0]}.${kind}`));
        await this.run([
            "openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
            "-subj", `/CN=${names[0]}`, "-addext", `subjectAltName=${names.map(name => `DNS:${name}`)}`,
            "-keyout", key, "-out", cert,
        ]);
        writeFileSync(this.trusted, readFileSync(cert), { flag: "a" });
        return { cert, key };
    }

    // The file with all certificates made by `impersonate`.
    get trusted() {
        return join(this.home.folder, "trusted.pem");
    }

    // Pull the cable, or put it back. Nobody is told: packets just get lost.
    unplug() {
        this.home.atEnd(() => this.plug());
        execFileSync(lan, ["link", this.name, "loss", "100"]);
    }

    plug() {
        execFileSync(lan, ["link", this.name]);
    }

    // Starts avahi-daemon here, for avahi-browse and avahi-publish. It runs until the network ends.
    avahi() {
        if (withAvahi.has(this.name)) return;
        execFileSync(lan, ["avahi", this.name], { stdio: "ignore" });
        withAvahi.add(this.name);
    }
}
