// An Enphase gateway: enphase SETTINGS, a JSON object with
//
//     serial
//     firmware            from D7 on it wants HTTPS and a token for its serial; before, it has only port 80. R3 has
//                         no document of its meters, and D8.3.5433 tells their net consumption as the total one too
//     metered             whether it has current clamps
//
// Besides those of device.mjs it takes these commands:
//
//     watts MADE [USED]
//     revoke TOKEN
//     certificate         takes a new one
//
// It prints {fingerprint} and {request: URL, token}.

import http from "node:http";
import https from "node:https";

import { makeCertificate } from "./certificate.mjs";
import { say, serve, start } from "./device.mjs";

const { serial, firmware, metered = true } = JSON.parse(process.argv[2]);
const generation = parseInt(firmware.slice(1));
const secure = generation >= 7;
const revoked = new Set();
let [made, used] = [1234.4, 567];

const info = `<?xml version='1.0' encoding='UTF-8'?>
<envoy_info>
  <time>1700000000</time>
  <device><sn>${serial}</sn><pn>800-00555-r03</pn><software>${firmware}</software><imeter>${metered}</imeter></device>
  <package name='rootfs'><pn>500-00001-r01</pn><version>02.00.00</version></package>
</envoy_info>`;

const lifetime = { made: 7_654_500, used: 9_000_250 };
const lately = { whToday: 4200, whLastSevenDays: 31_000 };

function meters() {
    const clamp = (measurementType, wNow, whLifetime) => ({ type: "eim", activeCount: Number(metered), measurementType, wNow, whLifetime, ...lately });
    const net = [used - made, lifetime.used - lifetime.made];
    const total = firmware === "D8.3.5433" ? net : [used, lifetime.used];
    return {
        production: [
            { type: "inverters", activeCount: 12, wNow: metered ? 1 : made, whLifetime: 2500 },
            clamp("production", metered ? made : 0, lifetime.made),
        ],
        consumption: [clamp("total-consumption", ...total), clamp("net-consumption", ...net)],
        storage: [{ type: "acb", activeCount: 0, wNow: 0, state: "idle" }],
    };
}

const sum = () => ({ wattHoursToday: lately.whToday, wattHoursSevenDays: lately.whLastSevenDays, wattHoursLifetime: lifetime.made, wattsNow: Math.round(made) });

// The signature is not looked at.
function admits(token) {
    if (!token || revoked.has(token)) return false;
    const { aud, exp } = JSON.parse(Buffer.from(token.split(".")[1], "base64url"));
    return aud === serial && exp > Date.now() / 1000;
}

const documents = {
    "/auth/check_jwt": () => "<h2>Valid token.</h2>",
    "/api/v1/production": () => JSON.stringify(sum()),
    "/production.json": () => (generation === 3 ? "<!DOCTYPE html><html><title>Enphase Energy</title></html>" : JSON.stringify(meters())),
};

const handlerFor = scheme => ({ url, headers }, response) => {
    const [path] = url.split("?");
    const token = headers.authorization?.replace(/^Bearer /, "");
    say({ request: `${scheme}:${url}`, token });
    if (secure && scheme === "http") response.writeHead(301, { Location: `https://${headers.host}${url}` }).end();
    else if (path === "/info" || path === "/info.xml") response.end(info);
    else if (!(path in documents)) response.writeHead(404).end();
    else if (secure && !admits(token)) response.writeHead(401).end("<html>401 Authorization Required</html>");
    else response.end(documents[path]());
};

serve(80, http.createServer({ keepAliveTimeout: 0 }, handlerFor("http")));
const server = secure && https.createServer({ keepAliveTimeout: 0, ...makeCertificate() }, handlerFor("https"));
if (server) serve(443, server);

await start({
    watts: (...now) => void ([made, used = 0] = now.map(Number)),
    revoke: token => void revoked.add(token),
    certificate: () => server.setSecureContext(makeCertificate()),
});
