#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/stream.h"
#include "platform/dbus/message.h"

// A small D-Bus client: it calls a daemon and receives its signals.
namespace tarnwel::dbus {

inline constexpr ErrorKind ErrDisconnected{"dbus: connection closed"};

// The fields of an error reply to a call.
struct RemoteError : ErrorFields {
    std::string Name;  // "org.freedesktop.DBus.Error.ServiceUnknown"
    std::string Message;
};
Error MakeError(std::string name, std::string message = "");
bool IsNamed(const Error& error, std::string_view name);

struct Method {
    std::string Destination;
    std::string Path;
    std::string Interface;
    std::string Member;
    std::string Signature;  // of the arguments
};

// A connection to a bus, or a test's stand-in. Any thread may call it. Once broken, it stays
// broken. The destructor hangs up.
class Bus {
public:
    virtual ~Bus() = default;

    // Returns the values of the answer. An answer after the context's end is dropped.
    virtual Result<List> Call(const Context& context, const Method& method, List arguments) = 0;
    // Returns the oldest waiting signal; the latest 4096 are kept. Anybody on the bus can send a
    // signal to this connection, whatever its rules say, so check the Sender.
    virtual Result<Message> Signal(const Context& context) = 0;

    // Asks for the signals that the rule selects.
    Result<void> AddMatch(const Context& context, const std::string& rule);
    // The unique name of the current owner of a well-known name, as in a message's Sender.
    Result<std::string> NameOwner(const Context& context, const std::string& name);
};

// Signs in as the user with this number, and then reads on its own thread. The context limits only
// the sign-in; its clock must outlive the connection.
Result<std::unique_ptr<Bus>> Connect(const Context& context, std::unique_ptr<Stream> stream,
                                     uint32_t user);

// Connects to the system's bus, or to the "unix:path=…" in DBUS_SYSTEM_BUS_ADDRESS.
Result<std::unique_ptr<Bus>> SystemBus(const Context& context);

}  // namespace tarnwel::dbus
