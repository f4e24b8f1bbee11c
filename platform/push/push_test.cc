#include <gtest/gtest.h>

#include "base/base64.h"
#include "base/text.h"
#include "base/wait.h"
#include "base/worker.h"
#include "platform/push/link.h"
#include "platform/push/receiver.h"
#include "tests/kit/clock.h"
#include "tests/kit/http.h"
#include "tests/kit/log.h"

namespace tarnwel::push {
namespace {

using namespace std::chrono_literals;
using protobuf::Writer;

Bytes octets(std::string_view base64) { return DecodeBase64Url(base64).value(); }

// RFC 8291, section 5.
Credentials example() {
    return {.AndroidID = 0xF000'0000'0000'0001,
            .SecurityToken = 0xF000'0000'0000'0002,
            .Token = "token",
            .PrivateKey = octets("q1dXpw3UpT5VOmu_cf_v6ih07Aems3njxI-JWgLcM94"),
            .AuthSecret = octets("BTBZMqHH6r4Tts7J_aSIgg")};
}
constexpr std::string_view exampleText = "When I grow up, I want to be a watermelon";
constexpr std::string_view exampleSealed =
    "DGv6ra1nlYgDCS1FRnbzlwAAEABBBP4z9KsN6nGRTbVYI_"
    "c7VJSPQTBtkgcy27mlmlMoZIIgDll6e3vCYLocInmYWAmS6Tlz"
    "AC8wEqKK6PBru3jl7A_yl95bQpu6cVPTpK4Mqgkf1CXztLVBSt2Ks3oZwbuwXPXLWyouBWLVWGNWQexSgSxsj_Qulcy4a-"
    "fN";

TEST(Keys, OpenTheExampleOfTheRFCButNoPartOfIt) {
    const auto keys = Keys::Of(example()).value();
    Notification notification{.Headers = {{"content-encoding", "aes128gcm"}},
                              .Sealed = octets(exampleSealed)};
    EXPECT_EQ(AsText(keys.Decipher(notification).value()), exampleText);
    while (!notification.Sealed.empty()) {
        notification.Sealed.pop_back();
        EXPECT_FALSE(keys.Decipher(notification)) << notification.Sealed.size();
    }
}

// draft-ietf-webpush-encryption-04, section 5.
TEST(Keys, OpenTheExampleOfTheDraft) {
    const auto keys = Keys::Of({.PrivateKey = octets("9FWl15_QUQAWDaD3k3l50ZBZQJ4au27F1V4F0uLSD_M"),
                                .AuthSecret = octets("R29vIGdvbyBnJyBqb29iIQ")});
    const auto plain = keys.value().Decipher(
        {.Headers =
             {{"encryption", "salt=lngarbyKfMoi9Z75xYXmkg=="},
              {"crypto-key",
               "dh=BNoRDbb84JGm8g5Z5CFxurSqsXWJ11ItfXEWYVLE85Y7CYkDjXsIEc4aqxYaQ1G8BqkXCJ6DPp"
               "DrWtdWj_mugHU; p256ecdsa=AAAA"}},
         .Sealed = octets("6nqAQUME8hNqw5J3kl8cpVVJylXKYqZOeseZG8UueKpA")});
    EXPECT_EQ(AsText(plain.value()), "I am the walrus");
}

class Receiver : public testing::Test {
protected:
    Receiver() {
        const auto device = Writer().Fixed64(7, example().AndroidID).Fixed64(8, 9).Encoded();
        web.Handle("c/checkin", [device, this](const Context&, const http::ClientRequest& request) {
            const bool known = protobuf::Message::Parse(AsBytes(request.Body))->Varint(2) != 0;
            return kit::Reply(std::string(AsText(device)), known && forgotten ? 401 : 200);
        });
        web.Answer("c/c2dm/register3", kit::Reply("token=send\n"));
        web.Answer("i/v1/projects/p/installations", kit::Reply(R"({"authToken":{"token":"i"}})"));
        web.Answer("r/v1/projects/p/registrations", kit::Reply(R"({"token":"new"})"));
    }

    void start(std::optional<Credentials> saved, const std::string& key = "key") {
        options = {
            .App = {key, "p", "app"}, .Hosts = {"c", "i", "r", "s"}, .Saved = std::move(saved)};
        options.Dial = [this](const Context&) -> Result<std::unique_ptr<Stream>> {
            auto [ours, theirs] = kit::MemoryStream::Pair();
            links.Offer(std::move(theirs));
            return std::unique_ptr<Stream>(std::move(ours));
        };
        worker.emplace(context, "push", [this](const Context& life) {
            const auto say = log.Print();
            const Handlers handlers{
                .Registered = [&](const auto& got) { say(got.Token + " at " + got.Endpoint); },
                .Refused = [&] { say("refused"); },
                .Connected = [&] { say("connected"); },
                .Message = [&](ByteView data) { say(std::string(AsText(data))); },
                .Failed = [&](const Error& why) { say(why.Text()); }};
            say(Receive(life, web, outage, options, handlers).Text());
        });
    }

