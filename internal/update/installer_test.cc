#include "internal/update/installer.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "platform/files/files.h"
#include "platform/http/server.h"
#include "platform/process/child.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::update {
namespace {

// Makes a release in the way its maker does: with openssl, sha256sum and tar.
constexpr const char* makeRelease = R"sh(
set -e
release=$1 program=$2
cd "$release"
[ -f ../key.pem ] || openssl genpkey -algorithm ed25519 -out ../key.pem
mkdir ../packed
printf "$program" > ../packed/tarnwel-server
chmod 755 ../packed/tarnwel-server
tar -C ../packed -czf tarnwel-server-1.0.360-linux-arm64.tar.gz ./tarnwel-server
rm -r ../packed
)sh";
constexpr const char* signRelease = R"sh(
set -e
cd "$1"
echo 1.0.360 > VERSION.txt
sha256sum --binary *.tar.gz > SHA256SUMS.txt
(printf 'tarnwel-release-v1\n'; cat SHA256SUMS.txt) > ../message
openssl pkeyutl -sign -rawin -inkey ../key.pem -in ../message -out ../signature
openssl pkey -in ../key.pem -pubout -outform DER | tail -c 32 > ../public
id=$(sha256sum ../public | cut -c 1-16)
echo "ed25519 $id $(base64 -w 0 ../signature)" > SHA256SUMS.txt.sig
)sh";

struct Install : testing::Test {
    SystemClock Clock;
    Context Root = Context::Root(Clock);
    kit::Log Log;

    void Shell(const kit::TemporaryFolder& folder, const std::string& script,
               const std::string& program = "") {
        const auto run =
            process::Run(Root, "sh", {"-c", script, "sh", folder / "release", program});
        ASSERT_TRUE(run) << run.error();
    }

    // Makes a release with this script as its program, applies the changes, and installs it over a
    // program "old". Returns the result and the files that are then beside the program.
    std::string Try(const std::string& program, const std::string& beforeSigning,
                    const std::string& afterSigning, const std::string& restart = "") {
        const kit::TemporaryFolder folder;
        folder.Write("release/README", "");
        folder.Write("bin/tarnwel-server", "old");
        Shell(folder, makeRelease, program);
        Shell(folder, "set -e; cd \"$1\"; " + beforeSigning);
        Shell(folder, signRelease);
        Shell(folder, "set -e; cd \"$1\"; " + afterSigning);

        auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
        Installer installer;
        installer.Client.Bases = {"http://" + listener->Local().Text()};
        ReleaseKey key;
        std::ranges::copy(*files::Read(folder / "public"), key.begin());
        installer.Client.Keys = {key};
        installer.Client.HTTP = http::NewClient();
        http::Server server(Root, [&](const Context&, const http::Request& request) {
            http::Response response;
            const auto file = files::Read(folder / "release" + std::string(request.Path()));
            if (!file) response.Status = 404;
            if (file) response.Body = AsText(*file);
            return response;
        });
        server.Listen(std::move(listener));

        installer.Site = "releases.test";
        installer.Binary = folder / "bin/tarnwel-server";
        installer.Arch = "arm64";
        installer.Current = "1.0.359";
        installer.Version = [](const Context& context,
                               const std::string& path) -> Result<std::string> {
            TRY(const auto run, process::Run(context, path, {"-version"}));
            return run.Output;
        };
        installer.Restart = [&](const Context&) -> Result<void> {
            if (!restart.empty()) return Error(restart);
            return {};
        };
        installer.Logf = Log.Print();
        auto outcome = kit::Show(installer.Run(Root)) + " |";
        const auto left = *files::List(folder / "bin");
        for (const auto& entry : left) {
            const bool isOld = folder.Read("bin/" + entry.Name) == "old";
            outcome += " " + entry.Name.substr(std::string_view("tarnwel-server").size()) +
                       (isOld ? "=old" : "=new");
        }
        return outcome;
    }
};

TEST_F(Install, ReplacesTheProgramOnlyByASignedOneThatRuns) {
    const std::string good = "#!/bin/sh\necho 1.0.360\n";
    const std::string change = "printf X >> ";
    const std::string archive = "tarnwel-server-1.0.360-linux-arm64.tar.gz";
    const struct {
        const char* name;
        std::string program;
        std::string beforeSigning;
        std::string afterSigning;
        std::string want;
    } cases[] = {
        {"good", good, "true", "true", "1.0.360 | =new .prev=old"},
        {"nothing newer", good, "true", "echo 1.0.359 > VERSION.txt", " | =old"},
        {"archive changed", good, "true", change + archive,
         archive + " doesn't match its checksum | =old"},
        {"checksums changed", good, "true", change + "SHA256SUMS.txt",
         "SHA256SUMS.txt doesn't match its signature | =old"},
        {"signature changed", good, "true",
         "sed -i 's/ \\(.\\)\\([^ ]*\\)$/ \\2\\1/' SHA256SUMS.txt.sig",
         "SHA256SUMS.txt doesn't match its signature | =old"},
        {"another key", good, "true",
         "openssl genpkey -algorithm ed25519 -out ../key.pem; head -c 32 /dev/urandom > ../public",
         "SHA256SUMS.txt.sig isn't signed with a key this helper knows | =old"},
        {"no signature", good, "true", "rm SHA256SUMS.txt.sig",
         "the release isn't signed: SHA256SUMS.txt.sig: 404 Not Found | =old"},
        {"a link before the program", good,
         "ln -s /bin/sh ../tarnwel-server; gunzip *.gz; tar -xf *.tar; tar -C .. -cf *.tar "
         "./tarnwel-server; "
         "tar -rf *.tar tarnwel-server; rm tarnwel-server; gzip *.tar",
         "true", archive + ": the download's tarnwel-server isn't a plain file | =old"},
        {"no program", good, "tar -czf *.tar.gz README", "true",
         archive + ": the download has no tarnwel-server | =old"},
        {"another version", "#!/bin/sh\necho 1.0.361\n", "true", "true",
         "the new binary doesn't run here: it says it's \"1.0.361\" | =old"},
        {"does not run", "#!/bin/sh\nexit 3\n", "true", "true",
         "the new binary doesn't run here: exit status 3 | =old"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Try(c.program, c.beforeSigning, c.afterSigning), c.want) << c.name;
    }
    EXPECT_EQ(Log.Text().substr(0, Log.Text().find("downloading", 20)),
              "downloading tarnwel-server-1.0.360-linux-arm64.tar.gz\n"
              "installed 1.0.360 over 1.0.359; restarting the helper\n"
              "releases.test offers 1.0.359 and this is 1.0.359: nothing to do\n");
    EXPECT_EQ(Try(good, "true", "true", "no such unit"),
              "installed 1.0.360, but the restart failed: no such unit | =new .prev=old");
}

}  // namespace
}  // namespace tarnwel::update
