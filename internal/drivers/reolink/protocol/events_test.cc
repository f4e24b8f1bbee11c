/*
 * Runs Alarms and the webhook functions against the simulated camera, on a clock that the tests
 * move themselves. A test first gives the camera its answers, then makes a call, whose requests
 * run those handlers at once. Events become short texts through show, and alarm builds the
 * reports. Time passes in WhileSilent, so hours of silence cost no waiting.
 */
#include "internal/drivers/reolink/protocol/events.h"

#include "internal/drivers/reolink/protocol/fake_camera_test.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;
using kit::Show;
using Events = CameraTest;

// The parts come in a fixed order that the wanted texts must follow: a wake by the doorbell is
// "+doorbell+awake".
std::string show(const Event& event) {
    return Format("{}{}{}{}{}", event.Motion ? "+motion" : "", event.Still ? "+still" : "",
                  event.Doorbell ? "+doorbell" : "", event.Awake ? "+awake" : "",
                  event.Asleep ? "+asleep" : "");
}

std::string alarm(const char* channel, const char* state, const char* detected) {
    return Format(
        "<AlarmEvent><channelId>{}</channelId><status>{}</status><AItype>{}</AItype></AlarmEvent>",
        channel, state, detected);
}

TEST_F(Events, ComeInReportsUntilTheCameraFallsSilent) {
    const std::string reports[] = {
        alarm("0", "MD", "none"),
        alarm("0", "none", " none "),
        alarm("1", "MD", "none") + alarm("x", "MD", "none"),  // not for our channel
        alarm("0", "none", "people"),
        alarm("0", "visitor", ""),
        alarm("0", "MD,visitor", "") + alarm("0", "none", "none"),
    };
    // Answers the first request alone. With no answer to a later one, the silence lasts the whole
    // 60 seconds.
    camera.On[command::StartAlarms] = [&, asked = false](const Request& request) mutable {
        if (std::exchange(asked, true)) return;
        camera.Reply(request, status::None);
        // The same motion document under another command must give no event: this and the six
        // reports lead to five events after "+awake".
        camera.Reply({command::Battery}, 200, reports[0]);
        for (const auto& report : reports) {
            camera.Reply({command::Alarm}, 200, "<AlarmEventList>" + report + "</AlarmEventList>");
        }
    };
    std::vector<std::string> got;
    const auto began = clock.Now().Mono;
    const auto end = Alarms(context, *conn, 60s, [&](const Event& e) { got.push_back(show(e)); });
    EXPECT_EQ(ListText(got), "[+awake +motion +still +motion +still+doorbell +motion+doorbell]");
    EXPECT_TRUE(Is(end, ErrTimeout));
    EXPECT_EQ(clock.Now().Mono - began, 60s);
    EXPECT_EQ(camera.Requests(command::StartAlarms)[0].ID, 0x000003FBU);

    camera.Answer(command::StartAlarms, 405);
    EXPECT_EQ(Alarms(context, *conn, 60s, nullptr).Text(),
              "reolink: the camera won't send its alarms (405)");
}

TEST_F(Events, ComeAfterQuietHoursAndFromACameraThatRefusedThem) {
    // A start refused with 400, unlike one with 405, counts as an answer, so both codes must give
    // the same events.
    for (const uint16_t code : {200, 400}) {
        camera.Answer(command::StartAlarms, code);
        // The end is fixed when the handler is made, two hours ahead and far beyond the 60 seconds
        // of allowed silence.
        camera.WhileSilent = [&, end = clock.Now().Mono + 2h] {
            clock.Advance(1s);
            if (clock.Now().Mono < end) return;
            camera.Reply({command::Alarm}, 200, alarm("0", "MD", "none"));
            // Comes after the report, because a read hands out what is unread before it tells of
            // the end.
            camera.HangUp();
        };
        conn = camera.SignIn(context);
        std::string got;
        EXPECT_TRUE(
            Is(Alarms(context, *conn, 60s, [&](const Event& e) { got += show(e); }), ErrEnd));
        EXPECT_EQ(got, "+awake+motion");
    }
}

