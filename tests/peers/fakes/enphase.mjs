// An Enphase gateway: enphase SETTINGS, a JSON object with
//
//     serial, firmware    from D7 on it wants HTTPS and a token for its serial; before, it has only port 80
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
const secure = firmware >= "D7";
const revoked = new Set();
let [made, used] = [1234.4, 567];

const info = `<?xml version='1.0' encoding='UTF-8'?>
<envoy_info>
  <time>1700000000</time>
  <device><sn>${serial}</sn><pn>800-00555-r03</pn><software>${firmware}</software><imeter>${metered}</imeter></device>
  <package name='rootfs'><pn>500-00001-r01</pn><version>02.00.00</version></package>
</envoy_info>`;

function production() {
    const clamp = (measurementType, wNow, whLifetime) => ({ type: "eim", activeCount: Number(metered), measurementType, wNow, whLifetime });
    return JSON.stringify({
        production: [{ type: "inverters", activeCount: 12, wNow: metered ? 1 : made, whLifetime: 2500 }, clamp("production", metered ? made : 0, 7_654_500)],
        consumption: [clamp("total-consumption", used, 9_000_250), clamp("net-consumption", used - made, 1)],
        storage: [{ type: "acb", activeCount: 0, wNow: 0, state: "idle" }],
    });
}

// The signature is not looked at.
function admits(token) {
    if (!token || revoked.has(token)) return false;
    const { aud, exp } = JSON.parse(Buffer.from(token.split(".")[1], "base64url"));
    return aud === serial && exp > Date.now() / 1000;
}

const handlerFor = scheme => ({ url, headers }, response) => {
    const token = headers.authorization?.replace(/^Bearer /, "");
    say({ request: `${scheme}:${url}`, token });
    if (secure && scheme === "http") response.writeHead(301, { Location: `https://${headers.host}${url}` }).end();
    else if (url === "/info.xml") response.end(info);
    else if (url !== "/production.json") response.writeHead(404).end();
    else if (secure && !admits(token)) response.writeHead(401).end("<html>401 Authorization Required</html>");
    else response.end(production());
};

serve(80, http.createServer({ keepAliveTimeout: 0 }, handlerFor("http")));
const server = secure && https.createServer({ keepAliveTimeout: 0, ...makeCertificate() }, handlerFor("https"));
if (server) serve(443, server);

await start({
    watts: (...now) => void ([made, used = 0] = now.map(Number)),
    revoke: token => void revoked.add(token),
    certificate: () => server.setSecureContext(makeCertificate()),
});
