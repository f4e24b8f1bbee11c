#include "homekit/hap/store.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "homekit/hap/setup_payload.h"
#include "platform/files/files.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::hap {
namespace {

pair::Pairing controller(const std::string& id, uint8_t key = 1) {
    pair::Pairing pairing{id, {}, true};
    pairing.PublicKey.fill(key);
    return pairing;
}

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
        const auto store = *FileStore::Open(path, clock);
        id = store->AccessoryID();
        EXPECT_EQ(id.size(), 17U);
        EXPECT_NE(folder.Read("hap.json").find("\"pairings\": null,\n  \"config\": 0"),
                  std::string::npos);
        EXPECT_EQ(kit::Show(store->ConfigNumber("a")), "1");
        EXPECT_EQ(kit::Show(store->ConfigNumber("a")), "1");
        EXPECT_EQ(kit::Show(store->ConfigNumber("b")), "2");
        for (int i = 0; i < 16; i++) {
            ASSERT_TRUE(store->AddPairing(controller(Format("{}", i))));
        }
        ASSERT_TRUE(store->AddPairing(controller("3", 7))) << "in its old place";
        EXPECT_EQ(kit::Show(store->AddPairing(controller("new"))), "hap: too many pairings");
        for (int i = 4; i < 16; i++) ASSERT_TRUE(store->RemovePairing(Format("{}", i)));
    }
    const auto store = *FileStore::Open(path, clock);
    EXPECT_EQ(store->AccessoryID(), id);
    EXPECT_EQ(ids(*store), "[0 1 2 3]");
    EXPECT_EQ(store->Pairing("3")->PublicKey[0], 7);
    EXPECT_EQ(kit::Show(store->ConfigNumber("b")), "2");
}

TEST(FileStore, RefusesFilesWithoutIdentity) {
    const kit::TemporaryFolder folder;
    kit::FakeClock clock;
    const std::string path = folder / "hap.json";
    const struct {
        const char* text;
        const char* want;
    } cases[] = {
        {R"({"id":"00:00:00:00:00:0","seed":"AAAA"})", ": no accessory identity"},
        {"{", ": json: "},
    };
    for (const auto& c : cases) {
        folder.Write("hap.json", c.text);
        const auto store = FileStore::Open(path, clock);
        ASSERT_FALSE(store);
        EXPECT_EQ(store.error().Text().find(path + c.want), 0U) << store.error();
    }
}

// What can't be written: a folder stands where the file shall go.
class Unwritable {
public:
    explicit Unwritable(const std::string& path) : path(path) {
        EXPECT_TRUE(files::Remove(path));
        EXPECT_TRUE(files::MakeFolders(path + "/in the way"));
    }
    void Mend() const { EXPECT_TRUE(files::RemoveTree(path)); }

private:
    const std::string path;
};

TEST(FileStore, FailedSaves) {
    const kit::TemporaryFolder folder;
    kit::FakeClock clock;
    const auto store = *FileStore::Open(folder / "hap.json", clock);
    ASSERT_TRUE(store->AddPairing(controller("old")));
    const Unwritable file(folder / "hap.json");
    EXPECT_FALSE(store->AddPairing(controller("new")));
    EXPECT_FALSE(store->AddPairing(controller("old", 9)));
    EXPECT_EQ(store->Pairing("old")->PublicKey[0], 1) << "as before, so the next try can succeed";
    EXPECT_FALSE(store->ConfigNumber("a"));

    EXPECT_FALSE(store->RemovePairing("old"));
    EXPECT_EQ(ids(*store), "[]") << "gone all the same";
    EXPECT_FALSE(store->RemovePairing("old")) << "until it is saved";
    file.Mend();
    while (!files::Exists(folder / "hap.json")) clock.Advance(std::chrono::minutes(1));
    EXPECT_TRUE(store->RemovePairing("old"));
}

TEST(SetupPayload, Codes) {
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
