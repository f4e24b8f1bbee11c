/*
 * Shares one stream between calling threads and a single reading thread. A call reserves a slot
 * under a new serial number, writes its message and sleeps until the reader fills the slot, the
 * connection fails or the context ends. The reader sorts what arrives into those slots or into a
 * bounded queue of signals. Slots, queue and the first failure are guarded by `mutex`, and waiters
 * learn of changes through `changed`. The sign-in has to finish its text lines before the reader
 * starts, since both read from `input`.
 */
#include "platform/dbus/conn.h"

#include <unistd.h>

#include <cstdlib>
#include <deque>
#include <map>
#include <optional>

#include "base/line_reader.h"
#include "base/mutex.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/utf8.h"
#include "platform/net/unix.h"

namespace tarnwel::dbus {
namespace {

using namespace std::chrono_literals;

constexpr Duration signInTimeout = 10s;
constexpr Duration writeTimeout = 10s;
constexpr size_t maxLineSize = 4096;
constexpr size_t maxSignals = 4096;

Method ofTheBus(std::string member, std::string signature = "") {
    return {"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
            std::move(member), std::move(signature)};
}

std::string firstText(const List& values) { return values.empty() ? "" : values.front().Text(); }

// Cuts the address at the first comma: "unix:path=/tmp/bus,guid=ab" gives "/tmp/bus". Without a
// comma, substr keeps everything. An unset variable or another transport leads to the default
// path.
std::string systemBusPath() {
    constexpr std::string_view byPath = "unix:path=";
    const char* chosen = std::getenv("DBUS_SYSTEM_BUS_ADDRESS");
    const std::string_view address = chosen != nullptr ? chosen : "";
    if (!address.starts_with(byPath)) return "/run/dbus/system_bus_socket";
    return std::string(address.substr(0, address.find(',')).substr(byPath.size()));
}

class conn final : public Bus {
public:
    conn(const Context& context, std::unique_ptr<Stream> opened)
        : root(context.Detached()), stream(std::move(opened)), input(*stream, maxLineSize) {}
    // Runs before any member is destroyed, so the stream is already closed when the destructor of
    // `reader` begins.
    ~conn() override { stream->Close(); }

    Result<void> signIn(const Context& context, uint32_t user) {
        Scope limited(context);
        // A deadline set by the caller is kept, even one beyond ten seconds.
        if (!context.Deadline()) limited.SetLimit(signInTimeout);
        // User 1000 is sent as the hex of its decimal digits, "31303030". The nul octet that opens
        // the exchange is added as a char, because a string literal would end at it.
        const auto request =
            '\0' + Format("AUTH EXTERNAL {}\r\n", Hex(AsBytes(Format("{}", user))));
        TRY(stream->Write(limited, AsBytes(request)));
        TRY(const auto answer, input.Next(limited));
        if (!answer.starts_with("OK ")) return Error("dbus: sign-in refused: " + OneLine(answer));
        TRY(stream->Write(limited, AsBytes("BEGIN\r\n")));

        // Started after the last text line is read, because `input` belongs to the reader from
        // here on, and before Hello, because only the reader can deliver its reply.
        reader = Thread("dbus", [this] { readMessages(); });
        TRY(Call(limited, ofTheBus("Hello"), {}));
        return {};
    }

    Result<List> Call(const Context& context, const Method& method, List arguments) override {
        if (context.Ended()) return context.Cause();
        // The slot must exist before the message leaves: the reply may reach the reader before
        // send returns, and handOver drops replies without a slot.
        TRY(const uint32_t serial, expectReply());
        // A failed send isn't returned at once, because the slot still has to be removed below.
        const auto sent = send({.Serial = serial,
                                .Path = method.Path,
                                .Interface = method.Interface,
                                .Member = method.Member,
                                .Destination = method.Destination,
                                .Signature = method.Signature,
                                .Body = std::move(arguments)});

        const MutexLock lock(mutex);
        if (sent) {
            changed.Wait(context, mutex,
                         [&]() REQUIRES(mutex) { return replies.at(serial) || failure; });
        }
        // Taking the slot out makes handOver drop a reply that comes later. One that is already
        // here is returned even if the connection has failed since.
        auto reply = std::move(replies.extract(serial).mapped());
        // A failed write has set `failure` by now. If that is empty, either the message couldn't
        // be encoded, which leaves the connection usable, or the context ended the wait.
        if (!reply) return failure ? *failure : sent ? context.Cause() : sent.error();
        if (reply->Type == MessageType::Error) {
            return MakeError(reply->ErrorName, firstText(reply->Body));
        }
        return std::move(reply->Body);
    }

    Result<Message> Signal(const Context& context) override {
        const MutexLock lock(mutex);
        changed.Wait(context, mutex, [&]() REQUIRES(mutex) { return !signals.empty() || failure; });
        if (context.Ended()) return context.Cause();  // even while signals flood in
        // Signals that arrived before the connection broke are still handed out; the failure shows
        // only once the queue is empty.
        if (signals.empty()) return failure.value_or(ErrDisconnected);
        auto oldest = std::move(signals.front());
        signals.pop_front();
        return oldest;
    }

private:
    // Returns the serial number for a call.
    Result<uint32_t> expectReply() {
        const MutexLock lock(mutex);
        if (failure) return *failure;
        // Zero stands for an absent reply serial, so the count goes from 4294967295 to 1.
        if (++lastSerial == 0) lastSerial = 1;
        replies.emplace(lastSerial, std::nullopt);
        return lastSerial;
    }

