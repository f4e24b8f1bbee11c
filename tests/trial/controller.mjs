// What the independent controllers in tests/peers share: a process with a folder of its own, which starts anew
// when the box has.

import { mkdtempSync } from "node:fs";
import { join } from "node:path";

export class Controller {
    #program;
    #peer;
    #server;  // the box's process that #peer talks to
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

    // Runs in between when the controller starts anew.
    async restarting() {}

    // Any command of the controller; see Peer.ask. After a restart of the box it connects anew, and its
    // subscriptions are gone. (`peer.ask` keeps them.)
    async ask(...words) {
        if (this.#server !== this.box.process) await (this.#startingAnew ??= this.#startAnew());
        return this.#peer.ask(...words);
    }

    // Once for all who ask side by side: two peers must not share the folder.
    async #startAnew() {
        try {
            await this.#peer.kill();
            await this.restarting();
            this.#connect();
        } finally {
            this.#startingAnew = undefined;
        }
    }

    // For a box that has restarted by itself: the next command connects anew.
    hangUp() {
        this.#server = undefined;
    }

    get peer() {
        return this.#peer;
    }
}
