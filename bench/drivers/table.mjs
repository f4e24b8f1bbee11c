// The measured drivers, by the name of their list in the accounts, which is also the name of their fake.
//
//     words            the fake's arguments
//     record(ip, n)    the n-th saved device; the same fake plays all of them
//     start(home, n)   replaces these two: starts the fake and gives {fake, saved}, with the saved list
//     write            if writes are timed: the values for the first device, and the fake's first message about one
//     polls            if it polls: the fake prints `good` once for each poll. A failing poll meets the first of
//                      `ports` once, or `meets` times. The ports in `closed` are always shut. `devices` poll in
//                      parallel. The fake prints `ready`, if given, once for each device that has finished its
//                      start. `settle` seconds after a failure all are connected again
//     handshakes       if it polls over TLS: the fake's commands that lead to each polling interval, by its name.
//                      The fake prints {handshake}
//     television       it is off most of the time

import { startGateway } from "../../tests/trial/enphase.mjs";
import { detector, startFlo } from "../../tests/trial/flo.mjs";
import { several } from "../measure.mjs";

const macOf = n => `02:00:00:00:00:${n.toString(16).padStart(2, "0")}`;

export const drivers = {
    denon: {
        words: [macOf(1)],
        record: (host, n) => ({ id: `r${n}`, host, name: `Receiver ${n}` }),
        write: { find: ["Receiver 1", "volume"], values: [20, 30], heard: { octets: /^MV\d/ } },
        polls: { good: { document: /AppCommand/ }, ports: [8080], closed: [23] },
    },
    enphase: {
        async start(home, count) {
            const { fake, account } = await startGateway(home, "Enphase");
            return { fake, saved: several(count, n => ({ ...account, serial: `${n}`, name: `Roof ${n}` })) };
        },
        polls: { good: { request: "https:/production.json" }, ports: [443] },
    },
    flo: {
        async start(home, count) {
            const { fake, account } = await startFlo(home, several(count, n => ({ ...detector, id: `d${n}`, nickname: `Room ${n}` })));
            return { fake, saved: [account] };
        },
        polls: { good: { read: Boolean }, ports: [443] },
    },
    lgwebos: {
        words: [macOf(1)],
        record: (ip, n) => ({ id: `t${n}`, name: `LG ${n}`, ip, mac: macOf(n), client_key: "key-of-020000000001" }),
        polls: { good: { request: "audio/getVolume" }, ports: [3001, 3000] },
        television: true,
    },
    samsungtv: {
        words: [macOf(1)],
        record: (ip, n) => ({ name: `Samsung ${n}`, ip, mac: macOf(n) }),
        polls: { good: { asked: "/api/v2/" }, ports: [8001] },
        television: true,
    },
    sonos: {
        words: ["RINCON_1"],
        record: (host, n) => ({ id: `RINCON_${n}`, host, players: [{ id: `RINCON_${n}`, room: `Room ${n}`, host }] }),
        write: { find: ["Room 1", "brightness"], values: [20, 30], heard: { command: /^SetVolume/ } },
        polls: { good: { asked: "GetMute" }, ports: [1400], meets: 2 },  // for the topology, and for the room
    },
    broadlink: {
        words: ["020000000001", "520b", "Blaster"],
        record: (ip, n) => ({ mac: "020000000001", ip, type: 0x520b, codes: [{ name: `Fan ${n}`, on: "2601", off: "2600" }] }),
        write: { find: ["Fan 1", "on"], values: [true, false], heard: { sent: /^26/ } },
        polls: { good: { handshake: Boolean }, ports: [80] },
    },
    rainbird: {
        words: [JSON.stringify({ crowd: 125, running: { zone: 1, seconds: 600 } })],
        record: (address, n) => ({
            serial: `${n}`.padStart(16, "0"), address, password: `secret-${n}`, scheme: "https", model: 5, zones: [1, 2, 3, 4],
        }),
        polls: { good: { sip: "4C" }, ports: [443], ready: { sip: "0B" }, settle: 15 },
        handshakes: { watering: ["show"], idle: ["finish"] },
    },
};
