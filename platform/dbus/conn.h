#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/stream.h"
#include "platform/dbus/message.h"

// As much of a D-Bus client as calling a daemon and hearing its signals takes.
namespace tarnwel::dbus {

inline constexpr ErrorKind ErrDisconnected{"dbus: connection closed"};

// The fields of an error with which a call was answered.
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

// A connection to a bus, or a test's stand-in. Any thread may call it. Once it has broken it stays
// so. The destructor hangs up.
class Bus {
public:
    virtual ~Bus() = default;

    // Gives the values of the answer. One that comes after the context's end is dropped.
    virtual Result<List> Call(const Context& context, const Method& method, List arguments) = 0;
    // The oldest signal that waits; the latest 4096 are kept. Anybody on the bus may send one to
    // this connection, whatever its rules say: look at the Sender.
    virtual Result<Message> Signal(const Context& context) = 0;

    // Asks for the signals that the rule selects.
    Result<void> AddMatch(const Context& context, const std::string& rule);
    // The Sender of messages from whoever holds this well-known name now.
    Result<std::string> NameOwner(const Context& context, const std::string& name);
};

// Signs in as the user with this number, and reads on a thread of its own from then on. The context
// limits the sign-in alone; its clock must outlive the connection.
Result<std::unique_ptr<Bus>> Connect(const Context& context, std::unique_ptr<Stream> stream,
                                     uint32_t user);

// The same with the system's bus, or with the "unix:path=…" in DBUS_SYSTEM_BUS_ADDRESS.
Result<std::unique_ptr<Bus>> SystemBus(const Context& context);

}  // namespace tarnwel::dbus
