// Shared by the independent controllers in tests/peers: a process with a folder of its own, which restarts
// after the box has restarted.

import { mkdtempSync } from "node:fs";
import { join } from "node:path";

export class Controller {
    #program;
    #peer;
    #server;  // the box's process that #peer is connected to
    #startingAnew;

    constructor(program, host, box) {
        Object.assign(this, { host, box, folder: mkdtempSync(join(host.home.folder, `${program}.`)) });
        this.#program = program;
        this.#connect();
    }

    #connect() {
        this.#peer = this.host.peer(this.#program, this.folder);
        this.#server = this.box.process;
    }

    // Called before the controller starts again.
    async restarting() {}

    // Runs any command of the controller; see Peer.ask. After a restart of the box it connects again, and its
    // subscriptions are gone. (`peer.ask` keeps them.)
    async ask(...words) {
        if (this.#server !== this.box.process) await (this.#startingAnew ??= this.#startAnew());
        return this.#peer.ask(...words);
    }

    // Only once for all parallel callers: two peers must not share the folder.
    async #startAnew() {
        try {
            await this.#peer.kill();
            await this.restarting();
            this.#connect();
        } finally {
            this.#startingAnew = undefined;
        }
    }

    // Call this after the box has restarted by itself: the next command connects again.
    hangUp() {
        this.#server = undefined;
    }

    get peer() {
        return this.#peer;
    }
}
