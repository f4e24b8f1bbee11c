// What the fakes of devices have in common: ports that fail on demand.
//
//     serve(80, http.createServer(...));                       // any server that doesn't listen yet
//     serveDatagrams(5050, (datagram, reply) => reply(answer));
//     await start({ press(key) { ... } });                     // the fake's own commands
//
// Every fake takes these commands besides; without a port they mean all of its ports:
//
//     fail refuse [PORT...]      the port is closed, and so are its connections
//     fail stall [PORT...]       takes connections and octets, and says nothing
//     fail cut [PORT...]         ends its connections, and new ones in the middle of the first answer
//     fail nonsense [PORT...]    says what belongs to no protocol, unasked and as every answer
//     fail flood [PORT...]       says one line that never ends; datagrams are as long as can be
//     heal [PORT...]             works again; connections that have met a failure are ended
//
// It prints {connected: PORT} and {disconnected: PORT}, and {failed: HOW, port} for what it has mistreated.

import { createSocket } from "node:dgram";
import { once } from "node:events";
import { createServer } from "node:net";
import { duplexPair } from "node:stream";

import { print, run } from "../command-line.mjs";

const failures = ["refuse", "stall", "cut", "nonsense", "flood"];
const nonsense = Buffer.from('\xff\xfe\x00<{"\x80 no such thing\r\n\r\n'.repeat(3), "latin1");
const plenty = Buffer.alloc(60_000, "x");
const firstHalf = octets => octets.subarray(0, octets.length >> 1);

const ports = new Map();  // by number

// Prints a message with its time as `at`: milliseconds on a clock that all processes share.
export function say(message) {
    print({ ...message, at: Number(process.hrtime.bigint()) / 1e6 });
}

// Stands between a client and the fake's server.
class Connection {
    spoiled = false;

    constructor(port, client) {
        const [near, far] = duplexPair();
        Object.assign(this, { port, client });
        client.on("data", octets => {
            if (port.failure) this.spoil();
            if (!this.spoiled || port.failure === "cut") near.write(octets);
        });
        near.on("data", octets => {
            if (port.failure === "cut") client.end(firstHalf(octets));
            else if (!this.spoiled) client.write(octets);
        });
        client.on("close", () => near.end()).on("error", () => {});
        near.on("end", () => client.end()).on("error", () => {});
        far.on("close", () => setImmediate(() => client.end())).on("error", () => {});
        far.allowHalfOpen = false;
        port.server.emit("connection", far);
    }

    spoil() {
        const { client, port } = this;
        say({ failed: port.failure, port: port.number });
        if (port.failure === "nonsense") client.write(nonsense);
        if (port.failure === "flood" && !this.spoiled) {
            const pour = () => client.write(plenty, error => error || setImmediate(pour));
            pour();
        }
        this.spoiled = true;
    }
}

class StreamPort {
    failure;
    #connections = new Set();
    #listener = createServer({ noDelay: true }, client => this.#accept(client));

    constructor(number, server) {
        Object.assign(this, { number, server });
    }

    #accept(client) {
        const connection = new Connection(this, client);
        this.#connections.add(connection);
        say({ connected: this.number });
        client.on("close", () => {
            this.#connections.delete(connection);
            say({ disconnected: this.number });
        });
    }

    async become(failure) {
        this.failure = failure;
        if (failure === "refuse") this.#listener.close();
        for (const connection of this.#connections) {
            if (connection.spoiled || failure === "refuse" || failure === "cut") connection.client.destroy();
            else if (failure) connection.spoil();
        }
        if (failure !== "refuse" && !this.#listener.listening) await once(this.#listener.listen(this.number), "listening");
    }
}

class DatagramPort {
    failure;
    #socket;

    constructor(number, handle) {
        Object.assign(this, { number, handle });
    }

    #receive(datagram, from) {
        const { failure } = this;
        const send = octets => this.#socket?.send(octets, from.port, from.address);
        if (failure) say({ failed: failure, port: this.number });
        if (failure === "nonsense") send(nonsense);
        else if (failure === "flood") send(plenty);
        else if (failure === "cut") this.handle(datagram, answer => send(firstHalf(answer)), from);
        else if (!failure) this.handle(datagram, send, from);
    }

    async become(failure) {
        this.failure = failure;
        if (failure === "refuse") {
            this.#socket?.close();
            this.#socket = undefined;
        } else if (!this.#socket) {
            this.#socket = createSocket("udp4", (datagram, from) => this.#receive(datagram, from));
            await once(this.#socket.bind(this.number), "listening");
        }
    }
}

// The server is one of net, http or https. Its connections are streams without addresses.
export function serve(number, server) {
    ports.set(number, new StreamPort(number, server));
}

// `handle` is called with the datagram, a function that sends an answer, and the sender's {address, port}.
export function serveDatagrams(number, handle) {
    ports.set(number, new DatagramPort(number, handle));
}

// Opens the ports, and runs the commands on standard input until it ends.
export async function start(commands = {}) {
    async function become(failure, numbers) {
        for (const number of numbers.length > 0 ? numbers : ports.keys()) await ports.get(Number(number)).become(failure);
    }
    function fail(how, ...numbers) {
        if (!failures.includes(how)) throw new Error(`no failure ${how}`);
        return become(how, numbers);
    }
    await become(undefined, []);
    print({ listening: [...ports.keys()] });
    process.exit(await run({ ...commands, fail, heal: (...numbers) => become(undefined, numbers) }, []));
}
