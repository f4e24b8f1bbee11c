/*
 * Runs the settings against a fake camera that keeps its documents as text, so the tests can check
 * what is listed, what is sent and what the camera holds afterwards. The fixture's `hold` joins a
 * reading and a writing command to one stored document, and single tests then replace or remove
 * answers to play a camera that refuses, ignores or lacks something. Most checks go through
 * `values` or `change`, which turn a whole result into text, errors included.
 */
#include "internal/drivers/reolink/protocol/settings.h"

#include "internal/drivers/reolink/protocol/document.h"
#include "internal/drivers/reolink/protocol/fake_camera_test.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;
using kit::Show;

// The first two cases have a leaf: its text is unescaped and trimmed, a prefix such as "n:"
// doesn't matter, and comments or a '>' in an attribute don't mislead the search. In the others
// the first match is self-closing, has a child, lies too deep, is outside a body or is cut off. A
// later <b> doesn't stand in for an unsuitable first one.
TEST(Document, OnlyLeavesAreReadAndPatched) {
    const auto absent = "reolink: the camera's settings have no A/b";
    const struct {
        const char* document;
        const char* text;
        const char* patched;
    } cases[] = {
        {"<body><A><b> 1&amp;<![CDATA[<]]> </b><b>2</b></A></body>", "1&<",
         "<body><A><b>a&lt;b</b><b>2</b></A></body>"},
        {"<body><b>0</b><A x='>'><!-- <b>9</b> --><c/><n:b\n></n:b ></A>junk<", "",
         "<body><b>0</b><A x='>'><!-- <b>9</b> --><c/><n:b\n>a&lt;b</n:b ></A>junk<"},
        {"<body><A><b/><b>2</b></A></body>", "none", absent},
        {"<body><A><b>1<c/></b></A></body>", "none", absent},
        {"<body><Z><A><b>1</b></A></Z></body>", "none", absent},
        {"<root><A><b>1</b></A></root>", "none", absent},
        {"<body><A><b>1", "none", absent},
    };
    for (const auto& c : cases) {
        // "none" tells a missing leaf from an empty one, which reads as "".
        EXPECT_EQ(xmlGet(c.document, "A/b").value_or("none"), c.text) << c.document;
        // The new text must be escaped, and all characters around it must stay as they were.
        EXPECT_EQ(Show(xmlSet(c.document, {{"A/b", "a<b"}})), c.patched);
    }
}

// The odd spacing, the comment with a second <bright> and the unknown <new> are there to show that
// patching leaves them alone. "starlight" isn't among the table's choices.
std::string image(const char* bright, const char* flip, const char* flicker) {
    return Format(
        "\r\n <VideoInput  version='1.1'>\t<!-- <bright>1</bright> --><bright>{}</bright>"
        "<contrast> 128 </contrast><saturation>1</saturation><sharpen>2</sharpen><hue>3</hue>"
        "<new a=\"&quot;\"/></VideoInput><InputAdvanceCfg><flip>{}</flip><mirror>1</mirror>"
        "<DayNight><mode>starlight</mode></DayNight><PowerLineFrequency>{}</PowerLineFrequency>"
        "</InputAdvanceCfg>",
        bright, flip, flicker);
}

