// A Reolink camera: reolink STATE, which is JSON (see `state` in reolink-camera.mjs). With a `uid` it is a battery
// camera, which speaks UDP only; otherwise it listens on TCP port 9000. tests/trial/reolink.mjs starts one.
// A new one has the password ""; for its web API see reolink-web.mjs.
//
//     set STATE              any members of the state; `statuses: {COMMAND: STATUS}` refuses commands (0: no answer)
//     document NUMBER TEXT   replaces the document that this command reads; TEXT is a JSON string
//     alarm STATUS [AITYPE]  reports to those who have subscribed: MD, visitor or none
//     wake [REASON]          calls its webhook, and says {posted: the status}
//     mail                   mails of motion as its settings say, and says {mailed: true or false}
//     hangUp                 ends all sessions, over UDP with a goodbye
//
// It prints {command: NUMBER} for every request; {login: true or false}, {loggedOut}, {closed}; {live: STREAM},
// {stopped: STREAM}; {snapshot: main or sub}; {subscribed}; {steered: COMMAND, speed}, {preset: COMMAND, id, name};
// {written: the NUMBER that reads it, document}; {password}; {port: NAME, on}; {testMail: true or false}; and
// {wrong: WHY} for what no camera would take.

import { createServer } from "node:net";

import { serve, start } from "./device.mjs";
import { controls, serveSession, state } from "./reolink-camera.mjs";
import { serveUDP } from "./reolink-udp.mjs";
import { serveWeb } from "./reolink-web.mjs";

Object.assign(state, JSON.parse(process.argv[2] ?? "{}"));
if (state.uid) serveUDP(state, serveSession);
else serve(9000, createServer(serveSession));
if (state.web) serveWeb();
await start(controls);
