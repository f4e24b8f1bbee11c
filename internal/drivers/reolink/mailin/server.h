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

// Receives the mails with which cameras report motion. It supports as much of SMTP (RFC 5321) and
// its login (RFC 4954) as the cameras need. It stores nothing and relays nothing.
namespace tarnwel::reolink::mailin {

struct Mail {
    std::vector<std::string> To;  // the accepted mailboxes, as the client wrote them
    std::string Subject;          // decoded; untrusted text
};

struct Config {
    std::string Domain;    // of all addresses; case doesn't matter
    std::string Password;  // of every mailbox; the user name is the mailbox's address
    // These two are called on the connections' threads, also at the same time. Deliver is called
    // after the answer to the client and only delays its own connection.
    std::function<bool(const std::string& mailbox)> Known = [](const auto&) { return false; };
    std::function<void(const Mail& mail)> Deliver = [](const Mail&) {};
    Logf Log = [](const std::string&) {};
    std::set<std::string> Addresses;  // the cameras' last known addresses

    size_t MaxSize = 4 << 20;  // of a mail's text
    // For everything before the login; after that, for each command and for each whole mail text.
    Duration Timeout = std::chrono::seconds(60);
};

inline constexpr size_t MaxConnections = 32;

// Serves each connection on its own thread until the context ends or the listener is closed. If all
// MaxConnections are in use, a new client replaces one from the address with the most connections.
// Clients that haven't logged in and don't use a camera's address are replaced first. Returns when
// all connections have ended and the listener is closed. The context's end is no failure.
Result<void> Serve(const Context& context, net::TcpListener& listener, const Config& config);

// Serves one client and closes the connection.
void ServeConn(const Context& context, Stream& connection, const Config& config);

// Internal: returns the subject from a mail's header section (RFC 5322). It decodes encoded words
// (RFC 2047), but leaves those in an unknown character set as they are. Empty if the header is
// malformed.
std::string subject(std::string_view header);

}  // namespace tarnwel::reolink::mailin
