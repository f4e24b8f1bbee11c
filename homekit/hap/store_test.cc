/*
 * Runs file stores against real files in temporary folders, and makes their saves stall or fail to
 * see what callers, readers and a restart then get. A restart is a second OpenFileStore on the
 * same path, so what it shows can only have come from the disk. A replaced fsync holds a save for
 * as long as a test wants, an obstacle makes the file unwritable, and a fake clock triggers the
 * retry that is due each minute. The last test checks the setup codes and the QR text.
 */
#include "homekit/hap/store.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/thread.h"
#include "tests/homekit/unwritable.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

// These tests can stop the disk.
namespace {
// While true, a save stays inside fsync. Atomic, as the test and the saving thread both use it.
std::atomic<bool> diskStands = false;
// True from the start of an fsync until the disk is released, so a test can tell that a save is
// under way.
std::atomic<bool> diskIsAwaited = false;
}  // namespace

// Declared by hand for the replacement below, which can't call fsync without calling itself for
// ever.
extern "C" int fdatasync(int file);
// Takes the place of the C library's function in this program. The C linkage gives it the name
// that callers of fsync link to.
extern "C" int fsync(int file) {
    // Set before the wait: whoever sees it knows that the save has reached the disk.
    diskIsAwaited = true;
    while (diskStands) std::this_thread::yield();
    diskIsAwaited = false;
    return fdatasync(file);
}

