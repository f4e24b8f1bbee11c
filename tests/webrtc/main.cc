// One side of a WebRTC call, for trials: webrtc-peer [OPTIONS]. Options, commands and answers are
// the same as in tests/peers/webrtc.mjs, and tests/trial/webrtc.mjs lists them. With the option
// "echo" it sends everything back.

#include <cstdio>
#include <iostream>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "media/webrtc/peer.h"
#include "platform/json/value.h"
#include "platform/process/self.h"

namespace tarnwel::webrtc {
namespace {

using namespace std::chrono_literals;

void print(std::vector<json::Member> members) {
    std::puts(json::Encode(json::Value::Object(std::move(members))).c_str());
    std::fflush(stdout);
}

Config configOf(const json::Value& options) {
    const sdp::Codec opus{111, "opus", 48000, 2, "minptime=10;useinbandfec=1"};
    const sdp::Codec h264{102,
                          "H264",
                          90000,
                          0,
                          "level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f",
                          {"ccm fir", "nack", "nack pli"}};
    const sdp::Codec rtx{103, "rtx", 90000, 0, "apt=102"};
    Config config{
        .Media = {{Kind::Audio, true, true, {opus}}, {Kind::Video, true, true, {h264, rtx}}}};
    for (const auto& url : options["servers"].Items()) {
        config.Servers.push_back({{url.Text()}, "user", "password"});
    }
    return config;
}

class side {
public:
    Result<void> open(const json::Value& options) {
        auto config = configOf(options);
        config.Handlers = {
            .OnState = [this](State state) { tell(state); },
            .OnCandidate =
                [](const Candidate& one) {
                    print({{"candidate", one.Text}});
                },
            .OnTrack =
                [](const Track& track) {
                    print({{"track", Text(track.Kind)}});
                },
            .OnPacket =
                [this, echo = options["echo"].Truth()](const Track& track,
                                                       const rtp::Packet& packet) {
                    if (echo) {
                        (void)peer->Send(track.Kind, packet);
                    } else {
                        print({{"kind", Text(track.Kind)}, {"payload", Hex(packet.Payload)}});
                    }
                },
            .OnKeyFrameRequest =
                [] {
                    print({{"keyFrameRequest", true}});
                },
        };
        trickles = options["trickle"].Truth();
        TRY(peer, Peer::Open(clock, std::move(config)));
        return {};
    }

    Result<void> run(std::string_view command, const json::Value& value) {
        if (command == "offer") return describe(peer->Offer());
        if (command == "restart") return describe(peer->OfferRestart());
        if (command == "answer") return describe(peer->Answer(value.Text()));
        if (command == "accept") return peer->Accept(value.Text());
        if (command == "candidate") return peer->AddCandidate(value.Text());
        if (command == "mark") print({{"mark", value.Digits()}});
        if (command == "keyframe") peer->RequestKeyFrame();
        if (command == "close") peer->Close();
        if (command == "stream") sender = Thread("sender", [this] { stream(); });
        return {};
    }

    void stop() { running.Cancel(); }

private:
    void tell(State state) {
        const auto failure = peer->Failure();
        print({{"state", Text(state)}, {"why", failure ? failure->Text() : ""}});
    }

    Result<void> describe(Result<std::string> made) {
        TRY(auto text, std::move(made));
        if (!trickles) {
            peer->AwaitCandidates(running);
            text = peer->LocalDescription();
        }
        print({{"sdp", text}});
        return {};
    }

    void stream() {
        for (uint16_t number = 0; Sleep(running, 5ms); number++) {
            Bytes payload;
            AppendBig(payload, number);
            for (int i = 0; i < number * 37 % 1100; i++) {
                payload.push_back(static_cast<uint8_t>(number + i));
            }
            const rtp::Packet packet{.Sequence = static_cast<uint16_t>(number - 300),  // wraps soon
                                     .Timestamp = number * 450U,
                                     .Payload = payload};
            (void)peer->Send(Kind::Video, packet);
            (void)peer->Send(Kind::Audio, packet);
        }
    }

    SystemClock clock;
    Scope running{Context::Root(clock)};
    bool trickles = false;
    std::unique_ptr<Peer> peer;
    Thread sender;
};

}  // namespace
}  // namespace tarnwel::webrtc

int main(int count, char** arguments) {
    using namespace tarnwel;
    process::IgnoreBrokenPipes();
    webrtc::side side;
    if (!side.open(json::Parse(count > 1 ? arguments[1] : "{}").value())) return 1;
    for (std::string line; std::getline(std::cin, line);) {
        const auto blank = std::min(line.find(' '), line.size());
        const auto value = json::Parse(line.substr(blank)).value_or(json::Value());
        const auto outcome = side.run(line.substr(0, blank), value);
        if (!outcome) webrtc::print({{"error", outcome.error().Text()}});
    }
    side.stop();
}