// A camera with every setting, which stores the documents that are set. The numbers are the
// commands for reading and writing them.
class CameraSettings : public CameraTest {
protected:
    // Several values are picked for their edge cases: "odd" is neither of the status light's two
    // texts, a sensitivity of 1 is the top of our scale, and the frequency has a mode although it
    // is disabled.
    CameraSettings() {
        hold(26, 25, image("128", "0", "<mode>60hz</mode><enable>0</enable>"));
        hold(208, 209,
             "<LedState><state>auto</state><IRLedBrightness>80</IRLedBrightness>"
             "<lightState>odd</lightState></LedState>");
        hold(289, 290,
             "<FloodlightTask><alarmMode>0</alarmMode><enable>0</enable>"
             "<brightness_cur>50</brightness_cur><brightness_min>10</brightness_min>"
             "<brightness_max>90</brightness_max><schedule><startHour>18</startHour>"
             "<startMin>0</startMin><endHour>6</endHour><endMin>5</endMin></schedule></"
             "FloodlightTask>");
        hold(212, 213,
             "<rfAlarmCfg><enable>1</enable><sensiValue>1</sensiValue>"
             "<reduceFalseAlarm>0</reduceFalseAlarm></rfAlarmCfg>");
        hold(299, 300, "<AiCfg><smartTrack>1</smartTrack></AiCfg>");
        hold(232, 231, "<AudioTask><enable>0</enable></AudioTask>");
        hold(264, 265, "<audioCfg><volume>85</volume></audioCfg>");
        hold(56, 57,
             "<Compression><mainStream><frame>15</frame><bitRate>2048</bitRate></mainStream>"
             "<subStream><frame>10</frame><bitRate>256</bitRate></subStream></Compression>");
        // 12600 seconds west is three and a half hours, which tests both the sign and the minutes
        // of the offset.
        hold(104, 105,
             "<SystemGeneral><timeZone>12600</timeZone><osdFormat>DMY</osdFormat>"
             "<timeFormat>0</timeFormat><year>2025</year><month>3</month><day>7</day><hour>9</hour>"
             "<minute>5</minute><second>0</second></SystemGeneral>");
        // The small stream comes first, to show that tables are found by type, and one list has a
        // space and empty pieces.
        camera.Answer(
            146, 200,
            "<StreamInfoList><StreamInfo><encodeTable><type>subStream</type>"
            "<framerateTable>10</framerateTable><bitrateTable>256</bitrateTable>"
            "</encodeTable><encodeTable><type>mainStream</type>"
            "<framerateTable>15, 12,,</framerateTable><bitrateTable>1024,2048</bitrateTable>"
            "</encodeTable></StreamInfo></StreamInfoList>");
        // The camera refuses the two documents about the lights' abilities, so each test starts
        // without them.
        camera.Answer(199, 400);
        camera.Answer(151, 400);
    }

    // The reply is made from `held` at the time of the request, so a read after a write returns
    // the new document. A write replaces the whole text, as nothing is merged. Calling this again
    // for the same commands starts over with new content.
    void hold(uint32_t get, uint32_t set, std::string_view content) {
        held[get] = FakeCamera::Document(content);
        camera.On[get] = [this, get](const Request& request) {
            camera.Send(get, request.ID, 200, FakeCamera::Sealed(held[get]));
        };
        camera.On[set] = [this, get](const Request& request) {
            held[get] = request.Document;
            camera.Reply(request, 200);
        };
    }

    // Replaces the refusal from the constructor, so that the bits in `word` decide about the
    // lights.
    void support(int word) {
        camera.Answer(199, 200,
                      Format("<Support><item><ledCtrl>{}</ledCtrl></item></Support>", word));
    }

    // Gives the error's text instead of the list if reading fails, so one comparison covers both.
    std::string values() {
        const auto settings = Settings(context, *conn);
        if (!settings) return settings.error().Text();
        std::vector<std::string> list;
        for (const auto& setting : *settings) list.push_back(setting.Key + "=" + setting.Value);
        return ListText(list);
    }

    // Reads all documents again on each call. A setting that isn't listed comes back empty, so
    // tests can compare its key or value with "".
    Setting setting(std::string_view key) {
        const auto settings = Settings(context, *conn).value();
        const auto found = std::ranges::find(settings, key, &Setting::Key);
        return found != settings.end() ? *found : Setting{};
    }

    // `part` is a pointer to a member and selects either the values or the labels.
    std::string choices(std::string_view key, std::string Choice::*part) {
        std::string text;
        for (const auto& choice : setting(key).Choices) text += choice.*part + ";";
        return text;
    }

    // Returns the problems in their order, and then the failure, if there is one. An empty list
    // means that everything went well.
    std::vector<std::string> change(const cards::CameraValues& changes) {
        const auto changed =
            SetSettings(context, *conn, changes, zone::Zone::Load("Europe/Berlin").value());
        auto said = changed.Problems;
        if (changed.Failure) said.push_back("failed: " + changed.Failure->Text());
        return said;
    }

    using lines = std::vector<std::string>;
    // By the command that reads the document.
    std::map<uint32_t, std::string> held;
};

