// Debian's MQTT broker on a host of the test network.

import { writeFileSync } from "node:fs";
import { join } from "node:path";

// Starts the broker and returns its Process, whose lines show every packet. With a `user` it refuses everybody else.
export async function mosquitto(host, { user, password } = {}) {
    const [config, passwords] = ["conf", "passwords"].map(kind => join(host.home.folder, `${host.name}.${kind}`));
    if (user) await host.run(["mosquitto_passwd", "-b", "-c", passwords, user, password]);
    const access = user ? `password_file ${passwords}` : "allow_anonymous true";
    writeFileSync(config, `user root\nlistener 1883\nlog_type all\n${access}\n`);
    const broker = host.start(["mosquitto", "-c", config]);
    await broker.logged(/ running$/);
    return broker;
}
