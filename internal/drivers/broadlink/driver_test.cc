/*
 * Runs the driver's commands, card, switches and polls against a blaster in memory. The fixture
 * replaces the network's Dial, so requests end in fakeBlaster::Exchange, which opens and seals
 * packets with the same code as the client. Answers queued before an action shape the replies, and
 * what arrived is read back afterwards as text. Time stands still until a test advances
 * home.Clock, so code that waits on a timer needs another thread to move it on.
 */
#include "internal/drivers/broadlink/driver.h"

#include <gtest/gtest.h>

#include <deque>

#include "base/thread.h"
#include "internal/drivers/broadlink/device.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"
#include "tests/kit/octets.h"

namespace tarnwel::broadlink {
namespace {

using namespace std::chrono_literals;
using kit::FromHex;
using kit::Show;

const std::string restart = "\nrestart tarnwel-server -bridge to show it in Home\n";

// An RM4 named Den, which accepts commands only within its session.
class fakeBlaster {
public:
    // Sets the answers to the next commands: a payload in hexadecimal digits, an error code, or
    // "lost". After these it answers without data.
    void Answer(std::deque<std::string> next) {
        // Commands and switches may call Exchange from other threads, so the queue and the record
        // are touched only under the mutex.
        const MutexLock lock(mutex);
        answers = std::move(next);
    }

    // What it got since the last call: "auth", and each command's payload without trailing zeros.
    std::string Heard() {
        const MutexLock lock(mutex);
        return ListText(std::exchange(heard, {}));
    }

    Result<Bytes> Exchange(ByteView request) {
        const MutexLock lock(mutex);
        // A hello has 48 octets, fewer than the 56 of a sealed packet's header, so its size tells
        // it apart.
        if (request.size() == 48) return hello();
        if (request[0x26] == 0x65) {
            heard.emplace_back("auth");
            // The handshake hands out session number 7 and the session's key. It is sealed with
            // the default cipher because the client doesn't know that key yet.
            return Seal({}, FromHex("07000000" + Hex(session.Key)), DefaultCipher().value());
        }
        // Fails if the client doesn't take over the number that the handshake gave it.
        EXPECT_EQ(ReadLittle<uint32_t>(request.subspan(0x30)), 7);
        auto payload = Open(request, session).value();
        while (payload.back() == 0) payload.pop_back();
        // The payload's own last zeros go with the padding: 0400 03000000 is recorded as 040003.
        // The command is recorded before its answer is chosen, so a "lost" one counts as heard.
        heard.push_back(Hex(payload));

        // Length 4 covers only the verb, so an RM4 client finds no data after it.
        if (answers.empty()) answers.emplace_back("0400 00000000");
        const auto answer = answers.front();
        answers.pop_front();
        if (answer == "lost") return ErrTimeout;
        if (!answer.starts_with('-')) return Seal({}, FromHex(answer), session);
        // The error code belongs at 0x22. Filling up to 56 octets gives Open the whole header it
        // demands before it reads the code.
        Bytes refusal(0x22);
        AppendLittle(refusal, static_cast<int16_t>(std::stoi(answer)));
        refusal.resize(56);
        return refusal;
    }

    bool Locked = false;

private:
    // The type starts at 0x34, the reversed hardware address at 0x3a and the name at 0x40. The
    // lock octet is the last, at 0x7f.
    Bytes hello() const {
        Bytes answer(0x34);
        Append(answer, FromHex("0b52 00000000 030201a7df24 44656e"));
        answer.resize(0x7f);
        answer.push_back(Locked ? 1 : 0);
        return answer;
    }

    const Cipher session{.Key = Bytes(16, 0x42), .IV = DefaultCipher().value().IV};
    Mutex mutex;
    std::deque<std::string> answers GUARDED_BY(mutex);
    std::vector<std::string> heard GUARDED_BY(mutex);
};

class Broadlink : public testing::Test {
protected:
    Broadlink() {
        home.World.Shared.Of<Network>()->Dial = [this](const std::string&) {
            return [this](const Context&, ByteView request) { return blaster.Exchange(request); };
        };
    }

    // Each call makes a client without a session, so its first command is preceded by "auth".
    Client client(const Config& config) { return NewClient(home.World, config).value(); }
    std::string savedCodes() { return json::Encode(Accounts.Load(home.World).value()[0].Codes); }

