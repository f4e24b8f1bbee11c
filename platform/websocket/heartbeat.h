#pragma once

#include "platform/websocket/conn.h"

namespace tarnwel::ws {

// Reads from a connection that may be quiet for hours, and pings to check that the server is still
// there. Only for the thread that reads.
class Heartbeat {
public:
    struct Rule {
        Duration PingPeriod;
        Duration MaxSilence;  // without even a pong
        Error Silent;         // the error after that
    };

    // `conn` must outlive it. The first ping is due one period from now.
    Heartbeat(const Clock& clock, Conn& conn, Rule rule);

    // Like Conn::Read. It pings only while it waits.
    Result<Message> Read(const Context& context);

private:
    Conn& conn;
    const Rule rule;
    MonoTime nextPing;
};

}  // namespace tarnwel::ws
