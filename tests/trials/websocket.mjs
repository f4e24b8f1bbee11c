// Our WebSocket client against the server of the package "ws", which runs here at the router.

import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer } from "node:https";
import { dirname, join } from "node:path";

import { assert, trial } from "../trial.mjs";
import { require } from "../trial/host.mjs";

const { WebSocketServer } = require("ws");
const echo = join(dirname(process.argv[2]), "websocket-echo");
const limit = 4 << 20;

// Connects the client, and gives the server's end of the connection and the client.
async function connect(home, secure = false) {
    let options = { port: 80 };
    let address = "ws://router/";
    const env = {};
    if (secure) {
        const { cert, key } = await home.host("router").impersonate("cloud.test");
        options = { server: createServer({ cert: readFileSync(cert), key: readFileSync(key) }).listen(443) };
        [address, env.SSL_CERT_FILE] = ["wss://cloud.test/", cert];
    }
    const server = new WebSocketServer(options);
    home.atEnd(() => [server, options.server].forEach(one => one?.close()));
    const connected = once(server, "connection");
    const client = home.host("box").start([echo, address], { env });
    return [(await connected)[0], client];
}

trial("fragments with a ping between them are one message, and the server's close is answered", async home => {
    const [socket, client] = await connect(home, true);
    const answers = Promise.all([once(socket, "pong"), once(socket, "message")]);
    socket.send("Grü", { fin: false });
    socket.ping("there?");
    socket.send("ße", { fin: true });
    assert.deepEqual((await answers).map(([data]) => `${data}`), ["there?", "Grüße"]);

    socket.close(4001, "enough");
    assert.equal((await once(socket, "close"))[0], 4001);
    await client.logged(/^ws: closed$/);
});

trial("4 MiB are taken, and one octet more is refused", async home => {
    const [socket, client] = await connect(home);
    socket.on("error", () => {});  // the client disconnects in the middle
    const large = randomBytes(limit);
    socket.send(large);
    const [back, isBinary] = await once(socket, "message");
    assert(isBinary && back.equals(large));

    socket.send(large, { fin: false });
    socket.send(Buffer.alloc(1), { fin: true });
    await client.logged(/^ws: frame too large$/);
});

trial("the client closes with status 1000", async home => {
    const [socket] = await connect(home);
    socket.send("bye");
    assert.equal((await once(socket, "close"))[0], 1000);
});
