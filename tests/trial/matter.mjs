// The independent Matter controller (tests/peers/matter-controller.mjs), which has the box in its home.
// Clusters, attributes and commands have that controller's names ("OnOff", "onOff", "toggle") or a number.

import { inspect } from "node:util";

import { Controller } from "./controller.mjs";
import { eventually, matches } from "./process.mjs";

// Thrown by a refused request: assert.rejects(hub.read(...), { status: "UnsupportedEndpoint" }).
function check(answer, what) {
    if (!answer) throw new Error(`${what.join(" ")}: no answer`);
    if ((answer.status ?? "Success") === "Success") return answer.value;
    throw Object.assign(new Error(`${what.join(" ")}: ${answer.status}`), { status: answer.status });
}

export class Matter extends Controller {
    // By default the code is the one that the program prints for people. The text of a QR code may contain hyphens.
    static async commission(host, box, { code } = {}) {
        const hub = new Matter("matter-controller", host, box);
        code ??= (await box.command(["-pin"])).stdout.match(/^Setup code: (\S+)/m)[1].replaceAll("-", "");
        await hub.ask("commission", code);
        return hub;
    }

    async #answers(words) {
        return (await this.ask(...words)).filter(said => "endpoint" in said && !said.reported);
    }

    async #one(...words) {
        return check((await this.#answers(words))[0], words);
    }

    read(endpoint, cluster, attribute) {
        return this.#one("read", endpoint, cluster, attribute);
    }

    // Any part of the path may be "*": [{endpoint, cluster, attribute, value}].
    readAll(...path) {
        return this.#answers(["read", ...path]);
    }

    write(endpoint, cluster, attribute, value) {
        return this.#one("write", endpoint, cluster, attribute, JSON.stringify(value));
    }

    invoke(endpoint, cluster, command, fields) {
        return this.#one("invoke", endpoint, cluster, command, ...(fields ? [JSON.stringify(fields)] : []));
    }

    // Finds the endpoint of the bridged device with that name.
    async find(name) {
        const labels = await this.readAll("*", "BridgedDeviceBasicInformation", "nodeLabel");
        const found = labels.find(({ value }) => value === name);
        if (!found) throw new Error(`no "${name}" among: ${labels.map(({ value }) => value).join(", ")}`);
        return found.endpoint;
    }

    // Reads until the value `matches`.
    async becomes(endpoint, cluster, attribute, wanted) {
        await eventually(async () => {
            const value = await this.read(endpoint, cluster, attribute);
            if (matches(value, wanted)) return true;
            throw new Error(`${attribute} of ${endpoint} is ${inspect(value)}, not ${inspect(wanted)}`);
        });
    }

    async subscribe(...path) {
        await this.ask("subscribe", ...path);
    }

    // Waits for the next report of a subscription, after the one that the last call found. The first reports
    // show the initial state: hub.reported({ endpoint: 1000, attribute: "onOff", value: true }).
    reported(wanted) {
        return this.peer.heard({ reported: true, ...wanted });
    }
}
