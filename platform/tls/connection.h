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
    // Reading and writing do it by themselves when it was not done.
    virtual Result<void> Handshake(const Context& context) = 0;
    // What the other side presented (DER, its own first); empty before the handshake.
    virtual std::vector<Bytes> PeerCertificates() const = 0;
    // False where the other side turned out to speak plainly; see AcceptEither.
    virtual bool Encrypted() const = 0;
};

// The server's side. Returns at once: the handshake runs when the connection is first used.
std::unique_ptr<Connection> Accept(std::unique_ptr<Stream> over, const Identity& identity);

// The same for a port that also takes clients without TLS: the first octet tells. For these the
// connection hands on everything as it is. Nothing can be written before the client has spoken.
std::unique_ptr<Connection> AcceptEither(std::unique_ptr<Stream> over, const Identity& identity);

struct ClientOptions {
    std::string
        Host;  // a name or an address: told to the server, and looked for in its certificate
    tls::Trust Trust;
    std::optional<tls::Identity> Identity;  // for servers that ask who the client is
};

// The client's side, with the handshake done.
Result<std::unique_ptr<Connection>> Connect(const Context& context, std::unique_ptr<Stream> over,
                                            const ClientOptions& options);

// The Fingerprint of whatever certificate the server presents. Nothing but the handshake is sent.
Result<std::string> ProbeFingerprint(const Context& context, std::unique_ptr<Stream> over);

}  // namespace tarnwel::tls
