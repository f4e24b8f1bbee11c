/*
 * Plays a camera in memory, so that tests can run the real protocol code without a network. Dial
 * gives a connection whose far end is a `line`: Write parses the request and passes it to answer,
 * which queues a reply in that line, and Read hands it out. The Send methods push live media into
 * the open lines. All connections share `answers` and `lines` under one mutex, while `unreachable`
 * is atomic. The camera must outlive its dialers and connections, which refer to it.
 */
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "base/text.h"
#include "base/wait.h"
#include "internal/drivers/reolink/protocol/live.h"
#include "internal/drivers/reolink/sessions.h"
#include "tests/kit/log.h"

namespace tarnwel::reolink {

// A simulated camera that accepts any number of connections and answers on the caller's thread. Any
// thread may call it.
class SimulatedCamera {
public:
    static constexpr std::string_view Picture = "\xFF\xD8 picture";

    kit::Log Heard;  // a line for each request: "dial", "snap main", "toPos 3", "logout"

    Dialer Dial() {
        return [this](const Context& context) -> Result<std::unique_ptr<protocol::Conn>> {
            // Read before "dial" is logged, so a test that waits for that line and then calls
            // SetUnreachable can't change this attempt.
            const bool fails = unreachable;
            Heard.Print()("dial");
            if (fails) return Error("no route");
            auto conn = protocol::NewConn(std::make_unique<line>(*this));
            // This password and the nonce in answer lead to `key`; change them together.
            TRY(conn->Login(context, "secret12"));
            return conn;
        };
    }

    // The requests since the last call, on one line.
    std::string Take() {
        std::string text;
        // `heard` lives until the loop ends. The lines "dial" and "snap main" become "dial, snap
        // main".
        for (const auto heard = Heard.Take(); const auto request : Split(Trim(heard), '\n')) {
            text += Format("{}{}", text.empty() ? "" : ", ", request);
        }
        return text;
    }

    void SetUnreachable(bool value) { unreachable = value; }
    // A status of 0 means no answer.
    void Answer(uint32_t command, std::string inner, uint16_t status = protocol::status::Ok) {
        const MutexLock lock(mutex);
        // Stays in force for this command until the next call replaces it.
        answers[command] = {"<?xml version=\"1.0\" ?>\n<body>" + inner + "</body>", status};
    }
    void SetViews(const std::vector<protocol::View>& views) {
        std::string list;
        for (const auto& view : views) {
            list += Format("<preset><id>{}</id><name>{}</name></preset>", view.ID, view.Name);
        }
        Answer(protocol::command::Presets,
               "<PtzPreset><presetList>" + list + "</presetList></PtzPreset>");
    }
    void SetBattery(int percent) {
        Answer(protocol::command::Battery,
               Format("<BatteryInfo><batteryPercent>{}</batteryPercent></BatteryInfo>", percent));
    }

    // Cuts all connections.

    void Cut() {
        const MutexLock lock(mutex);
        // Close takes no lock, so it may run under this one. The lines stay in the set until they
        // are destroyed, and new connections still work.
        for (auto* open : lines) open->Close();
    }
    void SendInfo(uint32_t width, uint32_t height, uint8_t fps) {
        Bytes packet = Copy(AsBytes("1001"));
        // With the tag, these seven words make 32 octets, the size given in the first. The rate
        // sits in the second octet of its word: 25 becomes 00 19 00 00.
        for (const uint32_t word : {32U, width, height, uint32_t{fps} << 8, 0U, 0U, 0U}) {
            AppendLittle(packet, word);
        }
        sendMedia(packet);
    }
    void SendFrame(std::string_view codec, bool key, uint32_t micros, ByteView frame) {
        Bytes packet = Copy(AsBytes(Format("{}{}", key ? "00dc" : "01dc", codec)));
        // The size is that of the frame alone, without the padding that sendMedia adds.
        for (const uint32_t word : {static_cast<uint32_t>(frame.size()), 0U, micros, 0U}) {
            AppendLittle(packet, word);
        }
        Append(packet, frame);
        sendMedia(packet);
    }
    void SendAAC(ByteView frame) {
        Bytes packet = Copy(AsBytes("05wb"));
        AppendLittle(packet, static_cast<uint32_t>(frame.size()));
        Append(packet, frame);
        sendMedia(packet);
    }

private:
    // Derived from the nonce and the password used here.
    static constexpr std::string_view key = "EADFAC5BFBD12BE4";

    struct line final : Stream {
        explicit line(SimulatedCamera& camera) : camera(camera) {
            const MutexLock lock(camera.mutex);
            camera.lines.insert(this);
        }
        ~line() override {
            // Waits for the lock, so Cut and sendMedia never reach a line that is already gone.
            const MutexLock lock(camera.mutex);
            camera.lines.erase(this);
        }

