#include "internal/drivers/reolink/command.h"

#include <gmock/gmock.h>

#include "internal/drivers/reolink/driver.h"
#include "internal/drivers/reolink/protocol/fake_camera_test.h"
#include "tests/kit/console.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::reolink {
namespace {

namespace command = protocol::command;
namespace status = protocol::status;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class ReolinkCommand : public testing::Test {
protected:
    ReolinkCommand() {
        home.SetAccounts(R"({"reolink":[{"uid":"95270000ABCDEFGH","serial":"SN7","name":"Gate",)"
                         R"("address":"10.0.0.7","password":"secret12"}]})");
        camera.WhileSilent = [this] { home.Clock.Advance(std::chrono::seconds(1)); };
        camera.Answer(command::Logout, status::Ok);
    }

    // Returns the output, then "error: " and the failure, if any.
    std::string run(std::string_view line, std::string input = "") {
        const auto dial = [this](const Context& context) { return camera.SignIn(context); };
        const auto connect = [this](auto&&...) {
            camera.LoginStatus = refusals-- > 0 ? status::Unauthorized : status::Ok;
            return camera.Connect();
        };
        const Routes routes{.To = [&](const Account&) { return dial; },
                            .Network = {.Dial = connect}};
        const auto words = Words(line);
        kit::FakeConsole console(std::move(input));
        const auto ran = RunCommand({.Ctx = life,
                                     .Words = {words.begin(), words.end()},
                                     .Console = console,
                                     .Open = [this](const std::string&) { return home.World; },
                                     .MayWrite = [this](const std::string&) { return mayWrite; }},
                                    routes);
        return ran ? console.Output : console.Output + "error: " + ran.error().Text();
    }