TEST_F(Events, ABusyCameraIsAskedAgain) {
    camera.On[command::StartAlarms] = [&, asked = false](const Request& request) mutable {
        const bool again = std::exchange(asked, true);
        camera.Reply(request, again ? status::Ok : status::Refused);
        if (again) camera.HangUp();
    };
    // A message every 10 seconds keeps the connection from being silent for 60, so the second
    // request can't depend on silence.
    camera.WhileSilent = [&] {
        clock.Advance(10s);
        camera.Reply({command::KeepAlive}, 200);
    };
    std::string got;
    // Were the camera not asked again, Alarms would end at this limit instead of with ErrEnd.
    const Scope limited(context, 5min);
    EXPECT_TRUE(Is(Alarms(limited, *conn, 60s, [&](const Event& e) { got += show(e); }), ErrEnd));
    EXPECT_EQ(got, "+awake");
}

TEST_F(Events, ComeInPosts) {
    // The case of the UID and of the keys doesn't matter, the reason of a sleep adds nothing, and
    // a document in "xml" replaces the data, so the wake beside "<a/>" gives no event.
    const std::pair<std::string, const char*> cases[] = {
        {R"({"uid":"abcd1234","data":{"event":"wake","reason":"pir"}})", "+motion+awake"},
        {R"({"DATA":{"Event":"wake","reason":"doorbell"},"more":1})", "+doorbell+awake"},
        {R"({"cmd":33,"xml":"","data":{"event":"sleep","reason":"pir"}})", "+asleep"},
        {R"({"data":{"event":"test"}})", ""},
        {R"({"cmd":33,"xml":")" + alarm("0", "MD", "") + "\"}", "+motion"},
        {R"({"cmd":33,"xml":"<a/>","data":{"event":"wake"}})", ""},
        {R"({"uid":"OTHER123"})", "reolink: a webhook post from another camera"},
    };
    for (const auto& [post, want] : cases) {
        const auto event = ParseWebhook(post, "ABCD1234");
        EXPECT_EQ(event ? show(*event) : event.error().Text(), want) << post;
    }
    EXPECT_TRUE(ParseWebhook(R"({"uid":"OTHER123"})", ""));
    EXPECT_TRUE(ParseWebhook("[]", "").error().Text().starts_with(
        "reolink: a webhook post that isn't JSON: "));
}

TEST_F(Events, GoToAWebhookThatTheCameraKept) {
    const auto set = [&](std::string_view url) { return Show(SetWebhook(context, *conn, url)); };
    camera.Answer(command::SetWebhook, 200);
    camera.Answer(command::GetWebhook, 200,
                  "<HaCfg><enable>1</enable><url>http://a/b</url></HaCfg>");
    EXPECT_EQ(set("http://a/?b&c"), "reolink: a web address with characters the camera can't take");
    EXPECT_EQ(set("http://a/b"), "ok");
    // Heard joins the documents of all requests so far; finding just one shows that the refused
    // address was never sent.
    EXPECT_EQ(camera.Heard(command::SetWebhook),
              "<body><HaCfg version=\"1.1\"><enable>1</enable><url>http://a/b</url>"
              "<verify_cert>0</verify_cert></HaCfg></body>");
    EXPECT_EQ(set("http://a/c"), "reolink: the camera didn't keep the helper's web address");
    camera.Answer(command::GetWebhook, 200,
                  "<HaCfg><enable>0</enable><url>http://a/b</url></HaCfg>");
    EXPECT_EQ(set("http://a/b"), "reolink: the camera didn't keep the helper's web address");

    // A 200 without HaCfg means the same as a 405: the camera lacks the feature.
    for (const uint16_t code : {200, 405}) {
        camera.Answer(command::GetWebhook, code, "<Other/>");
        EXPECT_TRUE(Is(ReadWebhook(context, *conn).error(), ErrNoWebhook));
    }
}

}  // namespace
}  // namespace tarnwel::reolink::protocol
