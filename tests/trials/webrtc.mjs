// Our WebRTC stack against the package "werift", within the home.

import { execFileSync } from "node:child_process";

import { assert, trial } from "../trial.mjs";
import { lan } from "../trial/host.mjs";
import { flows, negotiate, ours, reaches, stream, theirs } from "../trial/webrtc.mjs";

function sides(home, options) {
    return [ours(home.host("box")), theirs(home.host("phone"), options)];
}

function lose(home, name, percent) {
    home.atEnd(() => home.host(name).plug());
    execFileSync(lan, ["link", name, "loss", `${percent}`]);
}

const fragment = sdp => sdp.match(/ice-ufrag:(\S+)/)[1];

for (const role of ["offerer", "answerer"]) {
    const inOrder = (we, they) => (role === "offerer" ? [we, they] : [they, we]);

    trial(`as ${role}: media, key frames, 5 % loss, an ICE restart, and the end`, async home => {
        const [we, they] = sides(home);
        const first = await negotiate(...inOrder(we, they));
        await stream([we, they]);

        for (const [asker, asked] of [[we, they], [they, we]]) {
            await asker.ask("keyframe");
            await asked.heard({ keyFrameRequest: true });
        }

        lose(home, "box", 5);
        await flows([we, they], 400);  // by chance only once in a billion runs
        home.host("box").plug();

        const second = await negotiate(...inOrder(we, they), { command: "restart" });
        assert.notEqual(fragment(second.offer), fragment(first.offer));
        assert.notEqual(fragment(second.answer), fragment(first.answer));
        await flows([we, they], 200);

        await they.ask("close");
        await reaches(we, "closed");
    });

    trial(`as ${role}: a wrong fingerprint never connects`, async home => {
        const [we, they] = sides(home);
        const forge = sdp => sdp.replace(/(?<=fingerprint:sha-256 )../g, octet => (octet === "00" ? "01" : "00"));
        await negotiate(...inOrder(we, they), { edit: (sdp, writer) => (writer === they ? forge(sdp) : sdp) });
        assert.match((await reaches(we, "failed")).why, /certificate is not the announced one/);
        assert.ok(!we.messages.some(said => said.state === "connected"));
    });

    // Like a board with a cable, Wi-Fi in the same network, and a bridge for containers.
    trial(`as ${role} with several interfaces, of which one leads nowhere`, async home => {
        const host = home.host(`many-${role}`);
        const second = host.address.replace(/\d+$/, role === "offerer" ? "250" : "251");
        await host.run(["sh", "-ec", `
            ip link add dead type veth peer name end && ip address add 172.17.0.1/16 dev dead
            ip link add wifi link eth0 type macvlan && ip address add ${second}/24 dev wifi metric 600
            for name in dead end wifi; do ip link set $name up; done`]);
        const [we, they] = [ours(host), theirs(home.host("phone"))];
        const descriptions = await negotiate(...inOrder(we, they));
        const announced = descriptions[role === "offerer" ? "offer" : "answer"].match(/[\d.]+(?= \d+ typ host)/g);
        for (const address of [host.address, second, "172.17.0.1"]) assert.ok(announced.includes(address), address);
        await stream([we, they]);
    });
}

trial("a lite peer offers a data channel alone, and media later", async home => {
    const [we, they] = sides(home, { lite: true, dataFirst: true });
    const { offer } = await negotiate(they, we);
    assert.match(offer, /a=ice-lite/);
    await reaches(we, "connected");
    await they.ask("media");
    const { answer } = await negotiate(they, we);
    assert.deepEqual(answer.match(/^m=\w+ \d+/gm), ["m=application 9", "m=audio 9", "m=video 9"]);
    await stream([we, they]);
});
