// Processes that a trial has started, and functions that wait for their output.

import { spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { createInterface } from "node:readline";
import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises";
import { inspect, isDeepStrictEqual } from "node:util";

export const timeout = 60_000;  // for every wait, in milliseconds; the machine may be very busy

// Calls the function until it neither throws nor gives false or undefined, and returns its result. Use it for
// changes that no line and no event announces.
export async function eventually(check) {
    const deadline = performance.now() + timeout;
    for (;;) {
        let cause;
        const result = await Promise.resolve().then(check).catch(error => void (cause = error));
        if (result !== undefined && result !== false) return result;
        if (performance.now() > deadline) throw new Error(`never came true: ${check}`, { cause });
        await sleep(100);
    }
}

// Compares a value with the wanted one. A function decides itself, a pattern must occur in the value, and an
// object must match in its own members (the value may have more). Anything else must be equal.
export function matches(value, wanted) {
    if (typeof wanted === "function") return Boolean(wanted(value));
    if (wanted instanceof RegExp) return typeof value === "string" && wanted.test(value);
    if (wanted?.constructor !== Object) return isDeepStrictEqual(value, wanted);
    return Object.entries(wanted).every(([key, member]) => matches(value?.[key], member));
}

export class Process {
    lines = [];  // of standard output and standard error
    status;  // set at its end: the exit code, or the signal's name
    #child;
    #news = new EventEmitter().setMaxListeners(0);
    #unseen = 0;

    constructor(name, [command, ...words], env = {}) {
        this.name = name;
        this.#child = spawn(command, words.map(String), { detached: true, env: { ...process.env, ...env } });
        this.pid = this.#child.pid;
        this.#child.stdin.on("error", () => {});  // whoever waits for an answer reports the end
        for (const input of [this.#child.stdout, this.#child.stderr]) {
            createInterface({ input }).on("line", line => {
                this.lines.push(line);
                this.#news.emit("news");
            });
        }
        this.#child.on("close", (code, signal) => {
            this.status = code ?? signal;
            this.#news.emit("news");
        });
    }

    // Waits until `find` gives something. It is called again after every line.
    async until(what, find) {
        const signal = AbortSignal.timeout(timeout);
        for (;;) {
            if (signal.aborted) await nextTurn();  // this process may have been too busy to read the output in time
            const found = find();
            if (found !== undefined) return found;
            if (this.status !== undefined) throw new Error(`${this.name} ended (${this.status}) before ${what}`);
            if (signal.aborted) throw new Error(`${this.name}: waited in vain for ${what}`);
            await once(this.#news, "news", { signal }).catch(() => {});
        }
    }

    // Waits for a line that matches the pattern, since the start, and returns the match.
    logged(pattern) {
        return this.until(pattern, () => this.lines.find(line => pattern.test(line))?.match(pattern));
    }

    // The same for lines after the one that the last call found.
    next(pattern) {
        return this.until(pattern, () => {
            while (this.#unseen < this.lines.length) {
                const match = this.lines[this.#unseen++].match(pattern);
                if (match) return match;
            }
        });
    }

    // Writes a line to its standard input.
    tell(line) {
        this.#child.stdin.write(`${line}\n`);
    }

    // Both return its status. `kill` also ends its children.
    stop() {
        if (this.status === undefined) this.#child.kill("SIGTERM");
        return this.ended();
    }

    kill() {
        try {
            if (this.status === undefined) process.kill(-this.pid, "SIGKILL");
        } catch (error) {
            if (error.code !== "ESRCH") throw error;
        }
        return this.ended();
    }

    ended() {
        return this.until("its end", () => this.status);
    }

    tail() {
        const shown = this.lines.slice(-50).map(line => (line.length > 400 ? `${line.slice(0, 400)}...` : line));
        return [`==> ${this.name} <==`, ...shown].join("\n");
    }
}

// A controller or a fake: it takes commands and answers with JSON lines (tests/peers/command-line.mjs).
export class Peer extends Process {
    #messages = [];
    #parsed = 0;
    #unheard = 0;
    #marks = 0;
    #turn = Promise.resolve();

    // All its messages.
    get messages() {
        for (const line of this.lines.slice(this.#parsed)) {
            if (line.startsWith('{"')) this.#messages.push(JSON.parse(line));
        }
        this.#parsed = this.lines.length;
        return this.#messages;
    }

    // Waits for a message that `matches`, after the one that the last call found, and returns it.
    heard(wanted) {
        return this.until(inspect(wanted), () => {
            while (this.#unheard < this.messages.length) {
                const message = this.messages[this.#unheard++];
                if (matches(message, wanted)) return message;
            }
        });
    }

    // Runs a command, and returns the messages up to its end. Throws the command's error.
    ask(...words) {
        const answer = this.#turn.then(() => this.#ask(words.join(" ")));
        this.#turn = answer.catch(() => {});
        return answer;
    }

    async #ask(command) {
        const first = this.messages.length;
        const mark = `${++this.#marks}`;
        this.tell(`${command}\nmark ${mark}`);
        const said = await this.until(`the answer to "${command}"`, () => {
            const since = this.messages.slice(first);
            const end = since.findIndex(message => message.mark === mark);
            return end < 0 ? undefined : since.slice(0, end);
        });
        const failure = said.find(message => message.error !== undefined);
        if (failure) throw new Error(`${this.name}: ${command}: ${failure.error}`);
        return said;
    }
}