    // Accepts a connection and returns its login.
    std::string accept() {
        link = links.Pop(context).value();
        auto login = heard();
        EXPECT_TRUE(link->Write(context, Bytes{41, 3, 0}));
        return login;
    }

    std::string heard() {
        Bytes buffer(4096);
        buffer.resize(link->Read(context, buffer).value());
        return std::string(AsText(buffer));
    }

    // Delivers a notification and returns the answer.
    std::string deliver(std::string_view id) {
        const auto body = Writer()
                              .Inner(7, Writer().Text(1, "content-encoding").Text(2, "aes128gcm"))
                              .Text(9, id)
                              .Text(21, AsText(octets(exampleSealed)))
                              .Encoded();
        Bytes frame{8};
        protobuf::AppendVarint(frame, body.size());
        Append(frame, body);
        for (const auto octet : frame) EXPECT_TRUE(link->Write(context, Bytes{octet}));
        return Hex(AsBytes(heard()));
    }

    kit::FakeClock clock;
    const Context context = Context::Root(clock);
    kit::FakeClient web;
    Outage outage;
    bool forgotten = false;
    kit::Log log;
    Options options;
    Queue<std::unique_ptr<kit::MemoryStream>> links{4};
    std::unique_ptr<kit::MemoryStream> link;
    std::optional<Worker> worker;
};

TEST_F(Receiver, AcknowledgesAndDeliversOnceOverLinks) {
    start(example(), "");
    EXPECT_NE(accept().find("17293822569102704641"), std::string::npos);
    EXPECT_EQ(deliver("id-1"), "071010011a003a0a080c12060a0469642d31");
    link->Close();
    ASSERT_TRUE(log.Await("end of input"));
    clock.AwaitTimer(5s);
    clock.Advance(5s);

    EXPECT_NE(accept().find("id-1"), std::string::npos);
    deliver("id-1");
    EXPECT_EQ(log.Count(exampleText), 1);
    deliver("id-2");
    EXPECT_EQ(log.Count(exampleText), 2);
}

TEST_F(Receiver, AQuietLinkStaysWhileItAnswersPings) {
    start(example());
    accept();
    ASSERT_TRUE(log.Await("connected"));
    const auto silence = [&] {
        clock.AwaitTimer(1min);
        clock.Advance(1min);
    };
    silence();
    EXPECT_EQ(Hex(AsBytes(heard())), "00021001");
    ASSERT_TRUE(link->Write(context, Bytes{1, 0, 0, 0}));  // the answer, and a ping of its own
    EXPECT_EQ(Hex(AsBytes(heard())), "01021003");
    EXPECT_EQ(log.Last(), "connected");

    EXPECT_TRUE(kit::Eventually([&] {
        clock.Advance(10s);
        return log.Has("push: no answer to a ping");
    }));
}

TEST_F(Receiver, RegistersAgainWhenTheServiceForgotIt) {
    forgotten = true;
    start(example());
    accept();
    ASSERT_TRUE(log.Await("connected"));
    EXPECT_EQ(log.Text(), "refused\nnew at s/fcm/send/send\nconnected\n");
    const auto requests = web.Requests();
    ASSERT_EQ(requests.size(), 5);
    EXPECT_EQ(requests[2].Headers.Get("Authorization"), "AidLogin 17293822569102704641:9");
    EXPECT_EQ(requests[4].Body.find("applicationPubKey"), std::string::npos);
}

TEST_F(Receiver, EndsWhenItNeedsAKeyAndHasNone) {
    forgotten = true;
    start(example(), "");
    EXPECT_TRUE(log.Await(ErrNoKey.Text));
    EXPECT_EQ(web.Requests().size(), 1);
}

TEST_F(Receiver, TriesTheDeviceRegistrationSixTimes) {
    web.Answer("c/c2dm/register3", kit::Reply("Error=PHONE_REGISTRATION_ERROR\n"));
    start(std::nullopt);
    for (int pause = 0; pause < 5; pause++) {
        clock.AwaitTimer(1s);
        clock.Advance(1s);
    }
    EXPECT_TRUE(log.Await("Google push registration: PHONE_REGISTRATION_ERROR"));
    EXPECT_EQ(web.Requests().size(), 7);
}

}  // namespace
}  // namespace tarnwel::push
