/*
 * Runs the whole server inside the test process, on a temporary folder, and checks what its starts
 * and refusals leave there. Run parses the arguments, calls serveHome and gives its result as
 * text, "ok" for a run that was stopped by a signal. The folder lasts through one test, so a later
 * run finds the state that an earlier one saved, and the tests compare state.json before and
 * after.
 */
#include "cmd/tarnwel-server/home_server.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>

#include "base/text.h"
#include "cmd/tarnwel-server/state_file.h"
#include "platform/files/files.h"
#include "platform/json/value.h"
#include "platform/mdns/message.h"
#include "platform/net/tcp.h"
#include "platform/net/udp.h"
#include "tests/kit/folder.h"
#include "tests/kit/interface.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

// Starts the whole server until it is ready, and stops it.
struct Server : testing::Test {
    const kit::Interface Eth{"eth0"};
    const kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    SystemClock Clock;
    kit::Log Log;  // of the last run

    void SetUp() override {
        Folder.Write("token", "0123456789abcdef\n");
        // Without its spaces this token has 15 characters, one too few, but with them it has 17.
        // So it is refused only if the length is taken after trimming.
        Folder.Write("short", " 0123456789abcde \n");
    }

    // Gives the result of the run. "@" in the arguments stands for the state directory.
    std::string Run(std::string_view arguments) {
        std::vector<std::string> words = {"-dir", Folder.Path()};
        for (const auto word : Words(arguments)) {
            // Skips "@/", so "@/token" becomes the path of "token" in the folder.
            words.push_back(word.starts_with('@') ? Folder / word.substr(2) : std::string(word));
        }
        Log.Take();
        ui::Logs logs(1, Clock);
        const auto logf = [&](const std::string& line) {
            Log.Print()(line);
            // The server logs this line once all its parts run, when serveHome already catches the
            // signal. A paired server logs "paired" instead, so with a paired state Run would
            // never return.
            if (line.starts_with("ready to pair")) std::raise(SIGTERM);
        };
        // The result of parse is used unchecked, so a test may only pass arguments that parse.
        return kit::Show(serveHome(Context::Root(Clock), **parse(words, {}), logs, logf));
    }

    // The listing may count its own descriptor too, so only the difference between two counts
    // means something.
    static size_t OpenFiles() { return files::List("/proc/self/fd")->size(); }
};

TEST_F(Server, LeavesNothingBehindHoweverItEnds) {
    // Holds the port for the whole test, so that the second run is refused.
    const auto taken = *net::TcpListener::Listen({net::Address::Loopback4(), 8741});
    const std::string all = "-weather 1 -ntfy http://127.0.0.1:9/topic -api-token-file @/token ";
    ASSERT_EQ(Run(all + "-api 127.0.0.1:8740"), "ok") << Log.Text();
    // Counted after a complete run, so that what the process opens once and keeps isn't taken for
    // a leak.
    const size_t open = OpenFiles();

    EXPECT_EQ(Run(all + "-api 127.0.0.1:8741"), "127.0.0.1:8741: address already in use");
    EXPECT_EQ(OpenFiles(), open);
    EXPECT_EQ(Run(all + "-api 127.0.0.1:8740 -name Attic -timers 2"), "ok");
    EXPECT_EQ(OpenFiles(), open);
    EXPECT_TRUE(Log.Text().starts_with("settings API on 127.0.0.1:8740\n")) << Log.Text();
    EXPECT_NE(Log.Text().find(
                  "\nAttic 1.0.359: 2 timers, 8 alerts, 4 date ranges\nready to pair on eth0 ["),
              std::string::npos)
        << Log.Text();
    // Of the three runs the second was refused when webAccess::Open wanted the API port, before
    // matterSide::Open got its turn. That leaves two.
    EXPECT_EQ(loadState(Folder / "state.json")->RebootCount, 2) << "a refused start doesn't count";
}

TEST_F(Server, ResetsNothingWhenItCannotStart) {
    // The file is compared as text, so even saving the same state again in another form would fail
    // the test.
    const std::string state = R"({"NextIndex":7})";
    Folder.Write("state.json", state);
    const std::string missing = "open " + Folder / "none" + ": no such file or directory";
    const auto taken = *net::TcpListener::Listen({net::Address::Loopback4(), 8741});
    const struct {
        const char* arguments;
        std::string want;
    } cases[] = {
        {"-api :8740 -api-token-file @/short", "the API token must be at least 16 characters"},
        {"-api :8740 -api-token-file @/none", missing},
        {"-ntfy http://127.0.0.1:9/topic -ntfy-token-file @/none", missing},
        {"-iface eth7", "no such network interface: eth7"},
        {"-ui 127.0.0.1:8741", "-ui: 127.0.0.1:8741: address already in use"},
        {"-api 127.0.0.1:8741 -api-token-file @/token", "127.0.0.1:8741: address already in use"},
    };
    // These starts fail in steps that serve takes before matterSide::Open, which does the reset.
    // Moving a check behind it would lose the homes of a server that then doesn't start.
    for (const auto& c : cases) {
        EXPECT_EQ(Run(std::string("-reset ") + c.arguments), c.want);
        EXPECT_EQ(Folder.Read("state.json"), state) << c.arguments;
    }
    {
        // Holds the mDNS port for both families, so the responder can't listen. This failure comes
        // from within matterSide::Open, so there too the reset has to wait. The block frees the
        // port for the last run.
        const auto deaf = net::UdpSocket::Open(
            {.Bind = {net::Address::Any6(), mdns::Port}, .BothFamilies = true});
        ASSERT_TRUE(deaf);
        EXPECT_EQ(Run("-reset"), "mdns: could not listen on IPv4 or IPv6");
        EXPECT_EQ(Folder.Read("state.json"), state);
    }
    // Shows that the same state does get reset once nothing refuses the start.
    EXPECT_EQ(Run("-reset"), "ok");
    EXPECT_EQ(Folder.Read("state.json").find("NextIndex"), std::string::npos);
}

