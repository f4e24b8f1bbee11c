#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/context.h"
#include "internal/drivers/broadlink/packet.h"

namespace tarnwel::broadlink {

// Sends one datagram and returns the answer.
using Exchange = std::function<Result<Bytes>(const Context&, ByteView request)>;

// Exchanges datagrams with the blaster at this address. It waits 5 s and never sends twice: a
// blaster would repeat the code, and many codes toggle.
Exchange UDP(const std::string& ip);

// The key for handshakes and the initialisation vector of all packets, from the settings.
Result<Cipher> DefaultCipher();

Result<Identity> Hello(const Context& context, const Exchange& send);

struct Reading {
    double Celsius = 0;
    std::optional<double> Humidity;  // in percent; only of an RM4
};

// Commands for one blaster. It does the handshake when it has no session, and drops the session
// after a failure that may have ended it.
//
// For one thread at a time.
class Client {
public:
    Client(Exchange send, Cipher defaultCipher, uint16_t type, std::string mac);

    // Starts a new session and drops any old one. Fails when another blaster is at the address.
    Result<void> Auth(const Context& context);
    Result<void> SendCode(const Context& context, ByteView code);
    Result<Reading> Sensors(const Context& context);

    // Waits for a remote's button until the context ends, and returns its code.
    Result<Bytes> Learn(const Context& context, Duration pollInterval);

private:
    Result<Bytes> remote(const Context& context, Verb verb, ByteView data = {});
    Result<Bytes> roundTrip(const Context& context, Command command, ByteView payload);

    struct sessionKeys {
        uint32_t id;
        Cipher cipher;
    };

    const Exchange send;
    const Cipher defaultCipher;
    const uint16_t type;
    const std::string mac;

    std::optional<sessionKeys> session;
    uint16_t counter = 0;
};

}  // namespace tarnwel::broadlink
