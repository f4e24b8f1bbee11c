// See bench/page/run. A request's time is the program's processor time, including the kernel's share.

import { once } from "node:events";
import { readFileSync, readdirSync, writeFileSync } from "node:fs";
import { Agent, request } from "node:http";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { gzipSync } from "node:zlib";

import { assert, trial } from "../../tests/trial.mjs";
import { pageOf, password, signIn } from "../../tests/trial/page.mjs";
import { controllerOf, median, timed } from "../measure.mjs";

const minute = 60_000, day = 1440 * minute;
const list = (length, item) => Array.from({ length }, (_, i) => item(i));
const number = (file, pattern) => Number(readFileSync(file, "utf8").match(pattern)[1]);
const megabytes = box => number(`/proc/${box.process.pid}/status`, /RssAnon:\s*(\d+)/) * 1024 / 1e6;

function ofAllThreads(box, file, pattern) {
    const tasks = `/proc/${box.process.pid}/task`;
    return readdirSync(tasks).reduce((sum, task) => sum + number(join(tasks, task, file), pattern), 0);
}

// A day in which something happened every minute, with 48 timer runs and 12 alerts.
function dashboardOfADay(now) {
    const at = ago => new Date(now - ago);
    const first = Math.floor((now - day) / minute);
    return {
        since: at(day),
        minutes: list(1440, i => [first + i, i % 3, i % 7 ? 0 : 1, 1 + i % 5, i % 11 ? 0 : 1, 2e7 + i * 999, 0.1 + i % 9 / 50, 60]),
        runs: list(48, i => {
            const [start, end] = [at(day - i * 30 * minute), at(day - (i * 30 + 10) * minute)];
            return { timer: 1 + i % 8, start, end, deadline: end, ended: "finished" };
        }),
        fires: list(12, i => ({ alert: 1 + i % 4, at: at(day - (i + 0.5) * 120 * minute) })),
    };
}

// 100 accessories with 500 controls, of which 400 have graphs.
const kinds = ["power", "contact", "currentTemperature", "humidity", "battery"];
const valueOf = (kind, i) => (["power", "contact"].includes(kind) ? i % 2 : 20 + (i * 7 % 31) / 10);
const house = {
    version: 1,
    rooms: list(10, i => ({ id: `room${i}`, name: `Room ${i}` })),
    accessories: list(100, i => ({
        id: `accessory${i}`, name: `Accessory ${i}`, room: `room${i % 10}`, manufacturer: "Maker", model: "Model",
        controls: kinds.map(kind => ({ id: kind, kind, value: valueOf(kind, 99) })),
    })),
};

// 100 points for each control.
function homeOfAWeek(now, sender) {
    const series = (kind, shift) => list(100, i => [now - 7 * day + i * 100 * minute + shift, valueOf(kind, i)]);
    const controls = shift => Object.fromEntries(kinds.map(kind => [kind, series(kind, shift)]));
    return { sender, points: Object.fromEntries(house.accessories.map(({ id }, i) => [id, controls(i * minute)])) };
}

// Requests on one connection, as a browser makes them: {status, headers, size}.
function clientOf(box) {
    const agent = new Agent({ keepAlive: true, maxSockets: 1 });
    box.host.home.atEnd(() => agent.destroy());
    return (path, options, body) => new Promise((resolve, reject) => {
        request(pageOf(box) + path, { agent, ...options }, answer => {
            let size = 0;
            answer.on("data", part => (size += part.length));
            answer.on("end", () => resolve({ status: answer.statusCode, headers: answer.headers, size }));
        }).on("error", reject).end(body);
    });
}

// Milliseconds for one request: the lowest of ten rounds, since other programs use the machine too.
async function costOf(box, times, ask) {
    const used = () => ofAllThreads(box, "schedstat", /^(\d+)/) / 1e6;
    const rounds = [];
    assert.equal((await ask()).status, 200);
    while (rounds.length < 10) {
        const before = used();
        for (let i = 0; i < times / 10; i++) await ask();
        rounds.push((used() - before) / (times / 10));
    }
    return Math.min(...rounds);
}

trial("nobody looks", async home => {
    const seconds = 60;
    const idle = async (host, ...options) => {
        const box = home.box({ host });
        const sleeps = () => ofAllThreads(box, "status", /^voluntary_ctxt_switches:\s*(\d+)/m);
        await box.start(...options);
        await sleep(20_000);  // the announcements are over
        const before = sleeps();
        await sleep(seconds * 1000);
        return { wakeUps: (sleeps() - before) / seconds, memory: megabytes(box) };
    };
    const [off, on] = await Promise.all([idle("box", "-ui", "off"), idle("laptop")]);
    console.log(`with no page open, the page adds ${(on.wakeUps - off.wakeUps).toFixed(2)} wake-ups a second`,
        `and ${(on.memory - off.memory).toFixed(1)} MB`);
});

