#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/log.h"
#include "internal/drivers/reolink/protocol/message_stream.h"

namespace tarnwel::reolink::protocol {

inline constexpr uint16_t TcpPort = 9000;

inline constexpr ErrorKind ErrPassword{"reolink: the camera refused the password"};
// Also an ErrPassword: such a camera refuses every password, and doesn't say which is the reason.
inline constexpr ErrorKind ErrAccountOnly{
    "reolink: the camera refused the password, or only signs in through a Reolink account"};
// It answered, but has no login that this program knows.
inline constexpr ErrorKind ErrNoLogin{"reolink: the camera can't be signed in to"};
// It refused a request, perhaps only because it is busy. The connection is still usable.
inline constexpr ErrorKind ErrRefused{"the camera refused"};
inline constexpr ErrorKind ErrNoAnswer{"reolink: the camera didn't answer"};

// The user that every camera has, and the only one that this program knows.
inline constexpr std::string_view Admin = "admin";

// Comes before a document about the video channel.
inline constexpr std::string_view ChannelExtension =
    "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n"
    "<Extension version=\"1.1\">\n<channelId>0</channelId>\n</Extension>\n";

struct Reply {
    std::string Document;
    uint16_t Status = 0;
    bool Sealed = false;  // the document was enciphered with the session's key
};

// One session with a camera, over TCP or the stream of udp/transport.h. The other headers of this
// package have the requests, as functions that take a Conn.
//
// It has no thread. Its owner runs one exchange at a time; any thread may call Close. An exchange
// fails with its context's cause, or with ErrTimeout after `Timeout`. The connection stays usable
// after that, but the late reply may still arrive. The destructor hangs up without a logout.
class Conn {
public:
    explicit Conn(std::unique_ptr<Stream> stream) : messages(std::move(stream)) {}
    ~Conn() { Close(); }

    Duration Timeout = std::chrono::seconds(10);  // of one exchange
    Logf Trace;                                   // if set, logs a live view's messages

    // Fails with ErrPassword, ErrAccountOnly or ErrNoLogin, among others.
    Result<void> Login(const Context& context, std::string_view password);
    // Does nothing unless signed in. It waits up to a second for the answer, because some cameras
    // give none. If the context has ended, it still sends the request but doesn't wait.
    void Logout(const Context& context);
    void Close() { messages.Close(); }  // a waiting exchange fails with ErrClosed

    // A request to the camera itself.
    Result<Reply> HostCommand(const Context& context, uint32_t command,
                              std::string_view document = "", Channel channel = Channel::Host);
    // The same, but fails if the status isn't a success.
    Result<std::string> Command(const Context& context, uint32_t command,
                                std::string_view document = "");
    // A request about its video channel. It skips other messages and waits for up to three times
    // `Timeout`.
    Result<Reply> ChannelCommand(const Context& context, uint32_t command,
                                 std::string_view document = "");
    // Reads or writes one of the camera's documents, whatever kind of request that takes.
    Result<Reply> Ask(const Context& context, Channel channel, uint32_t command,
                      std::string_view document = "");

    // For exchanges with several replies or none. Send returns the request's id. It may run while
    // another thread is in Receive. If the write fails, it closes the connection.
    Result<uint32_t> Send(const Context& context, Channel channel, uint32_t command,
                          std::string_view extension, std::string_view document);
    // Returns the next message. Its views are valid until the next message is received. Keep-alives
    // are answered and also returned.
    Result<Message> Receive(const Context& context, Duration timeout);
    const protocol::Cipher& Cipher() const { return cipher; }
    std::string Host() const { return messages.Host(); }  // the camera's address

private:
    Result<Reply> abilities(const Context& context);
    uint32_t nextHostID(Channel channel);
    Result<Message> exchange(const Context& context, Channel channel, uint32_t command, Class kind,
                             std::string_view document);
    Result<uint32_t> sendToHost(const Context& context, Channel channel, uint32_t command,
                                Class kind, std::string_view document);
    Result<Message> awaitHostReply(const Context& context, uint32_t command, uint32_t id);
    Result<void> writeEnciphered(const Context& context, uint32_t command, uint32_t id,
                                 std::string_view extension, std::string_view document);
    Result<Reply> awaitReply(const Context& context, uint32_t command);
    Reply replyOf(const Message& message) const;

    messageStream messages;
    protocol::Cipher cipher;
    bool loggedIn = false;
    uint32_t counter = 0;  // for both forms of id
};

// The error for an unexpected status: ErrPassword for Unauthorized, else `otherwise`.
inline Error Refusal(uint16_t code, const Error& otherwise) {
    return code == status::Unauthorized ? Error(ErrPassword) : otherwise;
}

using ConnPtr = std::unique_ptr<Conn>;

inline ConnPtr NewConn(std::unique_ptr<Stream> stream) {
    return std::make_unique<Conn>(std::move(stream));
}

}  // namespace tarnwel::reolink::protocol