    kit::DriverHome home{Driver()};
    Scope life{Context::Root(home.Clock)};
    protocol::FakeCamera camera;
    Result<void> mayWrite;
    int refusals = 0;  // number of the probe's next logins to refuse; its first has no password
};

TEST_F(ReolinkCommand, WrongUsageReachesNoCamera) {
    const struct {
        const char* line;
        const char* want;
        const char* input = "";
    } cases[] = {
        {"", "error: reolink probe -addr IP"},
        {"add", "error: reolink probe -addr IP"},
        {"probe -addr 8.8.8.8", "error: -addr is the camera's address on the home network"},
        {"probe -addr 10.0.0.7 now", "error: unexpected arguments: [now]"},
        {"probe -addr 10.0.0.7 -udp", "label): error: reolink: the UID is the 16 or so"},
        {"probe -addr fe80::1 -udp", "the UID has only letters and digits", " 9527-0000 \n"},
        {"secure-video on -camera Gate", "error: reolink secure-video -camera NAME on|off"},
        {"secure-video -camera sn7 on", "error: no Reolink camera \"sn7\" in accounts.json"},
        {"settings -camera Nobody volume", "error: \"volume\" isn't KEY=VALUE"},
        {"dump", "error: reolink dump -camera NAME"},
        {"dump -camera Gate -cmd 56,", "error: -cmd: \"\" isn't a number"},
        {"dump -camera Gate -cmd 4294967352", "isn't a number"},
        {"dump -camera Gate -cmd 56,57", "error: -cmd: 57 isn't one of the read-only commands"},
        {"bluetooth", "error: reolink bluetooth -ssid NAME"},
        {"bluetooth -ssid My Net -uid 95270000ABCDEFGH", "error: unexpected arguments: [Net"},
        {"bluetooth -ssid Haus -country deu", "the country is two capital letters", "secret123\n"},
    };
    for (const auto& c : cases) EXPECT_THAT(run(c.line, c.input), HasSubstr(c.want)) << c.line;
    EXPECT_TRUE(camera.Requests(command::Login).empty());
    EXPECT_THAT(home.Run({"dump", "-h"}),
                testing::AllOf(HasSubstr("-cmd"), testing::Not(HasSubstr("error"))));
}

TEST_F(ReolinkCommand, SecureVideo) {
    const auto before = home.Folder.Read("bridge/accounts.json");
    EXPECT_EQ(run("secure-video -camera gate off"), "Gate: secure video is already off\n");
    mayWrite = Error("being restored");
    EXPECT_EQ(run("secure-video -camera gate on"), "error: being restored");
    EXPECT_EQ(home.Folder.Read("bridge/accounts.json"), before);

    mayWrite = {};
    EXPECT_THAT(run("secure-video -camera 95270000abcdefgh on"),
                StartsWith("Gate: secure video on. Restart the helper"));
    EXPECT_THAT(home.AccountsText(), HasSubstr(R"("secure_video":true)"));
}

TEST_F(ReolinkCommand, AsksForTheSerialNumberIfTwoCamerasHaveTheName) {
    home.SetAccounts(R"({"reolink":[{"serial":"1","name":"E1","address":"10.0.0.7","password":""},)"
                     R"({"serial":"2","name":"E1","address":"10.0.0.8","password":""}]})");
    EXPECT_EQ(run("secure-video -camera e1 on"),
              "error: 2 cameras are called \"e1\": give the UID or serial number of one");
    EXPECT_THAT(run("secure-video -camera 2 on"), StartsWith("E1: secure video on."));
    EXPECT_THAT(
        home.AccountsText(),
        HasSubstr(
            R"("serial":"2","address":"10.0.0.8","name":"E1","password":"","secure_video":true)"));
}

TEST_F(ReolinkCommand, DumpGoesOnUntilTheCameraHangsUp) {
    camera.Answer(56, status::Ok, "<Compression/>");
    camera.Answer(146, status::Unsupported);
    camera.On[199] = [&](const auto&) { camera.HangUp(); };
    EXPECT_EQ(run("dump -camera SN7 -cmd 146,433,56,199,56"),
              "== 146 video choices (StreamInfoList): 405\n\n"
              "== 433 pan and tilt position: time limit exceeded\n"
              "== 56 video (Enc): 200\n" +
                  protocol::FakeCamera::Document("<Compression/>") +
                  "\n== 199 support: end of input\nerror: end of input");
}

TEST_F(ReolinkCommand, FailsIfTheCameraDidNotTakeASetting) {
    for (uint32_t other = 3; other < 400; other++) camera.Answer(other, status::Unsupported);
    camera.Answer(command::GetAudio, status::Ok, "<audioCfg><volume>85</volume></audioCfg>");
    camera.Answer(command::SetAudio, status::Ok);
    const std::string line =
        "volume     85             Speaker volume (0 to 100): For talking through the camera, and "
        "its siren.\n";
    EXPECT_EQ(run("settings -camera Gate"), line);

    const auto output = run("settings -camera Gate volume=1 volume=20");
    EXPECT_THAT(output, StartsWith(line + "problem: "));
    EXPECT_THAT(output, EndsWith("\nerror: some settings didn't take"));
    EXPECT_THAT(camera.Heard(command::SetAudio), HasSubstr("<volume>20</volume>"));
    EXPECT_EQ(camera.Requests(command::Logout).size(), 2U);
}

TEST_F(ReolinkCommand, ProbeShowsNoSecretOfAWebhook) {
    camera.Answer(command::Version, status::Ok,
                  "<VersionInfo><name>Gate</name><type>E1</type></VersionInfo>");
    const struct {
        const char* url;
        const char* want;
    } cases[] = {
        {"http://me:secret@10.0.0.2:8751/reolink/key", "http://10.0.0.2:8751"},
        {"https://hub?key=secret", "https://hub"},
        {"secret", "an address that isn't a web one"},
        {"", "nowhere"},
    };
    for (const auto& c : cases) {
        camera.Answer(command::GetWebhook, status::Ok,
                      Format("<HaCfg><enable>1</enable><url>{}</url></HaCfg>", c.url));
        refusals = 1;
        EXPECT_EQ(run("probe -addr 10.0.0.7 -password -webhook", "secret12\n"),
                  Format("Camera password to try: Reolink at 10.0.0.7: the password worked\n"
                         "name \"Gate\", model \"E1\", serial \"\", firmware \"\"\n"
                         "webhook: supported, on true, calls {}\n",
                         c.want));
    }
    refusals = 2;
    EXPECT_THAT(run("probe -addr 10.0.0.7 -password -webhook", "guess\n"),
                EndsWith("firmware \"\"\nerror: -webhook needs the camera's password"));
}

TEST_F(ReolinkCommand, ProbeListensForAlarms) {
    for (const auto asked : {command::Version, command::Network, command::StartAlarms}) {
        camera.Answer(asked, status::Ok);
    }
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[&] { home.Clock.Advance(std::chrono::seconds(1)); }, "done"},
        {[&] { camera.HangUp(); }, "done (end of input)"},
        {[&] { life.Cancel(); }, "done (cancelled)"},
    };
    for (const auto& [whileSilent, want] : cases) {
        camera.WhileSilent = whileSilent;
        EXPECT_THAT(run("probe -addr 10.0.0.7 -alarms 30s"),
                    EndsWith(Format("alarm at 0s: {{Motion:false Still:false Doorbell:false "
                                    "Awake:true Asleep:false}}\nalarms: {}\n",
                                    want)));
    }
}

TEST_F(ReolinkCommand, ProbeTriesBothStreamsEvenIfOneFails) {
    for (const auto asked : {command::Version, command::StartLive, command::Snapshot}) {
        camera.Answer(asked, status::Unsupported);
    }
    EXPECT_THAT(run("probe -addr 10.0.0.7 -video"),
                testing::ContainsRegex("\nsubStream:  0x0 at 0 fps, 0 frames \\(0 key\\) 0 bytes "
                                       "in 5s, audio \"\", video error: .*; picture 0 bytes "
                                       "\\(error: .*\\)\nmainStream: "));
}

}  // namespace
}  // namespace tarnwel::reolink