    // Runs "learn" while this many seconds pass.
    std::string learn(int seconds, std::vector<std::string> words) {
        std::string said;
        Thread command("learn", [&] { said = home.Run(words); });
        for (int i = 0; i < seconds; i++) {
            // Waits until the command has set its timer. Advancing earlier would move the clock
            // before the timer exists, and the command would then wait for a second that never
            // comes.
            home.Clock.AwaitTimer(1s);
            home.Clock.Advance(1s);
        }
        command.Join();
        return said;
    }

    // Declared before home, and so destroyed after it, because the Dial installed in home calls
    // it.
    fakeBlaster blaster;
    kit::DriverHome home{Driver()};
    const Context context = Context::Root(home.Clock);
    Config den{.MAC = "24DFA7010203", .IP = "10.0.0.7", .Type = 0x520b, .Name = "Den"};
};

TEST(Code, HexIsTriedBeforeBase64) {
    // "26Ab" is valid base64 too, so the first case fixes the order. "JgA=" decodes to 26 00, and
    // without its padding it is refused.
    const std::pair<const char*, const char*> cases[] = {
        {" 26Ab\n", "26ab"},
        {"JgA=", "2600"},
        {"JgA", "broadlink: a code is hex or base64"},
        {" ", "broadlink: empty code"},
    };
    for (const auto& [text, want] : cases) EXPECT_EQ(Show(ParseCode(text)), want);
}

TEST_F(Broadlink, OnlySomeFailuresEndTheSession) {
    // "0300" is a malformed answer: its length ends at octet 5, inside the verb. Like -5 it fails
    // the command but keeps the session, so the next code goes out without "auth".
    const std::pair<const char*, bool> cases[] = {{"-1", true},   {"-2", true},  {"-7", true},
                                                  {"lost", true}, {"-5", false}, {"0300", false}};
    for (const auto& [answer, ends] : cases) {
        auto remote = client(den);
        blaster.Answer({answer});
        EXPECT_FALSE(remote.SendCode(context, FromHex("26")));
        EXPECT_TRUE(remote.SendCode(context, FromHex("27")));
        EXPECT_EQ(blaster.Heard(),
                  Format("[auth 05000200000026 {}05000200000027]", ends ? "auth " : ""))
            << answer;
    }
}

TEST_F(Broadlink, ACodeIsSentAfterAPowerCut) {
    auto remote = client(den);
    EXPECT_TRUE(remote.SendCode(context, FromHex("26")));
    // This session comes from an earlier command, so -7 leads to a new handshake and the same code
    // again. The test above shows that a command that has just signed in fails instead.
    blaster.Answer({"-7"});
    EXPECT_TRUE(remote.SendCode(context, FromHex("27")));
    EXPECT_EQ(blaster.Heard(), "[auth 05000200000026 05000200000027 auth 05000200000027]");
}

TEST_F(Broadlink, Sensors) {
    // The older type has a signed whole degree and tenths: ff05 is -1 + 0.5 = -0.5. The RM4 has
    // hundredths and adds humidity: fb19 is -5 + 0.25 = -4.75, and c832 is 200 + 0.5. Humidity -1
    // here means none was read. The last answer holds three octets of data where four are needed.
    const std::tuple<uint16_t, const char*, const char*> cases[] = {
        {0x2737, "01000000 1505", "21.5 -1"},
        {0x2737, "01000000 ff05", "-0.5 -1"},
        {0x520b, "0800 24000000 fb19 c832", "-4.75 200.5"},
        {0x520b, "0700 24000000 1519 32", "broadlink: short sensor answer"},
    };
    for (const auto& [type, answer, want] : cases) {
        blaster.Answer({answer});
        const auto read = client({.Type = type}).Sensors(context);
        EXPECT_EQ(read ? Show(read->Celsius) + ' ' + Show(read->Humidity.value_or(-1))
                       : read.error().Text(),
                  want);
    }
    EXPECT_EQ(blaster.Heard(), "[auth 01 auth 01 auth 040024 auth 040024]");
}

TEST_F(Broadlink, AddingAgainKeepsCodesAndSensors) {
    EXPECT_EQ(home.Run({"add", "-ip=den.local"}),
              "error: \"den.local\" isn't an IP address like 192.168.1.20");
    blaster.Locked = true;
    EXPECT_EQ(home.Run({"add", "-ip=10.0.0.7"}),
              "error: couldn't reach a Broadlink device at 10.0.0.7: broadlink: the device is "
              "locked; unlock it in the Broadlink app's device settings");
    EXPECT_EQ(home.AccountsText(), "");

    blaster.Locked = false;
    EXPECT_EQ(home.Run({"add", "-ip= 10.0.0.7", "-name=Attic", "-sensors"}),
              "saved Attic (24dfa7010203, type 520b)" + restart);
    EXPECT_EQ(home.Run({"code", "-name=TV", "-on=26"}), "saved TV" + restart);
    const auto card = home.Card("broadlink");
    // The hardware address identifies the device, so a new IP updates the saved entry. The name
    // Attic stays although the blaster calls itself Den.
    EXPECT_EQ(kit::CardFlow(card).Submit({{"ip", "10.0.0.8"}}), "found: [Attic]");
    EXPECT_EQ(home.AccountsText(),
              R"({"broadlink":[{"mac":"24dfa7010203","ip":"10.0.0.8","type":21003,"name":"Attic",)"
              R"("sensors":true,"codes":[{"name":"TV","on":"26"}]}]})");
    EXPECT_TRUE(card.Status().starts_with("Already set up: 1 device added. "));
    discover::Ours ours;
    home.Row.Linked(home.Accounts(), ours);
    EXPECT_TRUE(ours.Devices.contains("24:df:a7:01:02:03")) << "offered again";

    // Leaving out -sensors keeps the saved choice; only an explicit false turns it off.
    home.Run({"add", "-ip=10.0.0.8"});
    EXPECT_TRUE(Accounts.Load(home.World).value()[0].Sensors);
    home.Run({"add", "-ip=10.0.0.8", "-sensors=false"});
    EXPECT_FALSE(Accounts.Load(home.World).value()[0].Sensors);
}

TEST_F(Broadlink, TheCardPromisesNothingInHomeBeforeThereIsACode) {
    const auto said = kit::CardFlow(home.Card("broadlink")).Submit({{"ip", "10.0.0.7"}});
    EXPECT_NE(said.find("tarnwel-server broadlink learn"), std::string::npos) << said;
    EXPECT_NE(said.find("headline: Den is saved."), std::string::npos) << said;
}

TEST_F(Broadlink, EnteringCodes) {
    home.SetAccounts(R"({"broadlink":[{"mac":"aa","ip":"::a","name":"Den"},{"mac":"bb"}]})");
    // The cases share one store and run in order. A device is found by name or hardware address in
    // either case, but "::A" doesn't find "::a". Saving "tv" adds an off code to "TV", keeping its
    // spelling and its on code.
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"code", "-name= ", "-on=26"}, "error: give the switch a name with -name"},
        {{"code", "-name=A"},
         "error: more than one Broadlink device saved; say which with -device"},
        {{"code", "-name=A", "-device=::A"}, "error: no saved Broadlink device \"::A\""},
        {{"code", "-name=A", "-device=::a"},
         "error: give the code with -on (and -off-code for an on/off pair)"},
        {{"code", "-name=A", "-device=AA", "-on=26", "-off-code=?"},
         "error: broadlink: a code is hex or base64"},
        {{"code", "-name=TV", "-device=DEN", "-on= JgA= "}, "saved TV" + restart},
        {{"code", "-name=tv", "-device=DEN", "-off-code=27"}, "saved tv" + restart},
        {{"list"}, "Den  ::a  aa\n  TV (on/off)\nBroadlink    bb\n"},
    };
    for (const auto& [words, want] : cases) EXPECT_EQ(home.Run(words), want);
    EXPECT_EQ(savedCodes(), R"([{"name":"TV","on":"JgA=","off":"27"}])");
}