// Prints the elapsed microseconds, and those of processor time. It runs on the box itself, since entering a
// host takes longer than the start.
const untilHealthy = `
    rm -f "$2/graphs.json.gz"
    begun=\${EPOCHREALTIME/./}
    "$1" -dir "$2" >/dev/null 2>&1 &
    until exec 3<>/dev/tcp/127.0.0.1/8750; do kill -0 $! || exit 1; done 2>/dev/null
    printf 'GET /healthz HTTP/1.1\\r\\nHost: box\\r\\n\\r\\n' >&3
    read -r answer <&3
    echo $((\${EPOCHREALTIME/./} - begun)) $(($(cut -d' ' -f1 /proc/$!/schedstat) / 1000))
    kill $! && wait $! && [[ $answer = *200* ]]`;

trial("start", async home => {
    const box = home.box();
    const times = [];
    let busy = 0;
    while (times.length < 21) {
        const { stdout } = await box.host.run(["bash", "-c", untilHealthy, "start", box.program, box.dir]);
        const [passed, used] = stdout.split(" ");
        times.push(Math.round(passed / 1000));
        busy += used / 1000;
    }
    times.sort((a, b) => a - b);
    console.log(`from the start to /healthz: median ${times[10]} ms (${times[0]} to ${times[20]}),`,
        `${(busy / times.length).toFixed(0)} ms of processor time`);
});

trial("password checks", async home => {
    const box = home.box();
    box.save("bridge/accounts.json", { virtual: [{ id: "fan", name: "Fan", kind: "switch" }] });
    await box.start("-bridge");
    await signIn(box, home.host("laptop"));
    const phone = await home.homekit(box);
    const { id } = await phone.find("Fan", "on");
    const [writer, listener] = [controllerOf(phone), controllerOf(phone)];
    await listener.subscribeCharacteristics([id]);

    let on = false;
    const event = () => timed(() => Promise.all([once(listener, "event"), writer.setCharacteristics({ [id]: (on = !on) })]));
    // The most that run at once; a device gets at most three of them.
    const devices = ["laptop", "laptop", "laptop", "tablet", "tablet"].map(name => home.host(name));
    const logIn = async device => {
        assert.equal((await device.fetch(`${pageOf(box)}/login`, { form: { password } })).status, 303);
    };
    const calm = [], busy = [];
    await event();  // opens the connection for writing
    for (let round = 0; round < 5; round++) {
        let checking = true;
        const checks = Promise.all(devices.map(logIn)).finally(() => (checking = false));
        while (checking) busy.push(await event());
        await checks;
        while (calm.length < busy.length) calm.push(await event());
    }
    const said = times => `median ${median(times).toFixed(1)} ms, at most ${Math.max(...times).toFixed(1)}`;
    console.log(`from a HomeKit write to its event, ${busy.length} times: ${said(calm)}; during five password checks: ${said(busy)}`);
});

trial("polls", async home => {
    const box = home.box();
    await box.start("-history-hours", 168, "-tz", "Europe/Berlin");
    const mac = home.host("mac");
    await signIn(box, mac);
    const url = `${pageOf(box).replace("http:", "https:")}/v1/home`;
    const { token } = (await mac.fetch(`${url}/pair`, { json: { password, name: "Mac" } })).json;
    await box.stop();

    const now = Date.now();
    const graphs = { version: 1, dashboard: dashboardOfADay(now), home: homeOfAWeek(now, box.load("ui.json").senders[0].id) };
    writeFileSync(join(box.dir, "graphs.json.gz"), gzipSync(JSON.stringify(graphs)));
    await box.restart();
    await mac.fetch(url, { method: "PUT", headers: { Authorization: `Bearer ${token}` }, json: house });

    const ask = clientOf(box);
    const form = { method: "POST", headers: { "Content-Type": "application/x-www-form-urlencoded" } };
    const session = await ask("/login", form, `${new URLSearchParams({ password })}`);
    const get = path => () => ask(path, { headers: { Cookie: session.headers["set-cookie"][0].split(";")[0] } });
    const sizeOf = async path => `${((await get(path)()).size / 1000).toFixed(0)} kB`;

    const health = await costOf(box, 5000, get("/healthz"));
    console.log(`/healthz: ${health.toFixed(3)} ms`);
    for (const path of ["/part/dashboard", "/part/dashboard?range=24h"]) {
        const cost = await costOf(box, 2000, get(path));
        console.log(`${path}, a day of history: ${cost.toFixed(3)} ms, ${(cost / health).toFixed(1)} times /healthz, ${await sizeOf(path)}`);
    }

    const costs = [], memory = [];
    while (costs.length < 5) {
        costs.push(await costOf(box, 200, get("/part/home")));
        memory.push(megabytes(box).toFixed(1));
    }
    console.log(`/part/home, 500 controls with 100 points over a week: ${Math.min(...costs).toFixed(1)} ms,`,
        `${await sizeOf("/part/home")}; RssAnon after each 200 polls: ${memory.join(", ")} MB`);
});
