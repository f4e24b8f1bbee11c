/*
 * Plays the camera's side of the exchange from fixed octets and compares what is written with
 * known frames. The Provision tests go through provision(), whose link hands out scripted
 * notifications and whose fake clock makes the timeouts pass without waiting. The Send test puts a
 * fake BlueZ under SendOver and checks which camera is contacted, and when. Random octets, keys
 * and nonce are fixed, so the encrypted frames are the same in each run.
 */
#include "internal/drivers/reolink/bluetooth/send.h"

#include <gtest/gtest.h>

#include "platform/crypto/cipher.h"
#include "tests/kit/bluez.h"
#include "tests/kit/octets.h"
#include "tests/kit/random.h"

namespace tarnwel::reolink::bluetooth {
namespace {

using namespace std::chrono_literals;
using kit::FromHex;

// Calculated with Node's crypto: our scalar and random octets are all 0x11, the camera's scalar is
// all 0x22, and its nonce is "nonce".
const std::string ourKey =
    "040217e617f0b6443928278f96999e69a23a4f2c152bdf6d6cdf66e5b80282d4ed"
    "194a7debcb97712d2dda3ca85aa8765a56f45fc758599652f2897c65306e5794";
const std::string cameraKey =
    "04d65a93977caa3d1b081852ff57a79e465f1660577304baead505dd3a48589cf3"
    "50185e895372df6221ea3a137557e473fddb6755f05bd507c3c533fce9c91285";
// This key and IV belong to the values above. A change to the nonce, the random octets or either
// scalar needs new ones.
const Bytes key = FromHex("5a424d38b87aeabf9d3c2ed9c4323179");
const Bytes iv = FromHex("09fc8cfbee6a968816514a0b80dc51bc");

const BLEWiFi wifi{.SSID = "A&B <x>", .Password = "secret123", .Country = "DE"};

// Takes hex, so two digits are one octet. The length is written as a single octet and three zeros,
// which holds for contents below 256 octets: 65 octets give 41000000.
std::string withLength(const std::string& hex) {
    return Format("{:02x}000000", hex.size() / 2) + hex;
}

// Builds a JSON record of type 100001, encrypts it with its header and puts the frame's length in
// front in the clear. Used for the camera's answers and for the command we expect.
std::string sealed(std::string_view json) {
    const auto record = FromHex("a1860100" + withLength(Hex(AsBytes(json))));
    return withLength(Hex(*crypto::EncryptCfb(key, iv, record)));
}

// Sends the nonce and the key in separate frames, so the code has to wait for the second. A test
// can pass a point that isn't on the curve.
std::string handshake(const std::string& point = cameraKey) {
    return withLength("02000000" + withLength(Hex(AsBytes("nonce")))) +
           withLength("03000000" + withLength(point));
}

// Runs SendWiFi with a camera that sends `said` in pieces of three octets and then falls silent.
std::string provision(const std::string& said, std::vector<std::string>& written,
                      Duration limit = 2min) {
    kit::FakeClock clock;
    kit::ScriptedRandom random({0x11});
    size_t given = 0;
    const BLELink link{
        .Read = [&](const Context& context) -> Result<Bytes> {
            // Six hex digits are three octets, so even a frame's length of four octets is split
            // between two notifications.
            if (given < said.size())
                return FromHex(said.substr(std::exchange(given, given + 6), 6));
            while (!context.Ended()) clock.Advance(1s);
            return context.Cause();
        },
        .Write =
            [&](const Context&, ByteView frame) {
                written.push_back(Hex(frame));
                return Result<void>();
            },
    };
    return kit::Show(SendWiFi(Scope(Context::Root(clock), limit), link, wifi, random));
}

TEST(Provision, SendsTheKnownFrames) {
    std::vector<std::string> written;
    // Two frames to be skipped before the answer: a version in the clear, and seven octets that
    // hold no complete record once decrypted.
    const auto passedOver = withLength("010000000400000001000000") + withLength("01020304050607");
    EXPECT_EQ(provision(handshake() + passedOver + sealed(R"({"data":{"code":0}})"), written),
              "ok");
    // The second frame has 0x91 = 145 octets: 8 + 64 for the random octets and 8 + 65 for the
    // public key.
    const std::vector<std::string> want{
        "18000000010000000400000001000000060000000400000017000000",
        "910000000400000040000000" + std::string(128, '1') + "0500000041000000" + ourKey,
        sealed(R"({"cmd":4,"id":1,"data":{"s":"A&B <x>","p":"secret123","c":"DE"}})"),
    };
    EXPECT_EQ(written, want);
}

TEST(Provision, Failures) {
    const struct {
        std::string said;
        const char* want;
        // How far the exchange got: 1 means that only the version went out, 3 that the camera was
        // sent the Wi-Fi.
        size_t frames;
        Duration limit = 2min;
    } cases[] = {
        {"",
         "reolink: the camera didn't answer over Bluetooth; it may already be talking to a phone",
         1},
        {"01000100", "reolink: the camera sent an oversized message over Bluetooth", 1},
        {handshake("04" + std::string(128, '1')),
         "reolink: the camera's key: crypto: not a point of the curve", 1},
        {handshake(), "reolink: the camera didn't answer over Bluetooth after taking the Wi-Fi", 3},
        {handshake(), "time limit exceeded", 3, 39s},
        {handshake() + sealed(R"({"data":{"result":0}})"),
         "reolink: the camera's Bluetooth answer didn't make sense", 3},
        {handshake() + sealed(R"({"data":{"code":0,"result":3}})"),
         "reolink: the camera couldn't join the Wi-Fi (code 0, result 3)", 3},
    };
    // The two cases with a bare handshake differ in the limit alone. At 2 minutes the reply wait
    // of 40 s runs out first and gives ErrNoReply; at 39 s the caller's limit does, and its own
    // error must come through.
    for (const auto& c : cases) {
        std::vector<std::string> written;
        EXPECT_EQ(provision(c.said, written, c.limit), c.want);
        EXPECT_EQ(written.size(), c.frames) << c.want;
    }
}

TEST(Provision, ChecksTheWiFi) {
    // The first case sits exactly on both limits, 32 and 64 octets.
    const std::pair<BLEWiFi, const char*> cases[] = {
        {{std::string(32, 's'), std::string(64, 'p'), "US"}, "ok"},
        {{"", "", "US"}, "the Wi-Fi name needs 1 to 32 characters"},
        {{"s", std::string(65, 'p'), "US"}, "that Wi-Fi password is too long for the camera"},
        {{"s", "", "us"}, "the country is two capital letters, such as US"},
    };
    for (const auto& [given, want] : cases) EXPECT_EQ(kit::Show(CheckBLEWiFi(given)), want);
}

TEST(Send, GoesToTheRightCameraOrToNone) {
    const std::string uid = "95270000ABCDEFGH";
    const std::string ours = "Reolink_d32nTppG9Jym4aTC";
    const struct {
        std::string uid;
        std::vector<std::string> heard;
        std::string want;  // the contacted camera and the second, or a part of the advice
    } cases[] = {
        {uid, {"Reolink_a", ours}, ours + " at 1"},
        {"", {"Watch", "Reolink_a"}, "Reolink_a at 9"},
        {uid, {"Reolink_a"}, "(Reolink_a) and none is the one with this UID"},
        {"",
         {"Reolink_a", "Reolink_b"},
         "2 Reolink cameras are waiting over Bluetooth (Reolink_a, "},
        {uid, {"Watch"}, "The helper can't hear the camera over Bluetooth."},
    };
    for (const auto& c : cases) {
        kit::FakeClock clock;
        const auto began = clock.Now().Mono;
        auto daemon = std::make_unique<kit::FakeBlueZ>(clock);
        std::map<std::string, std::string> names;
        for (const auto& name : c.heard) {
            names[daemon->PutDevice("/org/bluez/hci0/" + name, name,
                                    "3d24bfff-0bcb-08bd-e5fc-0647025b2dce",
                                    "0000aaaa-0000-1000-8000-00805f9b34fb")] = name;
        }
        // Refuses the first write with the camera's name and the seconds since the start. That is
        // why every case ends in an error, and Problem's last text carries these words to the
        // comparison.
        daemon->On["WriteValue"] = [&](const std::string& path, const dbus::List& arguments) {
            // The MTU is the last record of the first frame. 0xb9 is 185, the fake link's value,
            // and not the default of 23.
            EXPECT_TRUE(Hex(arguments.at(0).Or(Bytes{})).ends_with("b9000000"));  // the MTU
            EXPECT_EQ(arguments.at(1)["type"].Text(), "request");
            return Errorf("{} at {}", names[path], (clock.Now().Mono - began) / 1s);
        };
        bluez::Client client(std::move(daemon));
        client.Poll = {};
        const auto sent = SendOver(Context::Root(clock), client, c.uid, wifi);
        ASSERT_FALSE(sent);
        const auto advice = Problem(sent.error()).Text();
        EXPECT_NE(advice.find(c.want), std::string::npos) << advice;
    }
}

}  // namespace
}  // namespace tarnwel::reolink::bluetooth