TEST_F(Broadlink, LearningWaitsThroughRefusals) {
    home.SetAccounts(Format(R"({{"broadlink":[{}]}})", json::Encode(den)));
    const std::string prompt = "point the remote at Den and press the button\n";

    // The first answer accepts learning mode. The next three, -5, no data and -5, all mean that no
    // code has come yet, and the last brings 26ab. That makes four fetches a second apart, hence
    // learn(4).
    blaster.Answer({"0400 03000000", "-5", "0400 04000000", "-5", "0600 04000000 26ab"});
    EXPECT_EQ(learn(4, {"learn", "-name=TV", "-off"}), prompt + "saved TV's off code" + restart);
    EXPECT_EQ(blaster.Heard(), "[auth 040003 040004 040004 040004 040004]");

    // Unlike -5, a lost answer ends the command at the first fetch.
    blaster.Answer({"0400 03000000", "lost"});
    EXPECT_EQ(learn(1, {"learn", "-name=TV"}), prompt + "error: time limit exceeded");
    EXPECT_EQ(learn(0, {"learn", "-name=TV", "-wait=0s"}),
              prompt +
                  "error: broadlink: no code heard; point the remote at the blaster and press the "
                  "button");
    // The two failed attempts at an on code left the saved off code alone.
    EXPECT_EQ(savedCodes(), R"([{"name":"TV","on":"","off":"26ab"}])");
}

