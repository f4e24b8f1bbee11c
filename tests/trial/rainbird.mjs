// Starts fake Rain Bird controllers (tests/peers/fakes/rainbird.mjs), and boxes that water by the weather.
//
//     const lawn = await startController(home, "Lawn", { zones: [1, 2] });
//     box.save("bridge/accounts.json", { rainbird: [lawn.account] });

import { strict as assert } from "node:assert";
import { once } from "node:events";
import { createServer } from "node:http";

import { received } from "./driver.mjs";
import { eventually } from "./process.mjs";

const isChange = sip => /^(11|13|21|37|39|40|42|4B)/.test(sip);

class Controller {
    #taken = 0;

    set(state) {
        return this.fake.ask("set", JSON.stringify(state));
    }

    async state() {
        return (await this.fake.ask("show")).find(said => said.state).state;
    }

    // The commands since the last call that change something.
    async changes() {
        const all = await received(this.fake, "sip");
        const news = all.slice(this.#taken);
        this.#taken = all.length;
        return news.filter(isChange);
    }
}

// `state` is added to the fake's state. Gives a Controller with {host, fake, account, secrets}. The trial fails
// if the fake reports an error.
export async function startController(home, name, state = {}) {
    const { serial = "0123456789ABCDEF", password = "sprinkle-me", zones = [1, 2, 3, 4] } = state;
    const host = home.host(name.toLowerCase());
    const fake = await host.fake("rainbird", JSON.stringify({ ...state, serial, password, zones }));
    home.atEnd(async () => fake.status === undefined && assert.deepEqual(await received(fake, "wrong"), []));
    const [cert_sha256] = await received(fake, "certificate");
    const account = { serial, address: host.address, password, cert_sha256, scheme: "https", name, model: 5, zones };
    return Object.assign(new Controller(), { host, fake, account, secrets: [password] });
}

export const policy = {
    timezone: "America/Los_Angeles", latitude: 36.1749, longitude: -115.1372, rain_mm: 5, rain_probability: 50,
    baseline_weekly_minutes: 90, reference_daily_et0_mm: 6, min_weekly_minutes: 30, max_weekly_minutes: 150, start_minute: 300,
};

const query = "/v1/forecast?forecast_days=8&hourly=precipitation%2Cprecipitation_probability%2Cet0_fao_evapotranspiration" +
    "&latitude=36.175&longitude=-115.137&timeformat=unixtime&timezone=UTC";

// Eight days from the beginning of `day`, each with 8 mm of ET0 and `rain` millimetres.
function forecast(day, rain) {
    const hours = value => Array.from({ length: 8 * 24 }, (_, hour) => value(hour));
    return {
        hourly_units: { time: "unixtime", precipitation: "mm", precipitation_probability: "%", et0_fao_evapotranspiration: "mm" },
        hourly: {
            time: hours(hour => Date.parse(day) / 1000 + hour * 3600),
            precipitation: hours(hour => (hour % 24 === 12 ? rain : 0)),
            precipitation_probability: hours(() => 80),
            et0_fao_evapotranspiration: hours(hour => (hour % 24 < 16 ? 0.5 : 0)),
        },
    };
}

// A box that waters by the weather. Its calendar stands one second before the hourly check, so that the checks
// follow each other directly. Each check begins with a request for the forecast, and waits until the trial answers.
class Garden {
    #asking;  // the forecast request of the waiting check

    constructor(controller, day) {
        Object.assign(this, { controller, day });
        this.service = createServer((request, response) => {
            // The forecast's clock shows the box's time, unless a trial sets another.
            if (!response.hasHeader("Date")) response.setHeader("Date", new Date(this.now).toUTCString());
            this.#asking = response;
        });
    }

    get now() {
        return Date.parse(`${this.day}T03:34:59Z`);
    }

    get #waits() {
        return this.#asking?.closed === false && !this.#asking.writableEnded;
    }

    // The lines about irrigation from this one on, except those about a check that stopped waiting.
    #lines(first) {
        const lines = this.box.process.lines.slice(first).map(line => line.replace(/^[\d/]+ [\d:.]+ /, ""));
        return lines.filter(line => /^irrigation|schedule|old pages/.test(line) && !/weather: time limit/.test(line));
    }

    // Waits until a check is waiting. Starts the box first if it was stopped.
    async ready() {
        if (!this.box.process) await this.box.restart();
        await eventually(() => this.#waits);
    }

    // Lets the waiting check continue. With a `status` the forecast fails.
    async begin({ rain = 0, status = 200 } = {}) {
        const first = this.box.process.lines.length;
        await eventually(() => {
            if (this.#lines(first).length > 0) return true;
            if (this.#waits) this.#asking.writeHead(status).end(JSON.stringify(forecast(this.day, rain)));
            return false;
        });
        assert.equal(this.#asking.req.url, query);
    }

    // Does the same and waits for the check's end. Gives the lines that it logs.
    async check(weather) {
        const first = this.box.process.lines.length;
        await this.begin(weather);
        await this.ready();
        return this.#lines(first);
    }
}

// `more` is added to the policy. Gives a Garden with {box, controller}.
export async function startGarden(home, name, { day = "2026-07-15", ...more } = {}) {
    const garden = new Garden(await startController(home, name), day);
    await once(garden.service.listen(0), "listening");
    home.atEnd(() => garden.service.close().closeAllConnections());
    const env = {
        TARNWEL_FORECAST: `http://router:${garden.service.address().port}`,
        CALENDAR_AT: garden.now / 1000,  // see tests/hurry
    };
    garden.box = home.box({ host: `box-${name}`, env, hurry: true });
    garden.box.save("bridge/accounts.json", { rainbird: [garden.controller.account] });
    garden.box.save("bridge/irrigation.json", { ...policy, ...more });
    await garden.box.start("-bridge");
    return garden;
}
