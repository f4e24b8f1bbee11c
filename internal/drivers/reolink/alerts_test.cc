/*
 * Checks which settings found on a camera are replaced and which are left alone. The webhook test
 * runs ArmWebhook against a simulated camera and looks at the commands it heard; the mail tests
 * call mailSettings and motionMail directly, without a camera.
 */
#include "internal/drivers/reolink/alerts.h"

#include "internal/drivers/reolink/simulated_camera_test.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"

namespace tarnwel::reolink {
namespace {

// The name has 20 characters, so the full address has 32: just within the limit in the first mail
// case and one too long for the limit of 31.
const Mailbox mailbox{net::Address::Parse("10.0.0.2").value(), "cam-0123456789abcdef", "Yard"};

TEST(Alerts, AWebhookReplacesOnlyNoneOrOurOwn) {
    const auto url = HookURL(mailbox.Helper, "key");
    ASSERT_EQ(url, "http://10.0.0.2:8751/reolink/key");
    // An enabled webhook with our address needs neither a write nor an error. The last three
    // addresses each differ from ours in one respect: the scheme, the port or the path.
    const struct {
        int enable;
        std::string url;
        bool written, taken;
    } cases[] = {
        {1, url, false, false},
        {0, url, true, false},
        {0, "", true, false},
        {1, "HTTP://10.0.0.9:8751/reolink/old", true, false},
        {0, "https://10.0.0.2:8751/reolink/key", false, true},
        {1, "http://10.0.0.2:8123/reolink/key", false, true},
        {1, "http://10.0.0.2:8751/api/reolink/", false, true},
    };
    for (const auto& c : cases) {
        kit::FakeClock clock;
        SimulatedCamera camera;
        camera.Answer(protocol::command::GetWebhook,
                      Format("<HaCfg><enable>{}</enable><url>{}</url></HaCfg>", c.enable, c.url));
        const auto armed = ArmWebhook(Context::Root(clock), camera.Dial(), url);
        EXPECT_EQ(camera.Heard.Has("set hook"), c.written) << c.url;
        EXPECT_EQ(!armed && Is(armed.error(), ErrHookTaken), c.taken) << c.url;
        // The session must end properly even if the webhook was refused or already right.
        EXPECT_EQ(camera.Heard.Last(), "logout");
    }
}

TEST(Alerts, MailSettingsReplaceOnlyNoneOrOurOwn) {
    // Ends in a space because the second recipient, printed last, must be empty. The second case
    // starts with one there and so shows that it is dropped.
    const std::string ours = "10.0.0.2:2525 cam-0123456789abcdef@tarnwel.lan quilmer ";
    const std::string cannot = "reolink: the camera can't send email alerts ";
    const std::string taken(ErrMailTaken.Text);
    const struct {
        protocol::Email has;
        std::string want;
    } cases[] = {
        {{.Server = "smtp.example", .SenderMax = 32, .PasswordMax = 7}, ours},
        {{.Server = "10.0.0.9", .To = {"old@tarnwel.lan", "me@example"}, .Port = 2525}, ours},
        {{.Server = "10.0.0.9", .User = "old@tarnwel.lan", .Port = 25}, taken},
        {{.Server = "smtp.example", .To = {"", "", "me@example"}, .Port = 2525}, taken},
        {{.SenderMax = 31}, cannot + "(its mail address can be only 31 characters)"},
        {{.PasswordMax = 6}, cannot + "(its mail password can be only 6 characters)"},
    };
    for (const auto& c : cases) {
        const auto made = mailSettings(c.has, mailbox);
        EXPECT_EQ(made ? Format("{}:{} {} {} {}", made->Server, made->Port, made->To[0],
                                made->Password, made->To[1])
                       : made.error().Text(),
                  c.want);
        // The kind is checked apart from the text, since callers tell errors apart by kind.
        EXPECT_EQ(!made && Is(made.error(), protocol::ErrNoEmail), c.want.starts_with(cannot));
    }
}

TEST(Alerts, OnlyMotionAlarmsAreScheduled) {
    const protocol::EmailTask want{true, {{"people", std::string(168, '1')}, {"timing", "0"}}};
    EXPECT_TRUE(motionMail({false, {{"people", "0"}, {"timing", "0"}}}).value() == want);
    // The task was enabled before, but a timing slot alone doesn't report motion.
    EXPECT_EQ(motionMail({true, {{"timing", "0"}}}).error().Text(),
              "reolink: the camera can't send email alerts (no motion alerts)");
}

}  // namespace
}  // namespace tarnwel::reolink