TEST_F(CameraSettings, AreListedWithTheCamerasValuesAndChoices) {
    // The list is in the table's order. "mirror" comes from flip 0 and mirror 1, "off" from the
    // disabled frequency, and a stored sensitivity of 1 shows as 100.
    EXPECT_EQ(
        values(),
        "[turn=mirror daynight=starlight flicker=off bright=128 contrast=128 saturation=1 "
        "sharpen=2 hue=3 statusled=0 ir=auto irbright=80 spot=0 spotbright=50 pir=1 pirsens=100 "
        "pirreduce=0 track=1 siren=0 volume=85 mainfps=15 mainrate=2048 subfps=10 subrate=256 "
        "clock=0]");
    // The unknown "starlight" was added after the table's own choices.
    EXPECT_TRUE(choices("daynight", &Choice::Label).ends_with("white;As set in the Reolink app;"));
    EXPECT_EQ(choices("mainfps", &Choice::Label), "15 frames a second;12 frames a second;");
    EXPECT_EQ(choices("mainrate", &Choice::Label), "1024 kbit/s;2048 kbit/s;");
    EXPECT_EQ(setting("clock").Help, "The camera's clock says Mar 7 09:05 (UTC-03:30).");
    // Documents of Channel::Host are asked for with 250 in the lowest octet of the ID.
    EXPECT_EQ(camera.Requests(151)[0].ID & 0xFF, 250U);
    EXPECT_NE(camera.Requests(151)[0].Extension.find("<token>image, video</token>"),
              std::string::npos);
}

TEST_F(CameraSettings, DependOnTheAbilitiesOfTheLights) {
    // Without any word about the lights, only the table's two choices remain.
    EXPECT_EQ(choices("spot", &Choice::Value), "0;1;");
    // Lists an image ability, but none with "ledState_rw", so both night vision settings must go.
    camera.Answer(151, 200,
                  "<AbilityInfo><image><subModule><abilityValue>ispBasic_rw</abilityValue>"
                  "</subModule></image></AbilityInfo>");
    EXPECT_EQ(setting("ir").Key + setting("irbright").Key, "");
    // 0x4010 has no bit for the brightness, so it stays away. 0x7040 has it and brings the setting
    // back, although the list of abilities still lacks the lights. It also removes "1" but keeps
    // "5", as both motion bits are set. 0x4060 has no AdaptiveOnMotion, so "5" goes too.
    const struct {
        int word;
        const char* spot;
        const char* brightness;
    } cases[] = {{0x4010, "0;1;2;6;5;", ""}, {0x7040, "0;6;5;", "80"}, {0x4060, "0;3;6;", ""}};
    for (const auto& c : cases) {
        support(c.word);
        EXPECT_EQ(choices("spot", &Choice::Value), c.spot);
        EXPECT_EQ(setting("irbright").Value, c.brightness);
    }
    // The last case removed "1", so the schedule now comes second.
    EXPECT_EQ(setting("spot").Choices[1].Label, "On from 18:00 to 06:05");
}

TEST_F(CameraSettings, AreMissingIfTheirDocumentIsButFailIfAllAre) {
    // Only the volume and the video compression still answer. The compression has values, but the
    // streams' document with their choices is gone, so those settings are left out as well.
    std::erase_if(camera.On,
                  [](const auto& entry) { return entry.first != 264 && entry.first != 56; });
    EXPECT_EQ(values(), "[volume=85]");

    // Six ignored requests before the volume's take 60 seconds and two after it 20 more, so the
    // limit ends the wait for the next one.
    context.SetLimit(85s);  // ends after the volume's document; that isn't a missing document
    EXPECT_EQ(values(), "time limit exceeded");

    camera.On.clear();
    // The limit set above has passed, so this uses a detached context. With no answer at all, the
    // timeout itself is the result.
    EXPECT_TRUE(Is(Settings(context.Detached(), *conn).error(), ErrTimeout));
}