    // Doesn't use the caller's context: half a message would end the connection, and with it the
    // calls by which the caller cleans up.
    Result<void> send(const Message& message) {
        // Encoded before anything is written, so a message that doesn't fit its signature costs
        // only this call.
        TRY(const auto octets, Encode(message));
        const Scope limited(root, writeTimeout);
        const MutexLock lock(writing);
        auto written = stream->Write(limited, octets);
        // Part of the message may be out, and whatever followed would be read as its rest, so the
        // connection is given up.
        if (!written) fail(written.error());
        return written;
    }

    void fail(const Error& why) {
        {
            const MutexLock lock(mutex);
            // The first cause stays, and later calls report it too.
            if (!failure) failure = Is(why, ErrEnd) ? ErrDisconnected : why;
            changed.NotifyAll();
        }
        // Closed only after the cause is recorded, so that an error brought about by closing can't
        // take its place.
        stream->Close();
    }

    void readMessages() {
        for (;;) {
            auto message = readMessage();
            if (!message) return fail(message.error());
            handOver(*std::move(message));
        }
    }

    Result<Message> readMessage() {
        Bytes octets(FixedHeaderSize);
        TRY(fill(octets));
        // The size is at least FixedHeaderSize, so the subspan below is valid, and empty for a
        // message without fields and body. It is at most MaxMessageSize, which bounds the
        // allocation.
        TRY(const size_t size, MessageSize(octets));
        octets.resize(size);
        TRY(fill(std::span(octets).subspan(FixedHeaderSize)));
        return Decode(octets);
    }

    Result<void> fill(std::span<uint8_t> into) {
        // A read may return less than asked: 16 octets that come as 10 and 6 take two rounds.
        while (!into.empty()) {
            TRY(const size_t count, input.Read(root, into));
            into = into.subspan(count);
        }
        return {};
    }

    // Drops calls to this connection, and replies that nobody waits for.
    void handOver(Message message) {
        const MutexLock lock(mutex);
        if (message.Type == MessageType::Signal) {
            if (signals.size() == maxSignals) signals.pop_front();
            signals.push_back(std::move(message));
        } else if (message.Type == MessageType::Return || message.Type == MessageType::Error) {
            const auto waiting = replies.find(message.ReplySerial);
            // A slot is filled once; a second reply with the same serial is dropped.
            if (waiting != replies.end() && !waiting->second) waiting->second = std::move(message);
        }
        // Wakes all, because calls and Signal wait on the same condition for different things, and
        // a single wake-up could go to the wrong one.
        changed.NotifyAll();
    }

    const Context root;
    // Declared before `input`, which is constructed from it.
    const std::unique_ptr<Stream> stream;
    LineReader input;  // for the sign-in, then the reader: messages may follow the "OK" at once
    Mutex writing;     // sends one whole message at a time; taken before `mutex`

    Mutex mutex;
    Condition changed;
    uint32_t lastSerial GUARDED_BY(mutex) = 0;
    std::map<uint32_t, std::optional<Message>> replies GUARDED_BY(mutex);  // of calls that wait
    std::deque<Message> signals GUARDED_BY(mutex);
    std::optional<Error> failure GUARDED_BY(mutex);

    // Declared last, so it is destroyed first, while the members that its loop uses still exist.
    Thread reader;
};

}  // namespace

Error MakeError(std::string name, std::string message) {
    // Built before the strings are moved away. "org.No" without a message stays "org.No"; with the
    // message "x" it becomes "org.No: x".
    auto text = OneLine(message.empty() ? name : name + ": " + message);
    auto fields = std::make_shared<RemoteError>();
    fields->Name = std::move(name);
    fields->Message = std::move(message);
    return {std::move(text), std::move(fields)};
}

bool IsNamed(const Error& error, std::string_view name) {
    const auto* remote = As<RemoteError>(error);
    return remote != nullptr && remote->Name == name;
}

Result<void> Bus::AddMatch(const Context& context, const std::string& rule) {
    TRY(Call(context, ofTheBus("AddMatch", "s"), {rule}));
    return {};
}

// Gives an empty string, not an error, if the answer holds no text.
Result<std::string> Bus::NameOwner(const Context& context, const std::string& name) {
    TRY(const auto answer, Call(context, ofTheBus("GetNameOwner", "s"), {name}));
    return firstText(answer);
}

Result<std::unique_ptr<Bus>> Connect(const Context& context, std::unique_ptr<Stream> stream,
                                     uint32_t user) {
    // Owned from here on, so a refused sign-in also closes the stream.
    auto connection = std::make_unique<conn>(context, std::move(stream));
    TRY(connection->signIn(context, user));
    return connection;
}

Result<std::unique_ptr<Bus>> SystemBus(const Context& context) {
    TRY(auto stream, net::ConnectUnix(systemBusPath()));
    return Connect(context, std::move(stream), getuid());
}

}  // namespace tarnwel::dbus
