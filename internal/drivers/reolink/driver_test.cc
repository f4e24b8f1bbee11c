/*
 * Tests how accounts are saved and matched, how the dialer tells cameras apart, and how the driver
 * starts and hears of motion. The account tests write to a test home's file and read it back. The
 * dialer tests put a simulated camera behind `OnlyTo`, while the last ones start the whole driver
 * and talk to its real ports on the loopback address. Tests that count log lines empty the log
 * first, so lines from the start don't mix in.
 */
#include "internal/drivers/reolink/driver.h"

#include <gtest/gtest.h>

#include "base/base64.h"
#include "base/text.h"
#include "base/thread.h"
#include "internal/drivers/reolink/account.h"
#include "internal/drivers/reolink/alerts.h"
#include "internal/drivers/reolink/simulated_camera_test.h"
#include "platform/net/tcp.h"
#include "tests/kit/driver/driver.h"
#include "tests/kit/octets.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;

// Sends everything at once and returns the answer, up to its end or to the end of an HTTP body.
std::string talk(const kit::DriverHome& home, uint16_t port, const std::string& text) {
    const auto line = net::ConnectTcp(*home.Life, {net::Address::Loopback4(), port});
    if (!line) return "refused";
    std::ignore = (*line)->Write(*home.Life, AsBytes(text));
    std::string answer;
    uint8_t piece[512];
    while (const auto size = (*line)->Read(*home.Life, piece)) {
        answer += AsText(ByteView(piece, *size));
        // Waits for at least one octet after the blank line. With a head of 100 octets the blank
        // line starts at 96, and 96 < 100 - 4 is false, so it reads on; one more octet makes it 96
        // < 97. Below four octets the subtraction wraps around, but `find` then returns the
        // largest value, which is not less. Mail answers have no blank line and are read until the
        // connection ends.
        if (answer.find("\r\n\r\n") < answer.size() - 4) break;
    }
    return answer;
}

TEST(ReolinkAccount, SettingACameraUpAgainKeepsWhatWasLearned) {
    const kit::DriverHome home(Driver());
    home.SetAccounts(R"({"reolink":[{"uid":"ABCD1234","address":"","password":"old","hook":"k",)"
                     R"("secure_video":true,"main_fps":15,"views":[{"id":1,"name":"Gate"}]}]})");
    // The UID is found although its letters are in the other case.
    EXPECT_EQ(Kept(home.World, {.UID = "abcd1234"}).Hook, "k");
    // Changes the spelling of the UID, the serial number and the password. The expected text keeps
    // the old spelling in `key`, so Home still sees the same device, and keeps the learned size,
    // views and video setting. The hook is gone, because the new account brings none.
    ASSERT_TRUE(Put(home.World, {.UID = "abcd1234", .Serial = "7", .Access = {"", "new"}}));
    // Matches no saved account, so it becomes a second entry.
    ASSERT_TRUE(Put(home.World, {.Serial = "8"}));
    EXPECT_EQ(home.AccountsText(),
              R"({"reolink":[{"uid":"abcd1234","serial":"7","key":"reolink:ABCD1234","address":"",)"
              R"("password":"new",)"
              R"("secure_video":true,"main_fps":15,"views":[{"id":1,"name":"Gate"}]},)"
              R"({"serial":"8","address":"","password":""}]})");

    const auto move = [](Account& saved) { saved.Access = {"10.0.0.7"}; };
    EXPECT_EQ(kit::Show(Amend(home.World, {.Serial = "8"}, move)), "true");
    // The same edit again changes nothing, hence false. A camera that isn't in the file gives
    // false as well, not an error.
    EXPECT_EQ(kit::Show(Amend(home.World, {.Serial = "8"}, move)), "false");
    EXPECT_EQ(kit::Show(Amend(home.World, {.Serial = "removed"}, move)), "false");
}