TEST_F(CameraSettings, ArePatchedIntoTheCamerasOwnDocuments) {
    // Only the Adaptive bit, which makes "6" a valid choice for the spotlight.
    support(0x4000);
    // No problem is expected, although some entries change nothing: "0128", "starlight" and "85"
    // equal the stored values, "yes" doesn't start an action, and "unknown" is no key.
    EXPECT_EQ(change({{"bright", "+07"},
                      {"contrast", "0128"},
                      {"turn", "upside-down"},
                      {"flicker", "50hz"},
                      {"daynight", "starlight"},
                      {"pirsens", "90"},
                      {"spot", "6"},
                      {"statusled", "1"},
                      {"siren", "1"},
                      {"volume", "85"},
                      {"clock", "yes"},
                      {"unknown", "1"}}),
              lines{});
    // Compares the whole document: "+07" is stored as "7", and the comment, the spaces and the
    // unknown element are still there.
    EXPECT_EQ(held[26],
              FakeCamera::Document(image("7", "1", "<mode>50hz</mode><enable>1</enable>")));
    // Three settings of this document changed, but it was sent only once.
    EXPECT_EQ(camera.Requests(25).size(), 1U);
    // 100 - 90 + 1, since the camera's scale is reversed.
    EXPECT_EQ(xmlGet(held[212], "rfAlarmCfg/sensiValue"), "11");
    EXPECT_EQ(xmlGet(held[289], "FloodlightTask/enable"), "6");
    EXPECT_EQ(xmlGet(held[208], "LedState/lightState"), "open");
    // Neither the unchanged volume nor the clock was written.
    EXPECT_EQ(camera.Heard(265) + camera.Heard(105), "");
}

TEST_F(CameraSettings, AreReportedIfTheCameraDoesNotTakeThem) {
    // Two ways of not taking a value: the image is refused openly, while the volume is accepted
    // with 200 but not stored.
    camera.Answer(25, 400);
    camera.Answer(265, 200);
    // Without the two formats, the clock's document can't be built, so nothing is sent for it.
    hold(104, 105, "<SystemGeneral><timeZone>0</timeZone></SystemGeneral>");
    // Problems found while writing come first, in the order of the documents, and the refusal
    // follows the invalid values of its own document. What the second reading finds comes last.
    // The 9 for the spotlight would fit the table's limits, but this camera's lowest is 10.
    EXPECT_EQ(change({{"bright", "256"},
                      {"contrast", " 7"},
                      {"hue", "9"},
                      {"statusled", "2"},
                      {"spotbright", "9"},
                      {"volume", "1"},
                      {"mainfps", "30"},
                      {"clock", "1"}}),
              (lines{"Brightness: \"256\" isn't one of its values",
                     "Contrast: \" 7\" isn't one of its values",
                     "the camera refused a change (command 25 said 400)",
                     "Status light: \"2\" isn't one of its values",
                     "Spotlight brightness: \"9\" isn't one of its values",
                     "Frame rate, sharp picture: \"30\" isn't one of its values",
                     ("Set the camera's clock to the helper's: reolink: the camera didn't say its "
                      "clock's format"),
                     "Hue: the camera kept its old value",
                     "Speaker volume: the camera kept its old value"}));

    // The connection ends during a write, after the invalid hue was noted. That problem must be
    // reported along with the failure.
    camera.On[265] = [&](const Request&) { camera.HangUp(); };
    EXPECT_EQ(change({{"hue", "x"}, {"volume", "1"}}),
              (lines{"Hue: \"x\" isn't one of its values", "failed: end of input"}));
}

TEST_F(CameraSettings, SetTheClockToTheTimeOfWriting) {
    // The fraction matters: reading adds ten seconds, which makes 19:41:59.6, and rounding gives
    // 19:42:00. Berlin is two hours ahead, so the camera gets 21:42:00. A time taken before the
    // reading would have given 21:41:50.
    clock.Advance(1600ms);  // 19:41:49.6 UTC
    camera.On.erase(299);   // so reading takes ten seconds more
    EXPECT_EQ(change({{"clock", "1"}}), lines{});
    // The formats are those that the camera sent, and the offset is negative because it counts
    // west.
    EXPECT_EQ(
        camera.Heard(105),
        "<body><SystemGeneral version=\"1.1\"><timeZone>-7200</timeZone><osdFormat>DMY</osdFormat>"
        "<timeFormat>0</timeFormat><year>2026</year><month>10</month><day>17</day>"
        "<hour>21</hour><minute>42</minute><second>0</second></SystemGeneral></body>");
    // The clock is also written with the ID of Channel::Host.
    EXPECT_EQ(camera.Requests(105)[0].ID & 0xFF, 250U);
}

}  // namespace
}  // namespace tarnwel::reolink::protocol
