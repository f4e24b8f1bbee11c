#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "internal/drivers/reolink/protocol/conn.h"
#include "internal/drivers/reolink/setup/wifi.h"
#include "platform/http/client.h"
#include "platform/net/address.h"

// A camera comes out of its box with an administrator who has no password. This finds out how far
// one is, and takes it from there. Every call runs on its caller's thread, shares nothing with
// others and closes what it opened. Give it a context with a limit: a battery camera is called
// until that ends.
namespace tarnwel::reolink::setup {

inline constexpr ErrorKind ErrLocked{"reolink: the camera already has a password"};

// Where a camera is. With a UID it is a battery camera, reached over UDP.
struct Target {
    net::Address Addr;
    std::string UID;
};

Result<std::unique_ptr<Stream>> DialCamera(const Context& context, const Target& target);

// How cameras are reached. As it stands it is what the program uses; tests hand in their own ways.
struct Network {
    std::function<Result<std::unique_ptr<Stream>>(const Context&, const Target&)> Dial = DialCamera;
    http::Client* HTTP = nullptr;  // else each run has a NewAPIClient of its own
    Logf Trace;                    // if set, hears of a live view's messages
};

enum class State : uint8_t {
    New,       // signs in without a password: new, or reset
    Password,  // signs in with the one that was given
    Locked,    // has another
    Account,   // signs in only through the maker's cloud
};

// The texts are the camera's words, and empty when it didn't tell.
struct Identity {
    net::Address Addr;
    std::string Name;
    std::string Model;
    std::string Serial;
    std::string Firmware;
};

struct Found : Identity {
    setup::State State = State::New;
};

struct Camera : Identity {
    std::string MAC;       // of the link in use, in lower case
    bool HasWiFi = false;  // a radio
    bool OnWiFi = false;
    bool WiFiSet = false;  // this run gave it the Wi-Fi: it leaves its cable, and its address
    std::string Scheme;    // on which its web API answered
};

// The addresses in this machine's networks that have the cameras' port open; 8 s at most.
Result<std::vector<net::Address>> Find(const Context& context);

// These change nothing. `password` may be empty.
Result<Found> Probe(const Context& context, const net::Address& address, std::string_view password,
                    const Network& network = {});
Result<Found> ProbeUDP(const Context& context, const net::Address& address, std::string_view uid,
                       std::string_view password, const Network& network = {});
// Calls the battery camera by broadcast in `networks`, such as net::LocalNetworks, and probes it.
Result<Found> FindUDP(const Context& context, const std::vector<net::Prefix>& networks,
                      std::string_view uid, std::string_view password, const Network& network = {});

// Switches a camera's web ports on, sets its password and, if it is on a cable and the SSID isn't
// empty, gives it the Wi-Fi. A run that failed can be repeated with the same password.
Result<Camera> Run(const Context& context, const net::Address& address, std::string_view password,
                   const WiFi& wifi, const Network& network = {});
// Sets a battery camera's password.
Result<Camera> RunUDP(const Context& context, const net::Address& address, std::string_view uid,
                      std::string_view password, const Network& network = {});

struct SignedIn {
    std::unique_ptr<protocol::Conn> Conn;
    std::string Password;  // the one that worked
};
// As the administrator, with each password in turn on a connection of its own; ErrLocked when all
// were refused. Logging out is the caller's.
Result<SignedIn> SignIn(const Context& context, const Target& target,
                        const std::vector<std::string_view>& passwords,
                        const Network& network = {});

}  // namespace tarnwel::reolink::setup
