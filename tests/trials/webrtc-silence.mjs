// Our WebRTC stack when its peer falls silent. It takes half a minute, so it runs in parallel with the others.

import { assert, trial } from "../trial.mjs";
import { negotiate, ours, reaches, theirs } from "../trial/webrtc.mjs";

trial("a pulled cable gives disconnected, then failed", async home => {
    const we = ours(home.host("box"));
    const they = theirs(home.host("phone"));
    await negotiate(we, they);
    await reaches(we, "connected");
    home.host("phone").unplug();
    await reaches(we, "failed");
    assert.deepEqual(we.messages.flatMap(said => said.state ?? []).slice(-3), ["connected", "disconnected", "failed"]);
});
