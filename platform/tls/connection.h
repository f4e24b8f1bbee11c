#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/stream.h"
#include "platform/tls/identity.h"
#include "platform/tls/trust.h"

namespace tarnwel::tls {

// TLS 1.2 or newer (see Trust::Legacy) over any stream. As with every stream, one thread may read
// while another writes.
class Connection : public Stream {
public:
    // The first read or write also does this if it wasn't done.
    virtual Result<void> Handshake(const Context& context) = 0;
    // False if the other side doesn't use TLS; see AcceptEither.
    virtual bool Encrypted() const = 0;
};

// The server's side. Returns at once: the handshake runs when the connection is first used.
std::unique_ptr<Connection> Accept(std::unique_ptr<Stream> over, const Identity& identity);

// The same for a port that also serves clients without TLS. The first octet shows which it is.
// Without TLS the connection passes all octets on unchanged. Nothing can be written before the
// client has sent something.
std::unique_ptr<Connection> AcceptEither(std::unique_ptr<Stream> over, const Identity& identity);

struct ClientOptions {
    std::string
        Host;  // a name or an address: told to the server, and looked for in its certificate
    tls::Trust Trust;
    std::optional<tls::Identity> Identity;  // for servers that ask for the client's certificate
};

// The client's side. Returns after the handshake.
Result<std::unique_ptr<Connection>> Connect(const Context& context, std::unique_ptr<Stream> over,
                                            const ClientOptions& options);

// The Fingerprint of the server's certificate, whatever it is. Sends only the handshake.
Result<std::string> ProbeFingerprint(const Context& context, std::unique_ptr<Stream> over);

}  // namespace tarnwel::tls
