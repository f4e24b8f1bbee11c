#include "internal/drivers/ring/camera.h"

#include <gtest/gtest.h>

#include "internal/drivers/ring/cloud/fixture_test.h"
#include "internal/drivers/ring/driver.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;
using kit::Reply;
using Kind = PushEvent::Kind;

TEST(Push, Parse) {
    const std::string ding = R"("android_config":{"category":"com.ring.pn.live-event.ding"})";
    const std::string data =
        R"("data":{"device":{"id":7},"event":{"ding":{"id":18446744073709551615}}})";
    const std::pair<std::string, const char*> cases[] = {
        {"{" + ding + "," + data + "}", "ding 7 18446744073709551615 "},
        {R"({"data":{"android_config":"{\"category\":\"com.ring.pn.live-event.motion\"}",
             "data":"{\"device\":{\"id\":8},\"event\":{\"ding\":{\"id\":\"x\"}}}",
             "img":"{\"snapshot_uuid\":\"u:1\"}"}})",
         "motion 8 x u:1"},
        {R"({"android_config":{"category":"com.ring.pn.live-event.intercom"},)" + data + "}",
         "ding 7 18446744073709551615 "},
        {R"({"android_config":{"category":"com.ring.pn.low-battery"},)" + data + "}", "none"},
        {"{" + ding + R"(,"data":{"device":{"id":7},"event":{"ding":{},)" +
             R"("eventito":{"timestamp":1700000000123}}}})",
         "ding 7 1700000000123 "},
        {"{" + ding + R"(,"data":{"device":{"id":7},"event":{}}})", "none"},
        {"{" + ding + R"(,"data":{"device":{"id":7.5},"event":{"ding":{}}}})", "none"},
        {"[]", "none"},
    };
    for (const auto& [text, want] : cases) {
        const auto event = ParsePush(text);
        EXPECT_EQ(event ? Format("{} {} {} {}", event->What == Kind::Ding ? "ding" : "motion",
                                 event->Camera, event->ID, event->Snapshot)
                        : "none",
                  want);
    }
}

TEST(Push, DropsReplaysAndRepeats) {
    const struct {
        Duration at;
        Kind kind;
        const char* id;
        bool want;
    } cases[] = {
        {1s, Kind::Ding, "a", false},   {3s, Kind::Ding, "a", true},
        {3s, Kind::Motion, "a", true},  {100s, Kind::Ding, "a", false},
        {200s, Kind::Ding, "a", false}, {331s, Kind::Ding, "a", true},
        {331s, Kind::Ding, "", true},   {331s, Kind::Ding, "", true},
    };
    const MonoTime start(1h);
    PushFilter filter;
    filter.Connected(start);
    for (const auto& c : cases) {
        EXPECT_EQ(filter.Passes({.What = c.kind, .ID = c.id}, start + c.at), c.want) << c.at / 1s;
    }
    EXPECT_TRUE(filter.Passes({.Camera = 2, .ID = "a"}, start + 331s)) << "of another camera";
}

class RingCamera : public testing::Test {
protected:
    CameraAccessory& start(std::string_view record, std::string_view saved = "") {
        home.Web.Answer(fake::ListingURL,
                        Reply(Format(R"({{"doorbots":[{{"id":7{}}}]}})", record)));
        home.SetAccounts(Format(R"({{"ring":[{{"email":"e","hardware_id":"h","refresh_token":"r0",
            "items":[{{"kind":"camera","id":"7","name":"Porch","doorbell":true}}]{}}}]}})",
                                saved));
        EXPECT_EQ(home.Start(), "ok");
        EXPECT_TRUE(
            kit::Eventually([&] { return home.Health->List().at(0).LastOK != WallTime(); }));
        return dynamic_cast<CameraAccessory&>(*home.Running.Cameras.at(0).Camera);
    }

    size_t asked(std::string_view end) const {
        const auto requests = home.Web.Requests();
        return static_cast<size_t>(std::ranges::count_if(
            requests, [&](const auto& request) { return request.Url.ends_with(end); }));
    }

    void TearDown() override { home.Stop(); }

    kit::DriverHome home{Driver()};
    fake::Tokens tokens{home.Web};
};