namespace tarnwel::hap {
namespace {

using namespace std::chrono_literals;

// An admin whose key is one octet repeated, so PublicKey[0] is enough to tell an old key from a
// new one.
pair::Pairing controller(const std::string& id, uint8_t key = 1) {
    pair::Pairing pairing{id, {}, true};
    pairing.PublicKey.fill(key);
    return pairing;
}

// The ids in the store's own order, such as "[0 1 2 3]", so that tests also notice a moved
// pairing.
std::string ids(const Store& store) {
    std::vector<std::string> all;
    for (const auto& pairing : store.Pairings()) all.push_back(pairing.ID);
    return ListText(all);
}

TEST(FileStore, KeepsIdentityPairingsAndNumber) {
    const kit::TemporaryFolder folder;
    kit::FakeClock clock;
    const std::string path = folder / "hap.json";
    std::string id;
    {
        const auto store = *OpenFileStore(path, clock);
        id = store->AccessoryID();
        // Six pairs of hex digits and five colons: 6 * 2 + 5 = 17.
        EXPECT_EQ(id.size(), 17U);
        EXPECT_EQ(kit::Show(store->ConfigNumber("a")), "1");
        // The first number creates the file. Pairings are null until one was added.
        EXPECT_NE(folder.Read("hap.json").find("\"pairings\": null,\n  \"config\": 1"),
                  std::string::npos);
        EXPECT_EQ(kit::Show(store->ConfigNumber("a")), "1");
        EXPECT_EQ(kit::Show(store->ConfigNumber("b")), "2");
        // Sixteen pairings are the limit. At the limit a known id can still get a new key, but a
        // new id is refused.
        for (int i = 0; i < 16; i++) {
            ASSERT_TRUE(store->AddPairing(controller(Format("{}", i))));
        }
        ASSERT_TRUE(store->AddPairing(controller("3", 7))) << "in its old place";
        EXPECT_EQ(kit::Show(store->AddPairing(controller("new"))), "hap: too many pairings");
        for (int i = 4; i < 16; i++) ASSERT_TRUE(store->RemovePairings({Format("{}", i)}));
    }
    const auto store = *OpenFileStore(path, clock);
    EXPECT_EQ(store->AccessoryID(), id);
    EXPECT_EQ(ids(*store), "[0 1 2 3]");
    EXPECT_EQ(store->Pairing("3")->PublicKey[0], 7);
    EXPECT_EQ(kit::Show(store->ConfigNumber("b")), "2");
}

TEST(FileStore, ReadersDoNotWaitForTheDisk) {
    const kit::TemporaryFolder folder;
    kit::FakeClock clock;
    const auto store = *OpenFileStore(folder / "hap.json", clock);
    ASSERT_TRUE(store->AddPairing(controller("phone")));
    // Only now, since the save of "phone" above would otherwise wait with nobody to release it.
    diskStands = true;
    const Thread saving("saving", [&] { EXPECT_TRUE(store->AddPairing(controller("tablet"))); });
    // Releases the disk in any case, so that readers which do wait make the test fail instead of
    // hang.
    const Thread limit("limit", [] {
        std::this_thread::sleep_for(500ms);
        diskStands = false;
    });
    while (!diskIsAwaited) std::this_thread::yield();
    // The new pairing must not show before it is saved.
    EXPECT_EQ(ids(*store), "[phone]");
    EXPECT_TRUE(store->Pairing("phone"));
    // Still true only if both reads returned before the disk was released.
    EXPECT_TRUE(diskIsAwaited) << "readers waited for the save";
}

TEST(FileStore, RefusesFilesWithoutIdentity) {
    const kit::TemporaryFolder folder;
    kit::FakeClock clock;
    const std::string path = folder / "hap.json";
    // An id of 16 characters instead of 17, a seed of 3 octets (four base64 digits), and JSON that
    // breaks off.
    const struct {
        const char* text;
        const char* want;
    } cases[] = {
        {R"({"id":"00:00:00:00:00:0","seed":"nWGxne/9WmC6hEr0kuwsxERJxWl7MmkZcDusAxyuf2A="})",
         ": no accessory identity"},
        {R"({"id":"00:00:00:00:00:00","seed":"AAAA"})", ": no accessory identity"},
        {"{", ": json: "},
    };
    for (const auto& c : cases) {
        folder.Write("hap.json", c.text);
        const auto store = OpenFileStore(path, clock);
        ASSERT_FALSE(store);
        EXPECT_EQ(store.error().Text().find(path + c.want), 0U) << store.error();
    }
}

TEST(FileStore, TheFileHasTheExpectedForm) {
    const kit::TemporaryFolder folder;
    kit::FakeClock clock;
    // Doubled braces are literal ones for Format. The pairings go in as raw JSON.
    const auto text = [](const char* pairings, int config, const char* hash) {
        return Format(
            "{{\n  \"id\": \"11:22:33:44:55:66\",\n"
            "  \"seed\": \"nWGxne/9WmC6hEr0kuwsxERJxWl7MmkZcDusAxyuf2A=\",\n"
            "  \"pairings\": {},\n  \"config\": {},\n  \"configHash\": \"{}\"\n}}\n",
            pairings, config, hash);
    };
    folder.Write("hap.json", text("null", 65535, "a"));
    const auto store = *OpenFileStore(folder / "hap.json", clock);
    EXPECT_EQ(Hex(crypto::Ed25519Public(store->PrivateKey())).substr(0, 16), "d70beabea520463b")
        << "the first key of RFC 8032";
    // 65535 is the highest number, so the next one is 1 and not 65536.
    EXPECT_EQ(kit::Show(store->ConfigNumber("b")), "1") << "after the last number";
    // 32 octets of 0xFF are 256 bits: 42 digits "/" of six bits, then 1111 filled up with 00,
    // which is "8", and one "=".
    ASSERT_TRUE(store->AddPairing(controller("phone", 0xFF)));
    EXPECT_EQ(folder.Read("hap.json"),
              text("[\n    {\n      \"id\": \"phone\",\n"
                   "      \"publicKey\": \"//////////////////////////////////////////8=\",\n"
                   "      \"admin\": true\n    }\n  ]",
                   1, "b"));
    ASSERT_TRUE(store->RemovePairings({"phone"}));
    // An emptied list is written as [], not as the null of a store that never had one.
    EXPECT_EQ(folder.Read("hap.json"), text("[]", 1, "b"));
}

// A store with the controller "old". Its file can't be written any more.
class FailingFileStore : public testing::Test {
protected:
    // Both saves must come before the obstacle: they leave number 1 and "old" in the file.
    FailingFileStore() {
        EXPECT_TRUE(store->ConfigNumber("a"));
        EXPECT_TRUE(store->AddPairing(controller("old")));
        obstacle.emplace(folder / "hap.json");
    }

