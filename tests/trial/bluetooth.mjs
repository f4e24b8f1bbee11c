// A private system bus for the trial, with a fake Bluetooth daemon (tests/peers/fakes/bluez.py).

import { writeFileSync } from "node:fs";
import { join } from "node:path";

import { peers } from "./host.mjs";
import { Peer } from "./process.mjs";

// Gives {env, daemon}; a box with that `env` uses this bus. Without `cameras` the bus has no daemon.
export async function startBluetooth(home, cameras) {
    const address = `unix:path=${join(home.folder, "bus")}`;
    const config = join(home.folder, "bus.conf");
    writeFileSync(config, `<busconfig><listen>${address}</listen><auth>EXTERNAL</auth><policy context="default">
        <allow own="*"/><allow send_destination="*"/><allow receive_sender="*"/></policy></busconfig>`);
    const host = home.host("box");
    await host.start(["dbus-daemon", `--config-file=${config}`, "--print-address"]).logged(/guid=/);

    const env = { DBUS_SYSTEM_BUS_ADDRESS: address };
    if (!cameras) return { env };
    const words = ["/usr/bin/python3", join(peers, "fakes/bluez.py"), address, JSON.stringify(cameras)];
    const daemon = host.start(words, { name: "bluez", Kind: Peer });
    await daemon.heard({ listening: true });
    return { env, daemon };
}