// As a line of the service's options, -reset would otherwise act at every start.
TEST_F(Server, ResetsOnceForEachCommandLine) {
    // Plants NextIndex in the saved state, runs the server and tells whether the entry survived.
    // The rest of the file stays as the last run left it.
    const auto keeps = [&](std::string_view arguments) {
        auto state = json::Parse(Folder.Read("state.json")).value();
        state.Set("NextIndex", 7);
        Folder.Write("state.json", json::Encode(state));
        EXPECT_EQ(Run(arguments), "ok");
        return Folder.Read("state.json").find("\"NextIndex\"") != std::string::npos;
    };
    // The lambda parses the file before the first run, so there must be one.
    Folder.Write("state.json", "{}");
    EXPECT_FALSE(keeps("-reset"));
    EXPECT_TRUE(keeps("-reset"));
    // This run doesn't make the server forget the reset, as the plain -reset in the next line
    // still keeps the state.
    EXPECT_TRUE(keeps("-reset -reset=false")) << "a restart by itself";
    EXPECT_TRUE(keeps("-reset"));
    EXPECT_FALSE(keeps("-reset -timers 2"));
    // A run without -reset ends the memory of the last one, so the same line as before resets
    // again below.
    EXPECT_TRUE(keeps("-timers 2"));
    EXPECT_FALSE(keeps("-reset -timers 2"));
}

// Nobody could learn the setup code of such a helper.
TEST_F(Server, StartsOnlyWhereItCanSave) {
    if (std::system(("mount -t tmpfs -o ro none '" + Folder.Path() + "'").c_str()) != 0) {
        GTEST_SKIP() << "needs the superuser";
    }
    const auto said = Run("");
    // Unmounts before the checks, so that the folder is itself again whatever they find.
    EXPECT_EQ(std::system(("umount '" + Folder.Path() + "'").c_str()), 0);
    EXPECT_TRUE(said.starts_with("nothing can be saved in " + Folder.Path() + ": ")) << said;
    EXPECT_NE(said.find("read-only file system"), said.npos) << said;
}

TEST_F(Server, KeepsADamagedState) {
    // This JSON breaks off. The one below is well formed, but its fabric has nothing except an
    // index. Both must stop the start, and -reset must not overwrite the first.
    const std::string damaged = R"({"Fabrics":[)";
    Folder.Write("state.json", damaged);
    const auto unreadable = Run("-reset");
    EXPECT_EQ(Folder.Read("state.json"), damaged);
    Folder.Write("state.json", R"({"Fabrics":[{"Index":1}]})");
    for (const auto& said : {unreadable, Run("")}) {
        EXPECT_TRUE(said.starts_with(Folder / "state.json: ")) << said;
        EXPECT_NE(said.find("or move it away to start without"), said.npos) << said;
    }
}

TEST_F(Server, RemovesLeftoversOfKilledRuns) {
    // The names are a dot, the name of the real file and 16 hex digits. One lies two folders down,
    // so cleaning only the top of the state directory isn't enough.
    const auto leftovers = {".state.json-0123456789abcdef", "bridge/a/.hap.json-0123456789abcdef"};
    for (const char* name : leftovers) Folder.Write(name, "keys");
    ASSERT_EQ(Run(""), "ok");
    for (const char* name : leftovers) EXPECT_FALSE(files::Exists(Folder / name)) << name;
}

TEST_F(Server, KeepsThePageWhenABridgeWasGivenItsPort) {
    Folder.Write("bridge/accounts.json",
                 R"({"virtual":[{"id":"fan","name":"Fan","kind":"switch"}]})");
    Folder.Write("bridge/bridges.json",
                 R"({"bridges":[{"name":"Den","port":8750,"drivers":["virtual"]}]})");
    // The bridges lose because webAccess::Open takes the ports of the page and the API before
    // homekitSide is made. A bridge without its port is only logged, and the run still ends with
    // "ok".
    for (const auto& [arguments, refused] : {
             std::pair("-bridge", "child bridge Den: [::]:8750: address already in use; "),
             std::pair("-bridge -bridge-port 8750", "bridge: [::]:8750: address already in use; "),
             std::pair("-bridge -bridge-port 8740 -api :8740 -api-token-file @/token",
                       "bridge: [::]:8740: address already in use; "),
         }) {
        EXPECT_EQ(Run(arguments), "ok");
        EXPECT_NE(Log.Text().find(refused), std::string::npos) << Log.Text();
        EXPECT_NE(Log.Text().find("\nweb page on port 8750"), std::string::npos) << Log.Text();
    }
}

TEST_F(Server, MakesACertificateForThePageOnlyAndCanDoWithout) {
    EXPECT_EQ(Run("-ui off"), "ok");
    EXPECT_FALSE(files::Exists(Folder / "web-tls.pem"));

    // Makes web-tls.pem a folder, so that no certificate can be read from it or saved there.
    Folder.Write("web-tls.pem/unreadable", "");
    EXPECT_EQ(Run(""), "ok");
    EXPECT_NE(Log.Text().find("; the web page is plain HTTP only\n"), std::string::npos)
        << Log.Text();
}

}  // namespace
}  // namespace tarnwel
