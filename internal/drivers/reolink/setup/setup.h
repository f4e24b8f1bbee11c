#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "internal/drivers/reolink/protocol/conn.h"
#include "platform/http/client.h"
#include "platform/net/address.h"

// Sets up new cameras. A new camera's administrator has no password. Probe finds out how far a
// camera is set up, and Run does the rest. Every function runs on the caller's thread, shares no
// state and closes its connections. Use a context with a timeout: battery cameras are called until
// it ends.
namespace tarnwel::reolink::setup {

inline constexpr ErrorKind ErrLocked{"reolink: the camera already has a password"};

// The home's Wi-Fi. Errors about it are texts for the user.
struct WiFi {
    std::string SSID;
    std::string Password;  // empty for an open network

    // Checks the limits of Wi-Fi itself, not the camera's.
    Result<void> Check() const;
};

// The text of the code that a camera reads from a screen. `number` is the four digits on the
// camera, or empty.
Result<std::string> WiFiQR(const WiFi& wifi, std::string_view number = "");

// A camera's address. One with a UID is a battery camera, reached over UDP.
struct Target {
    net::Address Addr;
    std::string UID;
};

Result<std::unique_ptr<Stream>> DialCamera(const Context& context, const Target& target);

// How to connect to cameras. The program uses the defaults; tests replace them.
struct Network {
    std::function<Result<std::unique_ptr<Stream>>(const Context&, const Target&)> Dial = DialCamera;
    http::Client* HTTP = nullptr;  // if null, each run uses its own NewAPIClient
};

enum class State : uint8_t {
    New,       // signs in without a password: new, or reset
    Password,  // signs in with a given password
    Locked,    // has another password
    Account,   // has another password, or signs in only through the maker's cloud
    NoLogin,   // has no login that this program knows
};

// The texts come from the camera. They are empty if unknown.
struct Identity {
    net::Address Addr;
    std::string Name;
    std::string Model;
    std::string Serial;
    std::string Firmware;
};

struct Found : Identity {
    setup::State State = State::New;
    std::string Password;  // the one that worked
};

struct Camera : Identity {
    bool HasWiFi = false;  // a radio
    bool OnWiFi = false;
    bool WiFiSet = false;  // this run gave it the Wi-Fi, so its address will change
    std::string Scheme;    // of its web API: "https" or "http"; empty if it has none
    // It didn't show that it knows its password, so it got no Wi-Fi.
    bool Unproven = false;
};

// Returns the addresses in this machine's networks where the cameras' port is open. Takes at most 8
// s.
Result<std::vector<net::Address>> Find(const Context& context);

// The passwords to try, in this order; a new camera has "". Give the likeliest first: after more
// than three wrong ones, a camera refuses the right one, too.
using Passwords = std::vector<std::string>;

// These change nothing. FindUDP calls a battery camera by broadcast and probes it.
Result<Found> Probe(const Context& context, const Target& target, const Passwords& passwords,
                    const Network& network = {});
Result<Found> FindUDP(const Context& context, const std::string& uid, const Passwords& passwords);

// Sets a camera's password. For a plug-in camera it also turns on the web ports and, if the camera
// is on a cable and the SSID isn't empty, gives it the Wi-Fi. That needs a web API that lets us in,
// which some cameras lack. A run can be repeated with the same password. `state` is New or
// Password, as it was found.
Result<Camera> Run(const Context& context, const Target& target, State state,
                   const std::string& password, const WiFi& wifi, const Network& network = {});

struct SignedIn {
    protocol::ConnPtr Conn;
    std::string Password;  // the one that worked
};
// Signs in as the administrator. Tries each password on a new connection, and fails with ErrLocked
// or protocol::ErrAccountOnly if all are refused. The caller must log out.
Result<SignedIn> SignIn(const Context& context, const Target& target, const Passwords& passwords,
                        const Network& network = {});

}  // namespace tarnwel::reolink::setup