    // Reads the disk through a second store, while the first may still be open.
    std::string afterRestart() { return ids(**OpenFileStore(folder / "hap.json", clock)); }

    // The order matters: the store is built from the folder and the clock, and must be destroyed
    // before them.
    const kit::TemporaryFolder folder;
    kit::FakeClock clock;
    std::shared_ptr<Store> store = *OpenFileStore(folder / "hap.json", clock);
    std::optional<homekit::Unwritable> obstacle;
};

TEST_F(FailingFileStore, StaysAsItWas) {
    EXPECT_FALSE(store->AddPairing(controller("new")));
    // A known id with another key. The failure must bring back key 1, not just the list of ids.
    EXPECT_FALSE(store->AddPairing(controller("old", 9)));
    EXPECT_FALSE(store->ConfigNumber("b"));
    EXPECT_EQ(store->LastConfigNumber(), 1);
    EXPECT_EQ(ids(*store), "[old]");
    EXPECT_EQ(store->Pairing("old")->PublicKey[0], 1);

    obstacle.reset();
    // 2 and not 3, since the failed attempt used up no number.
    EXPECT_EQ(kit::Show(store->ConfigNumber("b")), "2");
    EXPECT_TRUE(store->AddPairing(controller("new")));
    EXPECT_EQ(afterRestart(), "[old new]");
}

TEST_F(FailingFileStore, TriesARemovalEveryMinute) {
    // Unlike a failed addition, a failed removal holds in memory: the controller loses its access
    // at once.
    EXPECT_FALSE(store->RemovePairings({"old"}));
    EXPECT_EQ(ids(*store), "[]") << "gone all the same";
    EXPECT_FALSE(store->RemovePairings({"old"})) << "until it is saved";
    // The timer must be set before the clock moves, or its minute would start at the later time.
    clock.AwaitTimer(1min);
    clock.Advance(1min);
    clock.AwaitTimer(1min);  // it has tried in vain

    obstacle.reset();
    // Nothing is written before the minute is over. Otherwise the check below would prove nothing
    // about the timer.
    ASSERT_EQ(afterRestart(), "[old]");
    clock.Advance(1min);
    // The save happens on another thread in real time, so this polls for up to 3000 * 10 ms = 30
    // s.
    for (int i = 0; i < 3000 && afterRestart() != "[]"; i++) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(afterRestart(), "[]");
    EXPECT_TRUE(store->RemovePairings({"old"}));
}

TEST_F(FailingFileStore, TriesARemovalWithTheNextCall) {
    EXPECT_FALSE(store->RemovePairings({"old"}));
    EXPECT_EQ(kit::Show(store->ConfigNumber("a")), "1") << "no reason not to publish";
    obstacle.reset();
    // The hash is unchanged, so only the pending removal gives this call a reason to write.
    EXPECT_EQ(kit::Show(store->ConfigNumber("a")), "1");
    EXPECT_EQ(afterRestart(), "[]");
}

TEST_F(FailingFileStore, TriesARemovalAtTheEnd) {
    EXPECT_FALSE(store->RemovePairings({"old"}));
    obstacle.reset();
    // Drops the last reference, and with it the store, which makes its final attempt.
    store.reset();
    EXPECT_EQ(afterRestart(), "[]");
}

TEST(SetupPayload, Codes) {
    // The third code has the right length but a misplaced dash. The three after the letter case
    // are well formed but forbidden.
    const struct {
        const char* code;
        bool want;
    } cases[] = {
        {"031-45-154", true},  {"03145154", false},   {"0314-5-154", false}, {"031-45-15a", false},
        {"111-11-111", false}, {"123-45-678", false}, {"876-54-321", false}, {"", false},
    };
    for (const auto& c : cases) EXPECT_EQ(ValidCode(c.code), c.want) << c.code;
    EXPECT_TRUE(ValidCode(NewCode()));
    EXPECT_EQ(NewSetupID().size(), 4U);
    EXPECT_EQ(SetupURI("031-45-154", 2, "7OSX"), "X-HM://0023ISYWY7OSX");
}

}  // namespace
}  // namespace tarnwel::hap