// Otherwise Home would show it twice or drop its settings.
TEST(ReolinkAccount, ACameraKeepsItsKeyWhenItIsSetUpInAnotherWay) {
    const Account ways[] = {{.Serial = "7", .Access = {"10.0.0.7"}},
                            {.UID = "abcd1234", .Serial = "7", .Access = {"10.0.0.7"}}};
    for (const bool overTheNetworkFirst : {true, false}) {
        const kit::DriverHome home(Driver());
        const auto& first = ways[overTheNetworkFirst ? 0 : 1];
        // Sets the camera up the first way twice, then the other way, and then the first way
        // again, or nearly so in the second round. This covers a repeated setup as well as changes
        // in both directions.
        for (const auto* way : {&first, &ways[0], &ways[1], &first}) {
            ASSERT_TRUE(Put(home.World, *way));
            const auto saved = Accounts.Load(home.World).value();
            ASSERT_EQ(saved.size(), 1U);
            // The UID follows the latest setup, even back to empty, while the key stays that of
            // the first one.
            EXPECT_EQ(saved[0].UID, way->UID);
            EXPECT_EQ(saved[0].DeviceKey(), first.DeviceKey());
        }
    }
}

// Several models tell only zeros.
TEST(ReolinkAccount, ZerosAreNoSerialNumber) {
    const std::string zeros = "00000000000000";
    const Account cellar{.Serial = zeros, .Access = {"10.0.0.7"}};  // saved by an older version
    // `same` says whether the second account replaces the first. Among these cases that takes the
    // same address and a MAC address in place of the zeros. An ordinary serial number at that
    // address means another model, and a battery camera stays separate even with equal zeros.
    const struct {
        const char* name;
        Account camera;
        bool same;
    } cases[] = {
        {"itself, set up again", {.Serial = "ec:71:db:00:00:07", .Access = {"10.0.0.7"}}, true},
        {"of the same kind", {.Serial = "ec:71:db:00:00:08", .Access = {"10.0.0.8"}}, false},
        {"another model that has its address now", {.Serial = "7", .Access = {"10.0.0.7"}}, false},
        {"a battery camera", {.UID = "ABCD1234", .Serial = zeros, .Access = {"10.0.0.7"}}, false},
    };
    for (const auto& c : cases) {
        const kit::DriverHome home(Driver());
        ASSERT_TRUE(Put(home.World, cellar));
        ASSERT_TRUE(Put(home.World, c.camera));
        const auto saved = Accounts.Load(home.World).value();
        EXPECT_EQ(saved.size(), c.same ? 1U : 2U) << c.name;
        // The first entry keeps its key of zeros even when the new setup has replaced its serial
        // number.
        EXPECT_EQ(saved[0].DeviceKey(), "reolink:" + zeros) << c.name;
        ASSERT_TRUE(Amend(home.World, saved.back(), [](Account& own) { own.MainFPS = 15; }));
        EXPECT_EQ(Accounts.Load(home.World)->back().MainFPS, 15) << c.name;
        // With two entries the edit must reach just the last one, so the first still has 0. With
        // one entry, front and back are the same account.
        EXPECT_EQ(Accounts.Load(home.World)->front().MainFPS, c.same ? 15 : 0) << c.name;
    }
}

TEST(ReolinkDriver, TwoCamerasWithSwappedAddressesAreNotConfused) {
    kit::DriverHome home(Driver());
    home.SetAccounts(R"({"reolink":[{"serial":"7"},{"serial":"8"}]})");
    SimulatedCamera camera;
    const auto dial = OnlyTo({.Serial = "7"}, home.World, camera.Dial());
    // The dialer wants 7. Just 8 is refused, because it belongs to another saved camera; an
    // unknown or missing serial number proves no mix-up.
    const std::pair<const char*, const char*> cases[] = {
        {"7", "ok"},
        {"8", "another device answers at its address: 8, not 7"},
        {"of a camera that nobody saved", "ok"},
        {"", "ok"},
    };
    for (const auto& [serial, want] : cases) {
        camera.Answer(protocol::command::Version,
                      Format("<serialNumber>{}</serialNumber>", serial));
        const auto conn = dial(Context::Root(home.Clock));
        EXPECT_EQ(conn ? "ok" : conn.error().Text(), want) << serial;
    }
}

