#pragma once

#include "platform/websocket/conn.h"

namespace tarnwel::ws {

// Reads from a connection that may be quiet for hours, and tells by pings whether the server is
// still there. For the thread that reads.
class Heartbeat {
public:
    struct Rule {
        Duration PingPeriod;
        Duration MaxSilence;  // after which not even a pong has come
        Error Silent;         // the failure then
    };

    // `conn` must outlive it. The first ping is due one period from now.
    Heartbeat(const Clock& clock, Conn& conn, Rule rule);

    // As Conn::Read. It pings only while it waits.
    Result<Message> Read(const Context& context);

private:
    Conn& conn;
    const Rule rule;
    MonoTime nextPing;
};

}  // namespace tarnwel::ws
