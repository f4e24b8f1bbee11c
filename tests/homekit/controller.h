#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/context.h"
#include "base/stream.h"
#include "homekit/tlv8/tlv8.h"
#include "platform/crypto/curve25519.h"

namespace tarnwel::homekit {

// A phone for tests: it pairs with an accessory, authenticates, sends requests and receives events.
// It has its own implementation of HomeKit's pairing, independent of the accessory's.
class Controller {
public:
    explicit Controller(std::string id);

    const std::string ID;
    crypto::Key25519 PublicKey() const;

    // Each connection begins unencrypted.
    void Connect(std::unique_ptr<Stream> link);
    void Disconnect() { link->Close(); }

    // "ok", or the message that failed and its error: "4: 2".
    std::string PairSetup(std::string_view code);
    std::string PairVerify();
    std::string Admit(const Controller& other, bool admin);
    std::string Remove(std::string_view id);

    // Gives "207 {…}", or "closed" if the accessory ended the connection.
    std::string Ask(std::string_view method, std::string_view target, std::string_view body = "");
    // Waits for the next event message.
    std::string Event();
    // Sends one pairing message and gives the items of the answer; none if the connection ended.
    tlv8::Items Exchange(std::string_view path, const Bytes& message);

    Context Life() const { return life; }

private:
    struct answer {
        std::string protocol;
        int status = 0;
        std::string body;
    };
    std::string ending() const;
    Result<answer> read();
    Result<answer> askFor(std::string_view method, std::string_view target, std::string_view body);

    SystemClock clock;
    Scope life;
    Bytes seed;
    std::shared_ptr<Stream> link;
    std::vector<std::string> events;
};

}  // namespace tarnwel::homekit