TEST_F(RingCamera, HasItsServicesInTheOrderOfTheirIDs) {
    auto& camera = start(R"(,"battery_life":"19")");
    EXPECT_EQ(JoinTexts(camera.Services().value(), " ",
                        [](const auto& service) {
                            return Format("{}:{}{}", service->IID, service->Type.substr(0, 3),
                                          service->Primary ? "*" : "");
                        }),
              "1:3E 16:110 32:112 48:113 64:C68 80:85 96:204 112:21A 128:129 144:121* 160:96");
    EXPECT_TRUE(home.Log.Await("set TARNWEL_RING_PUSH_KEY to turn them on"));
}

TEST_F(RingCamera, ShowsAnEventsPictureEvenWhenSnapshotsAreBlocked) {
    auto& camera = start(R"(,"settings":{"motion_detection_enabled":false})");
    const auto context = Context::Root(home.Clock);
    EXPECT_EQ(fake::Said(camera.Picture(context)),
              "ring: motion detection is off, which stops snapshots");
    for (const char* visitor : {"one", "another"}) {
        home.Web.Answer(fake::API + "/clients_api/snapshots/uuid?uuid=u", Reply(visitor));
        camera.Event({.Snapshot = "u:1"});
        EXPECT_EQ(AsText(camera.Picture(context).value()), visitor);
    }
}

TEST_F(RingCamera, NeverShowsWhatHappenedWhileHomeHadItOff) {
    auto& camera = start(R"(,"settings":{"motion_detection_enabled":false})");
    home.Web.Answer(fake::API + "/clients_api/snapshots/uuid?uuid=u", Reply("one"));
    const auto services = camera.Services().value();
    const auto operating =
        std::ranges::find(services, hap::service::CameraOperatingMode, &hap::Service::Type);
    const auto active = (*operating)->Char(hap::characteristic::HomeKitCameraActive);
    ASSERT_TRUE(active->OnWrite(hap::Value(0)));
    camera.Event({.Snapshot = "u:1"});
    ASSERT_TRUE(active->OnWrite(hap::Value(1)));
    EXPECT_EQ(fake::Said(camera.Picture(Context::Root(home.Clock))),
              "ring: motion detection is off, which stops snapshots");
}

TEST_F(RingCamera, ALostSessionRegistersTheTokenWithBackOff) {
    home.Web.Answer(fake::API + "/clients_api/session", Reply("{}"));
    home.Web.Answer(fake::API + "/clients_api/device", Reply("Session not found for h", 404));
    start(R"(,"subscribed":true)", R"(,"fcm":{"androidId":1,"token":"t","privateKey":"Bw=="})");
    ASSERT_TRUE(home.Log.Await("ring push: registering the token"));
    const auto first = asked("/device");
    EXPECT_TRUE(kit::Eventually([&] { return asked("/7/motions_subscribe") > 0; }));
    EXPECT_EQ(asked("/7/subscribe"), 0);
    EXPECT_EQ(asked("/device"), first);
    EXPECT_TRUE(kit::Eventually([&] {
        home.Clock.Advance(1s);
        return asked("/device") > first;
    }));
}

TEST_F(RingCamera, IsSubscribedSoonAfterAnOutage) {
    const auto listing = Reply(R"({"doorbots":[{"id":7,"subscribed":true}]})");
    start("", R"(,"fcm":{"androidId":1,"token":"t","privateKey":"Bw=="})");
    const auto sleep = [&](Duration time) {
        for (const auto end = home.Clock.Now().Mono + time; home.Clock.Now().Mono < end;) {
            home.Clock.AwaitTimer(20s);
            home.Clock.Advance(20s);
        }
    };
    home.Web.Answer(fake::ListingURL, Reply("", 503));
    sleep(5min);  // the next try is minutes away
    home.Web.TakeRequests();
    home.Web.Answer(fake::ListingURL, listing);
    home.Web.Answer(fake::API + "/clients_api/doorbots/7/motions_subscribe", Reply(""));
    sleep(40s);
    EXPECT_TRUE(kit::Eventually([&] { return asked("/7/motions_subscribe") > 0; }));
}

}  // namespace
}  // namespace tarnwel::ring
