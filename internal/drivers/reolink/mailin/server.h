#pragma once

#include <chrono>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "base/stream.h"
#include "platform/net/tcp.h"

// Takes the mails by which cameras tell of motion. It speaks as much of SMTP (RFC 5321) and its
// login (RFC 4954) as their clients need; it stores nothing and relays nothing.
namespace tarnwel::reolink::mailin {

struct Mail {
    std::vector<std::string> To;  // the accepted mailboxes, as the client wrote them
    std::string Subject;          // decoded; a stranger's words
};

struct Config {
    std::string Domain;    // of all addresses, in any case of letters
    std::string Password;  // of every mailbox; the user name is the mailbox's address
    // These two are called on the connections' threads, several at a time. Deliver comes after the
    // answer to the client, and holds up only its own connection.
    std::function<bool(const std::string& mailbox)> Known;
    std::function<void(const Mail& mail)> Deliver;
    Logf Log;
    std::set<std::string> Addresses;  // where cameras were last found

    size_t MaxSize = 4 << 20;  // of a mail's text
    // For all that comes before the login, then for each command and for a whole text.
    Duration Timeout = std::chrono::seconds(60);
};

inline constexpr size_t MaxConnections = 32;

// Serves each connection on a thread of its own, until the context ends or the listener is closed.
// When all places are taken, a newcomer gets one from whoever holds the most, at first of those who
// haven't logged in and don't come from a camera's address. Returns when all have ended, with the
// listener closed; the context's end is no failure.
Result<void> Serve(const Context& context, net::TcpListener& listener, const Config& config);

// The whole dialogue with one client; closes the connection.
void ServeConn(const Context& context, Stream& connection, const Config& config);

}  // namespace tarnwel::reolink::mailin