// An older version saved zeros as its serial number.
TEST(ReolinkDriver, ARunningCameraThatWasSetUpAgainIsNoStranger) {
    kit::DriverHome home(Driver());
    // The dialer below is made from this account, as in a program that has been running since
    // before the camera was set up again.
    const Account running{.Serial = "0000", .Access = {"10.0.0.7"}};
    ASSERT_TRUE(Put(home.World, running));
    ASSERT_TRUE(Put(home.World, {.Serial = "ec:71:db:00:00:07", .Access = {"10.0.0.7"}}));
    ASSERT_TRUE(Put(home.World, {.Serial = "ec:71:db:00:00:08", .Access = {"10.0.0.8"}}));
    SimulatedCamera camera;
    const auto dial = OnlyTo(running, home.World, camera.Dial());
    const auto reaches = [&](std::string_view mac) {
        camera.Answer(protocol::command::Network, Format("<mac>{}</mac>", mac));
        return dial(Context::Root(home.Clock)).has_value();
    };
    EXPECT_TRUE(reaches("ec:71:db:00:00:07"));
    EXPECT_FALSE(reaches("ec:71:db:00:00:08"));
}

TEST(ReolinkDriver, ACameraThatNeverTellsItsSerialNumberIsAskedOnceAfterEachOutage) {
    kit::DriverHome home(Driver());
    home.SetAccounts(R"({"reolink":[{"serial":"8"}]})");
    SimulatedCamera camera;
    camera.Answer(protocol::command::Version, "", 0);
    const auto dial = OnlyTo({.Serial = "7"}, home.World, camera.Dial());
    // Needs its own thread, because the dial blocks this one while it waits for the answer. Time
    // moves only after the camera has heard the question; moved earlier, it would pass before the
    // wait begins.
    const Thread time("time", [&] {
        EXPECT_TRUE(camera.Heard.Await("80"));
        home.Clock.Advance(10s);
    });
    const auto context = Context::Root(home.Clock);
    for (int i = 0; i < 2; i++) EXPECT_TRUE(dial(context));
    EXPECT_EQ(camera.Take(), "dial, 80, dial");

    camera.SetUnreachable(true);
    EXPECT_FALSE(dial(context));
    camera.SetUnreachable(false);
    // Now the camera gives a serial number, and it is that of the other saved account.
    camera.Answer(protocol::command::Version, "<serialNumber>8</serialNumber>");
    EXPECT_FALSE(dial(context)) << "another camera has its address now";
}

TEST(ReolinkDriver, ACameraThatCannotStartDoesNotAffectTheOthers) {
    kit::DriverHome home(Driver());
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_TRUE(home.Running.CameraPages.empty());
    // Without accounts there are no listeners, so even the mail port is closed.
    EXPECT_EQ(talk(home, MailPort, "QUIT\r\n"), "refused");

    // A has no usable address, B nothing that identifies it, C the same view twice, and E the
    // serial number of the camera before it. Just the unnamed one with serial number 4 can start,
    // and its page gets the name "Reolink".
    home.SetAccounts(R"({"reolink":[{"name":"A","serial":"1","address":"nonsense"},
        {"name":"B","address":"10.0.0.7"},
        {"name":"C","serial":"3","address":"10.0.0.7","hook":"k",
         "views":[{"id":1,"name":"x"},{"id":1,"name":"X"}]},
        {"serial":"4","address":"10.0.0.7"},
        {"name":"E","serial":"4","address":"10.0.0.8"}]})");
    ASSERT_EQ(home.Start(), "ok");
    ASSERT_EQ(home.Running.Cameras.size(), 1);
    EXPECT_EQ(home.Running.Cameras[0].Key, "reolink:4");
    EXPECT_EQ(home.Running.CameraPages.at(0).Name, "Reolink");
    for (const auto* line : {"reolink A: no address saved",
                             "reolink B: no UID or serial number saved; set it up again",
                             "reolink C: ", "reolink E: saved twice; keeping the first",
                             "port 2525 for 0 camera(s)"}) {
        EXPECT_TRUE(home.Log.Has(line)) << line;
    }
    // C is the one account with a hook, and it wasn't published. The table of hooks is therefore
    // empty and the port stays closed, while the mail port is open for 0 cameras.
    EXPECT_EQ(talk(home, HookPort, "\r\n"), "refused");
}

