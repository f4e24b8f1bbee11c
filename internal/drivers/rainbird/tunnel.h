#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved_access.h"
#include "internal/drivers/rainbird/client.h"
#include "platform/http/client.h"
#include "platform/net/neighbors.h"

namespace tarnwel::rainbird {

inline constexpr ErrorKind ErrRefused{"rainbird: the controller refused the password (lockout)"};
inline constexpr ErrorKind ErrBusy{
    "rainbird: the controller is busy; is the Rain Bird app or another add-on connected?"};
inline constexpr ErrorKind ErrCertChanged{
    "rainbird: the controller's certificate changed; run tarnwel-server rainbird repin if that was "
    "a firmware update"};
inline constexpr ErrorKind ErrNotEncrypted{"rainbird: reply is not an encrypted message"};
inline constexpr ErrorKind ErrUndecipherable{
    "rainbird: reply doesn't decrypt to JSON; is the password right?"};
inline constexpr ErrorKind ErrUnreachable{"rainbird: unreachable"};

// Whether the failed command can be sent again without being carried out twice.
bool MayRepeat(const Error& failure);

// Checks a host that a person typed, perhaps with a port. Refuses text that could change a URL.
Result<std::string> CheckAddress(std::string_view typed);

// A message body is the SHA-256 of the text, the IV, and the zero-padded text encrypted with
// AES-256-CBC. The key is the SHA-256 of the password.
Result<Bytes> Seal(std::string_view password, std::string_view text, ByteView iv);
Result<std::string> Open(std::string_view password, ByteView body);

// The controller's reply in a decrypted answer, or the failure that the answer reports.
Result<Bytes> ReadAnswer(std::string_view text);

// How a controller is reached.
struct Access {
    std::string Address;
    std::string MAC;  // finds it again when its address changes
    std::string Password;
    std::string Scheme;  // empty: HTTPS, then HTTP if nothing answers
    std::string Pin;     // of the certificate; empty: learned from the first valid answer

    bool operator==(const Access&) const = default;
};

// The way to a controller through its WiFi module: each command is a JSON-RPC request in a sealed
// POST. The module serves one request at a time and needs a pause after a change.
//
// An update may move a controller from HTTP to HTTPS. It never gets plain HTTP again after that:
// whoever took its address could ask for it.
//
// For one thread at a time.
class Tunnel final : public Link {
public:
    Tunnel(const driver::World& world, driver::SavedAccess<Access> access);

    Result<Bytes> Sip(const Context& context, ByteView command) override;
    std::string Address() const override { return access->Address; }
    void Relocate(const Context& context, const std::string& serial) override;

    const Access& Current() const { return *access; }  // with what has been learned

private:
    Result<Bytes> exchange(const Context& context, ByteView command);
    Result<std::string> post(const Context& context, const Access& to, ByteView body);
    bool takeNewerAccess();
    void learn(const std::string& scheme);

    const driver::World world;
    driver::SavedAccess<Access> access;
    tls::Pin pin;
    std::unique_ptr<http::Client> web;
    int64_t lastID = 0;
    MonoTime quietUntil;
};

// The IPv4 address of `mac` in the table, or "". If there are several, `current` wins.
std::string IPForMAC(const std::vector<net::Neighbor>& table, std::string_view mac,
                     const std::string& current);

}  // namespace tarnwel::rainbird
