// Ring's cloud with the hubs behind it. tests/trial/ring.mjs starts it; its argument is JSON that goes into `state`
// of ring-cloud.mjs. It takes the commands of cloud.mjs, and:
//
//     set JSON                 changes members of `state`
//     camera ID JSON           changes members of a camera, chime or intercom in the listing
//     expire                   no access token holds any more
//     revoke                   nor does any refresh token
//     forget                   no installation has a session any more
//     report JSON              the hubs tell of changes: {ZID: {FIELD: VALUE}}
//     chatter RATE SECONDS     they tell so many times a second what has not changed
//     frame TEXT               sends this on every hub socket
//
// It prints {granted: REFRESH_TOKEN, by: GRANT_TYPE}, {refused: REFRESH_TOKEN}, {session: HARDWARE_ID},
// {hub: MESSAGE} for all that comes on a hub socket, and {hungUp: LOCATION}.
//
// A fake that can do more imports the same two files, adds its routes, and passes its commands on likewise.

import { startCloud } from "./cloud.mjs";
import { controls } from "./ring-cloud.mjs";
import { hubControls } from "./ring-hub.mjs";

await startCloud({ ...controls, ...hubControls });