TEST_F(Broadlink, Switches) {
    // "Half" lacks its on code and "Bad" has an unreadable off code, so both are left out
    // entirely. Mute, a button, and Fan, an on/off pair, remain.
    den.Codes = {{"Mute", "26"}, {"Half", "", "27"}, {"Bad", "26", "?"}, {"Fan", "28", "29"}};
    home.SetAccounts(Format(R"({{"broadlink":[{},{{"mac":"bb"}}]}})", json::Encode(den)));
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_EQ(home.Log.Take(),
              "broadlink 24dfa7010203: code \"Half\": broadlink: empty code\n"
              "broadlink 24dfa7010203: code \"Bad\" off: broadlink: a code is hex or base64\n"
              "broadlink: bb has no codes yet; teach one with broadlink learn\n");
    ASSERT_EQ(home.Running.Accessories.size(), 2);
    const auto& button = *home.Running.Accessories[0];
    const auto& pair = *home.Running.Accessories[1];
    EXPECT_EQ(button.AID, home.IDs.AID("broadlink:24dfa7010203:code:Mute"));

    // All codes of a scene are sent while the button is still down.
    EXPECT_EQ(kit::WriteCharacteristic(button, 18, false), "ok");
    EXPECT_EQ(kit::WriteCharacteristic(button, 18, true), "ok");
    for (int i = 0; i < 30; i++) EXPECT_EQ(kit::WriteCharacteristic(pair, 18, i > 0), "ok");
    std::string heard;
    EXPECT_TRUE(kit::Eventually([&] {
        // Heard empties the record, so the pieces are collected over the retries. The 5 counted is
        // the one in the length 0500; the codes and "auth" have none.
        heard += blaster.Heard();
        return std::ranges::count(heard, '5') == 31;  // each command has one
    })) << heard;
    home.Clock.AwaitTimer(1s);
    EXPECT_EQ(kit::ValuesText(button), "18=true");
    home.Clock.Advance(1s);
    // The button falls back after a second, while the pair keeps the last value written.
    EXPECT_EQ(kit::ValuesText(button) + ' ' + kit::ValuesText(pair), "18=false 18=true");

    blaster.Answer({"-5"});
    // The write still reports "ok"; the failed send shows up only in the log.
    EXPECT_EQ(kit::WriteCharacteristic(pair, 18, false), "ok");
    ASSERT_TRUE(home.Log.Await("send \"Fan off\": broadlink: the device answered error -5"));
}

TEST_F(Broadlink, DownFromTheThirdMissedPoll) {
    den.Sensors = true;
    Device device(home.Clock, client(den), den, home.IDs, home.Log.Print());
    health::Registry registry(context, home.Log.Print());
    auto& health = registry.Add("broadlink", "Den", device.Accessories());
    // 1532 is 21 + 50/100 degrees, and 2800 is 40 %. Two misses change nothing; the third marks
    // the accessory unreachable and sets 19 and 35 to 1, while the last readings stay. One good
    // answer clears it all.
    const std::pair<const char*, const char*> polls[] = {
        {"0800 24000000 1532 2800", "18=21.5 19=0 34=40 35=0"},
        {"lost", "18=21.5 19=0 34=40 35=0"},
        {"lost", "18=21.5 19=0 34=40 35=0"},
        {"lost", "unreachable 18=21.5 19=1 34=40 35=1"},
        {"lost", "unreachable 18=21.5 19=1 34=40 35=1"},
        {"0800 24000000 1600 6532", "18=22 19=0 34=40 35=0"},  // 101.5 % is no valid humidity
    };
    for (const auto& [answer, want] : polls) {
        blaster.Answer({answer});
        device.Poll(context, health.Reporter());
        EXPECT_EQ(kit::ValuesText(*device.Accessories().at(0)), want);
    }
    // The fourth miss adds no line: an outage is logged once when it starts and once when it ends.
    EXPECT_EQ(home.Log.Text(),
              "Den: 3 polls failed; No Response in Home until it answers: time limit exceeded\n"
              "Den: answering again\n");
}

}  // namespace
}  // namespace tarnwel::broadlink
