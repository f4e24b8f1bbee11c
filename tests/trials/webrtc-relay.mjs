// Our WebRTC stack behind a router with NAT. The package "werift" and the server coturn are outside.

import { execFileSync } from "node:child_process";
import { join } from "node:path";

import { assert, eventually, trial } from "../trial.mjs";
import { describe, negotiate, ours, stream, theirs } from "../trial/webrtc.mjs";

const [router, far, relay] = [1, 2, 3].map(number => `203.0.113.${number}`);

// Moves a host out of the home: it has no route to the home's addresses.
async function outside(home, name, address) {
    const host = home.host(name);
    await host.run(["sh", "-c", `ip address flush dev eth0 && ip address add ${address}/24 dev eth0`]);
    return Object.assign(host, { address });
}

// The router drops outgoing packets that match `blocked`.
async function internet(home, blocked) {
    execFileSync("sh", ["-c", `ip address replace ${router}/24 dev lan &&
        for name in all lan; do echo 0 >/proc/sys/net/ipv4/conf/$name/send_redirects; done`]);
    execFileSync("nft", ["-f", "-"], {
        input: `table ip home
                delete table ip home
                table ip home {
                    chain out { type nat hook postrouting priority 100; ip saddr != ${router}/24 ip daddr ${router}/24 masquerade; }
                    chain wall { type filter hook forward priority 0; ${blocked ? `ip saddr != ${router}/24 ${blocked} drop;` : ""} }
                }\n`,
    });
    const server = await outside(home, "relay", relay);
    const { cert, key } = await server.impersonate("relay.example", "stun.example");
    server.start([
        "turnserver", "-n", "--no-cli", "--no-dtls", "--log-file=stdout", "--relay-threads=1", `--listening-ip=${relay}`,
        `--relay-ip=${relay}`, "--lt-cred-mech", "--realm=example", "--user=user:password", `--cert=${cert}`, `--pkey=${key}`,
        `--pidfile=${join(home.folder, "pid")}`, `--db=${join(home.folder, "db")}`,
    ]);
    await eventually(async () => {
        const { stdout } = await server.run(["ss", "-Hltun"]);
        return [/^udp.*:3478/m, /^tcp.*:3478/m, /^tcp.*:5349/m].every(port => port.test(stdout));
    });
    return { they: theirs(await outside(home, "far", far)), trust: { SSL_CERT_FILE: cert } };
}

trial("through a masquerading router, though one STUN server is dead", async home => {
    const { they } = await internet(home);
    const we = ours(home.host("box"), { servers: ["stun:203.0.113.9:443", "stun:stun.example"], trickle: true });
    await negotiate(we, they);
    await we.heard({ candidate: new RegExp(`${router} \\d+ typ srflx`) });
    await stream([we, they]);
});

for (const [url, blocked] of [
    [`turn:${relay}`, `ip daddr ${far}`],
    ["turn:relay.example:3478?transport=tcp", "ip protocol udp"],
    ["turns:relay.example", "ip protocol udp"],
]) {
    trial(`through the relay ${url}`, async home => {
        const { they, trust } = await internet(home, blocked);
        const we = ours(home.host("box"), { servers: [url] }, trust);
        const { answer } = await negotiate(they, we);
        assert.match(answer, new RegExp(`${relay} \\d+ typ relay`));
        await stream([we, they]);
    });
}

trial("a relay whose certificate is unknown, or for another name, is not used", async home => {
    const { trust } = await internet(home);
    for (const [url, env] of [["turns:relay.example", {}], [`turns:${relay}`, trust]]) {
        assert.doesNotMatch(await describe(ours(home.host("box"), { servers: [url] }, env), "offer"), /typ relay/);
    }
});
