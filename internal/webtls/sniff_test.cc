#include "internal/webtls/sniff.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "internal/webtls/certificate.h"
#include "platform/http/server.h"
#include "platform/process/child.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"

namespace tarnwel::webtls {
namespace {

using namespace std::chrono_literals;

// The web page's certificate and port, with a server that says how it was reached.
struct WebPort : testing::Test {
    SystemClock Clock;
    Context Root = Context::Root(Clock);
    const kit::TemporaryFolder Folder;
    const Cert Own = *Load(Folder.Path(), "pi", Clock.Now().Wall);
    http::Server Server{Root, [](const Context&, const http::Request& request) {
                            http::Response response;
                            response.Body = request.Secure ? "secret" : "plain";
                            return response;
                        }};
    std::string At;

    void SetUp() override {
        auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
        At = listener->Local().Text();
        Server.Listen(Sniff(std::move(listener), Own.TLS));
    }

    std::string Curl(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), {"-sS", "--max-time", "20", "--noproxy", "*"});
        const auto run = process::Run(Root, "curl", arguments);
        return run ? run->Output : run.error().Text();
    }
};

TEST_F(WebPort, SpeaksBothWhileOthersAreSilent) {
    const auto silent = net::ConnectTcp(Root, *net::Endpoint::Parse(At));
    ASSERT_TRUE(silent);
    Folder.Write("page.pem", crypto::ToPem("CERTIFICATE", Own.TLS.Certificate()));
    EXPECT_EQ(Curl({"http://" + At + "/"}), "plain");
    EXPECT_EQ(Curl({"--cacert", Folder / "page.pem", "https://" + At + "/"}), "secret");
}

}  // namespace
}  // namespace tarnwel::webtls