TEST(ReolinkDriver, TheWebhookAcceptsOnlyAPostToACamerasKey) {
    kit::DriverHome home(Driver());
    home.SetAccounts(R"({"reolink":[{"name":"Yard","serial":"1","address":"::1","hook":"k"}]})");
    ASSERT_EQ(home.Start(), "ok");
    home.Log.Take();

    const std::string wake = R"({"data":{"event":"wake","reason":"pir"}})";
    // The one request that reports motion comes last, so the check at the top of the loop can show
    // that none before it did. The two padded posts lie on either side of the limit: 65536 octets
    // pass and 65537 are too long.
    const struct {
        const char* request;
        std::string body;
        const char* want;
    } cases[] = {
        {"POST /reolink/", wake, "404 404 page not found\n"},
        {"POST /reolink/k/", wake, "404 404 page not found\n"},
        {"POST /reolink/x/../k", wake, "404 404 page not found\n"},
        {"GET /reolink/k", "", "405 POST only\n"},
        {"POST /reolink/k", wake + std::string(65537 - wake.size(), ' '), "413 too long\n"},
        {"POST /reolink/k", "wake", "400 bad post\n"},
        {"POST /reolink/k", R"({"data":{"event":"test"}})", "200 OK"},
        {"POST /reolink/k", wake + std::string(65536 - wake.size(), ' '), "200 OK"},
    };
    for (const auto& c : cases) {
        EXPECT_FALSE(home.Log.Has("woke")) << c.request;
        const auto answer = talk(
            home, HookPort,
            Format("{} HTTP/1.1\r\nHost: x\r\nConnection: close\r\nContent-Length: {}\r\n\r\n{}",
                   c.request, c.body.size(), c.body));
        // "HTTP/1.1 " has 9 characters, so the four from there are the status and a space. The
        // body follows, which gives "404 404 page not found" for an unknown key.
        EXPECT_EQ(answer.substr(9, 4) + answer.substr(answer.find("\r\n\r\n") + 4), c.want);
    }
    EXPECT_EQ(home.Log.Count("reolink camera Yard: woke for motion"), 1);
}

TEST(ReolinkDriver, AcceptsMailForACameraSavedSinceTheStart) {
    kit::DriverHome home(Driver());
    home.SetAccounts(R"({"reolink":[{"name":"Yard","serial":"1","address":"::1","mail":"a"}]})");
    ASSERT_EQ(home.Start(), "ok");
    // Saved after the start, so the file has this mailbox but the running listeners' table
    // doesn't.
    ASSERT_TRUE(Put(home.World, {.Serial = "2", .Mail = "b"}));
    home.Log.Take();

    using namespace std::string_view_literals;
    // The `sv` suffix keeps the zero octets that separate the parts; as a plain C string the text
    // would end at the first one.
    const auto login = EncodeBase64(AsBytes("\0b@tarnwel.lan\0quilmer"sv));
    // Names three recipients: one of a running camera, one saved since the start and one that
    // nobody has. The first two must each leave one line in the log. The closing QUIT ends the
    // connection, and with it the reading in `talk`.
    talk(home, MailPort,
         "EHLO camera\r\nAUTH PLAIN " + login +
             "\r\nMAIL FROM:<b@tarnwel.lan>\r\nRCPT TO:<a@tarnwel.lan>\r\n"
             "RCPT TO:<b@tarnwel.lan>\r\nRCPT TO:<c@tarnwel.lan>\r\nDATA\r\n\r\n.\r\nQUIT\r\n");
    EXPECT_EQ(home.Log.Count("reolink camera Yard: mailed of motion"), 1);
    EXPECT_EQ(home.Log.Count("a camera set up since the start mailed the helper"), 1);
}

}  // namespace
}  // namespace tarnwel::reolink