        Result<size_t> Read(const Context& context, std::span<uint8_t> into) override {
            // Takes a new reply only when the last one is used up. Of 100 octets, a reader with
            // room for 20 gets 20, and the other 80 wait in `unread`.
            if (unread.empty()) {
                TRY(unread, replies.Pop(context));
            }
            const auto size = std::min(into.size(), unread.size());
            std::copy_n(unread.begin(), size, into.begin());
            unread.erase(unread.begin(), unread.begin() + static_cast<ptrdiff_t>(size));
            return size;
        }
        Result<void> Write(const Context&, ByteView octets) override {
            if (closed) return ErrClosed;
            // Nothing is kept between calls, so one Write must hold a whole message.
            protocol::Message request;
            const protocol::Cipher session{protocol::CipherKind::Aes, Copy(AsBytes(key))};
            TRY(protocol::ParseMessage(octets, session, request));
            camera.answer(*this, request);
            return {};
        }
        void Close() override {
            closed = true;
            replies.Close();
        }
        std::string Peer() const override { return "camera"; }

        void Reply(uint32_t command, uint32_t id, uint16_t status, std::string_view document,
                   ByteView payload = {}) {
            auto message = protocol::EncodeMessage(command, id, protocol::Class::Modern,
                                                   AsBytes(document), payload);
            // EncodeMessage is given no status, so it is written into the finished header, low
            // octet first: 400 becomes 0x90 0x01.
            message[16] = static_cast<uint8_t>(status);
            message[17] = static_cast<uint8_t>(status >> 8);
            replies.Offer(std::move(message));
        }

        SimulatedCamera& camera;
        Queue<Bytes> replies{10'000};
        Bytes unread;
        std::atomic<bool> closed = false;
    };

    // Describes a request by its name and the texts of its most important elements.
    static std::string describe(const protocol::Message& request) {
        namespace command = protocol::command;
        static const std::map<uint32_t, std::string> names = {
            {command::Logout, "logout"},       {command::StartLive, "live"},
            {command::StopLive, "stop"},       {command::Snapshot, "snap"},
            {command::Steer, "turn"},          {command::Preset, "preset"},
            {command::Presets, "views"},       {command::Battery, "battery"},
            {command::StartAlarms, "alarms"},  {command::GetWebhook, "hook?"},
            {command::SetWebhook, "set hook"},
        };
        const auto name = names.find(request.Command);
        // A command that has no name above shows up as its number.
        auto text = name == names.end() ? std::to_string(request.Command) : name->second;
        // The text is in the payload if there is one, otherwise in `Raw`.
        const auto plain = protocol::Decrypt(
            AsBytes(key), request.Payload.empty() ? request.Raw : request.Payload);
        const auto document = AsText(plain);
        // This list sets the order of the output, not the document. A preset request with the
        // command toPos and the ID 3 gives "preset toPos 3".
        for (const std::string_view tag : {"<streamType>", "<command>", "<id>", "<name>"}) {
            const auto at = document.find(tag);
            if (at == std::string_view::npos || request.Command == command::StopLive) continue;
            const auto rest = document.substr(at + tag.size());
            text += Format(" {}", rest.substr(0, rest.find('<')));
        }
        return text;
    }

    void answer(line& to, const protocol::Message& request) {
        const auto command = request.Command;
        // Held to the end, because `reply` refers into the map. The request is logged last but
        // still before Write returns, so its sender finds it in Heard afterwards.
        const MutexLock lock(mutex);
        if (const auto given = answers.find(command); given != answers.end()) {
            const auto& reply = given->second;
            // A request that gets no answer is still logged below.
            if (reply.Status != 0) {
                to.Reply(command, request.ID, reply.Status, "", AsBytes(reply.Document));
            }
        } else if (command == protocol::command::Snapshot) {
            to.Reply(command, request.ID, protocol::status::Ok,
                     Format("<?xml ?><body><pictureSize>{}</pictureSize></body>", Picture.size()),
                     AsBytes(Picture));
        } else {
            // Commands other than a login succeed with an empty document.
            const auto nonce = command == protocol::command::Login
                                   ? "<?xml ?><body><nonce>0123456789</nonce></body>"
                                   : "";
            to.Reply(command, request.ID, protocol::status::Ok, nonce);
        }
        // A login is left out, since "dial" already stands for it.
        if (command != protocol::command::Login) Heard.Print()(describe(request));
    }

    void sendMedia(Bytes packet) {
        // Rounds up to a multiple of 8: 13 octets become 16, and 16 stay 16.
        packet.resize((packet.size() + 7) / 8 * 8);
        const MutexLock lock(mutex);
        // Reaches each open line, even one that asked for no live view. The ID is 0, not that of a
        // request.
        for (auto* open : lines) open->Reply(protocol::command::StartLive, 0, 0, "", packet);
    }

    std::atomic<bool> unreachable = false;
    Mutex mutex;
    std::map<uint32_t, protocol::Reply> answers GUARDED_BY(mutex);
    // Not owned: lines add and remove themselves.
    std::set<line*> lines GUARDED_BY(mutex);
};

}  // namespace tarnwel::reolink
