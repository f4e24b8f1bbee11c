/*
 * Plays the camera's side of the protocol in memory, for a real Conn that comes in through
 * Connect. A write by the client is decoded, recorded and answered in the same call: the login by
 * the camera itself, other commands by the handlers in On. Answers pass through SendOctets into
 * the unread octets of the latest line, where the client's reads find them. One mutex guards the
 * lines and the records; it isn't held while a handler or WhileSilent runs, as both may send.
 * CameraTest signs in before the body of a test begins.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <map>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/conn.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"

namespace tarnwel::reolink::protocol {

// A simulated camera that accepts any login. It has no thread: a request's handler runs within the
// client's write. Requests without a handler get no answer.
//
// Set it up before use; then any thread may call it. It must outlive its connections.
class FakeCamera {
public:
    static constexpr std::string_view Password = "secret12";
    // Derived from that password and the nonce.
    static constexpr std::string_view SessionKey = "EADFAC5BFBD12BE4";
    static constexpr std::string_view Declaration = "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n";

    struct Request {
        uint32_t Command = 0;
        uint32_t ID = 0;
        std::string Header;  // in hexadecimal digits
        std::string Extension;
        std::string Document;
    };

    std::map<uint32_t, std::function<void(const Request&)>> On;
    std::string Offer = "<Encryption><nonce>0123456789</nonce></Encryption>";
    uint8_t Chosen = 0x12;  // the cipher after the login: 0 none, 1 the older one, else AES
    uint16_t LoginStatus = status::Ok;
    std::string LoginAnswer = "<DeviceInfo/>";
    // The most octets that one read returns; a small value splits messages over several reads.
    size_t MaxRead = SIZE_MAX;
    // Called again and again until octets arrive, the line ends or the context does, so it must
    // bring one of these about.
    std::function<void()> WhileSilent;  // if set, called instead of waiting

    static std::string Document(std::string_view content) {
        return Format("{}<body>{}</body>", Declaration, content);
    }
    static Bytes Sealed(std::string_view text) {
        return Encrypt(AsBytes(SessionKey), AsBytes(text));
    }

    // Always answers this command with `content` in a document.
    void Answer(uint32_t command, uint16_t code, const std::string& content = "") {
        On[command] = [this, code, content](const Request& to) { Reply(to, code, content); };
    }
    void Reply(const Request& to, uint16_t code, std::string_view content = "") {
        // Without content the message has no document at all, rather than one with an empty body.
        Send(to.Command, to.ID, code, content.empty() ? Bytes() : Sealed(Document(content)));
    }
    // Sends both parts unencrypted.
    void Send(uint32_t command, uint32_t id, uint16_t code, ByteView first, ByteView payload = {}) {
        auto message = payload.empty() ? EncodeMessage(command, id, Class::ModernReply, {}, first)
                                       : EncodeMessage(command, id, Class::Modern, first, payload);
        // The status goes in after the encoding, low octet first: 405 is 0x0195 and becomes 0x95,
        // 0x01.
        message[16] = static_cast<uint8_t>(code);
        message[17] = static_cast<uint8_t>(code >> 8);
        SendOctets(message);
    }
    void SendOctets(ByteView octets) {
        const MutexLock lock(mutex);
        latest->unread.insert(latest->unread.end(), octets.begin(), octets.end());
        changed.NotifyAll();
    }
    // What was sent before can still be read; only then do reads fail with ErrEnd.
    void HangUp() { end(*current(), ErrEnd); }

    // The camera only sends to the latest connection.
    std::unique_ptr<Stream> Connect() {
        const MutexLock lock(mutex);
        // An earlier stream keeps its own line, but nothing more is sent to it.
        latest = std::make_shared<line>();
        return std::make_unique<stream>(*this, latest);
    }
    std::unique_ptr<Conn> SignIn(const Context& context) {
        auto conn = NewConn(Connect());
        EXPECT_EQ(kit::Show(conn->Login(context, Password)), "ok");
        return conn;
    }

    std::vector<Request> Requests(uint32_t command) {
        const MutexLock lock(mutex);
        return requests[command];
    }
    // Returns the joined documents of all requests with this command, without declarations and line
    // ends.
    std::string Heard(uint32_t command) {
        std::string text;
        for (const auto& [number, id, header, extension, document] : Requests(command)) {
            EXPECT_TRUE(document.starts_with(Declaration)) << document;
            // The minimum keeps substr in range when a document is shorter than the declaration
            // and the check above has failed.
            text += document.substr(std::min(Declaration.size(), document.size()));
        }
        std::erase(text, '\n');
        return text;
    }

private:
    struct line {
        std::deque<uint8_t> unread;
        std::optional<Error> ended;
    };

    struct stream final : Stream {
        stream(FakeCamera& camera, std::shared_ptr<line> own)
            : camera(camera), own(std::move(own)) {}
        Result<size_t> Read(const Context& context, std::span<uint8_t> into) override {
            return camera.read(context, *own, into);
        }
        Result<void> Write(const Context&, ByteView octets) override {
            return camera.write(*own, octets);
        }
        void Close() override { camera.end(*own, ErrClosed); }

        FakeCamera& camera;
        const std::shared_ptr<line> own;
    };

    std::shared_ptr<line> current() {
        const MutexLock lock(mutex);
        return latest;
    }

    void end(line& own, const Error& why) {
        const MutexLock lock(mutex);
        // The first reason stays: closing after a hang-up leaves ErrEnd.
        if (!own.ended) own.ended = why;
        changed.NotifyAll();
    }

    Result<size_t> read(const Context& context, line& own, std::span<uint8_t> into) {
        MutexLock lock(mutex);
        const auto ready = [&] { return !own.unread.empty() || own.ended; };
        while (WhileSilent && !ready() && !context.Ended()) {
            // WhileSilent may call Reply or HangUp, which take the mutex themselves.
            lock.Unlock();
            WhileSilent();
            lock.Lock();
        }
        // Blocks only if WhileSilent isn't set; otherwise the loop has already met one of the
        // conditions.
        if (!changed.Wait(context, mutex, ready)) return context.Cause();
        if (own.unread.empty()) return *own.ended;
        const auto count =
            static_cast<ptrdiff_t>(std::min({into.size(), own.unread.size(), MaxRead}));
        std::copy(own.unread.begin(), own.unread.begin() + count, into.data());
        own.unread.erase(own.unread.begin(), own.unread.begin() + count);
        return count;
    }

    // Each write must be one whole message.
    Result<void> write(line& own, ByteView octets) {
        const auto word = [&](size_t at) { return ReadLittle<uint32_t>(octets.subspan(at)); };
        // A legacy header has 20 octets. The others have 24, the last four telling where in the
        // body the extension ends and the document begins.
        const bool legacy = octets[19] == 0x65;
        const auto body = octets.subspan(legacy ? 20 : 24);
        EXPECT_EQ(body.size(), word(8));
        // Undoes the client's cipher for one part. The cipher in Chosen applies after the login,
        // so the login itself is read with the XOR cipher in any case; its key is the low octet of
        // the request's ID.
        const auto plain = [&](ByteView part) {
            if (word(4) == command::Login || Chosen == 1) {
                return std::string(AsText(Xor(part, octets[12])));
            }
            return std::string(
                AsText(Chosen == 0 ? Copy(part) : Decrypt(AsBytes(SessionKey), part)));
        };
        const size_t offset = legacy ? 0 : word(20);
        const Request request{word(4), word(12), Hex(octets.first(octets.size() - body.size())),
                              plain(body.first(offset)), plain(body.subspan(offset))};
        {
            // Released before the answer, because SendOctets locks it again, directly or from a
            // handler.
            const MutexLock lock(mutex);
            if (own.ended) return *own.ended;
            requests[request.Command].push_back(request);
        }
        if (legacy) {
            auto reply = EncodeMessage(command::Login, request.ID, Class::LegacyReply, {},
                                       Xor(AsBytes(Document(Offer)), octets[12]));
            reply[16] = Chosen;
            reply[17] = 0xDD;
            SendOctets(reply);
        } else if (request.Command == command::Login) {
            Reply(request, LoginStatus, LoginAnswer);
        } else if (const auto handler = On.find(request.Command); handler != On.end()) {
            handler->second(request);
        }
        return {};
    }

    Mutex mutex;  // also guards the members of the lines
    Condition changed;
    std::shared_ptr<line> latest GUARDED_BY(mutex);
    std::map<uint32_t, std::vector<Request>> requests GUARDED_BY(mutex);
};

// Moves the clock while the camera is silent, so that no test has to wait.
class CameraTest : public testing::Test {
protected:
    using Request = FakeCamera::Request;

    // Runs after the members are initialised, so the sign-in below happens without WhileSilent; it
    // needs none, as its answers come within the writes.
    CameraTest() {
        camera.WhileSilent = [this] { clock.Advance(std::chrono::seconds(1)); };
    }

    // The order matters: context uses the clock and conn the camera, so each must be built before
    // its user and destroyed after it.
    kit::FakeClock clock;
    Scope context{Context::Root(clock)};
    FakeCamera camera;
    std::unique_ptr<Conn> conn = camera.SignIn(context);
};

}  // namespace tarnwel::reolink::protocol
