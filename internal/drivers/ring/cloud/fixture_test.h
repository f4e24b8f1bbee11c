#pragma once

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "base/join.h"
#include "base/text.h"
#include "base/wait.h"
#include "internal/drivers/ring/cloud/client.h"
#include "tests/kit/http.h"

// Stand-ins for Ring's side, for the tests of this package and those above it.
namespace tarnwel::ring::fake {

inline const std::string TokenURL = "https://oauth.ring.com/oauth/token";
inline const std::string API = "https://api.ring.com";
inline const std::string AppAPI = "https://prd-api-us.prd.rings.solutions";
inline const std::string ListingURL = API + "/clients_api/ring_devices";

template <class T>
std::string Said(const Result<T>& outcome) {
    return outcome ? "ok" : outcome.error().Text();
}

inline std::shared_ptr<http::Client> Borrow(http::Client& web) {
    return {std::shared_ptr<void>(), &web};
}

// The requests since the last call, one per line, without GETs and grants.
inline std::string TakeWrites(kit::FakeClient& web) {
    std::vector<std::string> lines;
    for (const auto& request : web.TakeRequests()) {
        if (request.Method == "GET" || request.Url == TokenURL) continue;
        lines.emplace_back(Trim(Format("{} {} {}", request.Method, request.Url, request.Body)));
    }
    return JoinTexts(lines, "\n");
}

// Grants "a1" and "r1", then "a2" and "r2" and so on. It accepts each refresh token once, beginning
// with "r0", and the password "pw" with the code "222222".
class Tokens {
public:
    explicit Tokens(kit::FakeClient& web, int lifetime = 3600) : lifetime(lifetime) {
        web.Handle(TokenURL,
                   [this](const Context&, const auto& request) { return grant(request); });
    }

    int Granted() const {
        const MutexLock lock(mutex);
        return granted;
    }

private:
    http::Response grant(const http::ClientRequest& request) {
        const auto form = json::Parse(request.Body).value();
        const auto code = request.Headers.Get("2fa-code");
        const MutexLock lock(mutex);
        if (form["grant_type"].Text() == "refresh_token") {
            if (unused.erase(form["refresh_token"].Text()) == 0) return kit::Reply("{}", 401);
        } else if (form["password"].Text() != "pw") {
            return kit::Reply(R"({"error":"access_denied"})", 401);
        } else if (code.empty()) {
            return kit::Reply(R"({"tsv_state":"sms","phone":"+1xx12"})", 412);
        } else if (code != "222222") {
            return kit::Reply(R"({"error":"Verification Code is invalid or expired"})", 400);
        }
        const auto number = std::to_string(++granted);
        unused.insert("r" + number);
        return kit::Reply(json::Encode(json::Value::Object({{"access_token", "a" + number},
                                                            {"refresh_token", "r" + number},
                                                            {"expires_in", lifetime}})));
    }

    const int lifetime;
    mutable Mutex mutex;
    std::set<std::string> unused GUARDED_BY(mutex) = {"r0"};
    int granted GUARDED_BY(mutex) = 0;
};

// The cloud's side of a location's socket, with a single hub named "hub". Only the test's thread
// may use it.
class Hub {
public:
    Hub(kit::FakeClient& web, Clock& clock) : context(Context::Root(clock)) {
        web.Answer(AppAPI + "/api/v1/clap/tickets",
                   kit::Reply(R"({"host":"hubs.example","ticket":"t/1","assets":[)"
                              R"({"uuid":"hub","kind":"base_station_v1"},)"
                              R"({"uuid":"other","kind":"base"}]})"));
    }

    Client::Dial Dial() {
        return [this](const Context&, const std::string& address, const http::HeaderList&) {
            auto [ours, theirs] = kit::MemoryStream::Pair();
            dialled.Offer({address, std::move(ours)});
            return std::make_unique<ws::Conn>(std::move(theirs), Bytes(), context.Time());
        };
    }

    // Waits for the next socket and returns its address.
    std::string Accept() {
        auto next = dialled.Pop(context).value();
        stream = std::move(next.second);
        received.clear();
        return next.first;
    }

    // Waits for the next frame and returns its text, "ping" or "close".
    std::string Next() {
        for (;;) {
            if (const auto frame = ws::ReadFrame(received, ws::MaxMessageSize).value()) {
                received = Copy(ByteView(received).subspan(frame->Size));
                if (frame->Opcode == ws::Opcode::Text) return frame->Payload;
                return frame->Opcode == ws::Opcode::Ping ? "ping" : "close";
            }
            std::array<uint8_t, 1024> piece;
            Append(received, ByteView(piece).first(stream->Read(context, piece).value()));
        }
    }

    void Send(const std::string& message) { send(ws::Opcode::Text, message); }
    // Returns when the other side has processed it.
    void Tell(const std::string& message) {
        Send(message);
        Sync();
    }
    void Sync() {
        send(ws::Opcode::Ping, "");
        Next();
    }
    void HangUp() { stream->Close(); }

    // Confirms a command.
    static std::string AnswerTo(const std::string& command) {
        const auto sequence = json::Parse(command).value()["msg"]["seq"];
        return R"({"channel":"message","msg":{"msg":"DeviceInfoSet","src":"hub","seq":)" +
               json::Encode(sequence) + "}}";
    }
    // Changes fields of a device: R"("on":true)".
    static std::string Update(const std::string& zid, const std::string& fields) {
        return R"({"channel":"DataUpdate","msg":{"datatype":"DeviceInfoDocType","src":"hub","body":)"
               R"([{"general":{"v2":{"zid":")" +
               zid + R"("}},"device":{"v1":{)" + fields + "}}}]}}";
    }

private:
    void send(ws::Opcode opcode, const std::string& payload) {
        Bytes frame;
        ws::AppendFrame(frame, opcode, AsBytes(payload), {});
        EXPECT_TRUE(stream->Write(context, frame));
    }

    const Context context;
    Queue<std::pair<std::string, std::unique_ptr<Stream>>> dialled{8};
    std::unique_ptr<Stream> stream;
    Bytes received;
};

}  // namespace tarnwel::ring::fake
