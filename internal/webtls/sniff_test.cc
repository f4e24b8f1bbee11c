#include <gtest/gtest.h>

#include <cstdlib>

#include "base/text.h"
#include "internal/webtls/webtls.h"
#include "platform/crypto/x509.h"
#include "platform/http/server.h"
#include "platform/process/child.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"

namespace tarnwel::webtls {
namespace {

using namespace std::chrono_literals;

// An administrator may have allowed the oldest protocols and ciphers for all programs.
const kit::TemporaryFolder settings;
const bool lax = [] {
    settings.Write("openssl.cnf",
                   "openssl_conf = start\n[start]\nssl_conf = ssl\n[ssl]\nsystem_default = all\n"
                   "[all]\nMinProtocol = TLSv1\nCipherString = DEFAULT@SECLEVEL=0\n");
    return setenv("OPENSSL_CONF", (settings / "openssl.cnf").c_str(), 1) == 0;
}();

// The web page's certificate and port, with a server that reports how it was reached.
struct WebPort : testing::Test {
    SystemClock Clock;
    const Scope Root{Context::Root(Clock), 60s};
    kit::FakeClock ServersClock;
    const kit::TemporaryFolder Folder;
    const Cert Own = *Load(Folder.Path(), "pi", Clock.Now().Wall);
    http::Server Server{Context::Root(ServersClock),
                        [](const Context&, const http::Request& request) {
                            http::Response response;
                            response.Body = request.Secure ? "secret" : "plain";
                            return response;
                        }};
    std::string At;

    void SetUp() override {
        auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
        At = listener->Local().Text();
        Server.Listen(Sniff(std::move(listener), [this] { return Own.TLS; }));
    }

    std::string Curl(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), {"-sS", "--max-time", "20", "--noproxy", "*"});
        const auto run = process::Run(Root, "curl", arguments);
        return run ? run->Output : run.error().Text();
    }
};

TEST_F(WebPort, ServesBothProtocolsWhileAClientIsSilent) {
    const auto silent = net::ConnectTcp(Root, *net::Endpoint::Parse(At));
    ASSERT_TRUE(silent);
    ServersClock.AwaitTimer(10s);
    ServersClock.Advance(10s - 1ms);
    Folder.Write("page.pem", crypto::ToPem("CERTIFICATE", Own.TLS.Certificate()));
    EXPECT_EQ(Curl({"http://" + At + "/"}), "plain");
    EXPECT_EQ(Curl({"-k", "https://" + At + "/"}), "secret");
    EXPECT_EQ(Curl({"--cacert", Folder / "page.pem", "https://" + At + "/"}), "secret");

    uint8_t octet = 0;
    EXPECT_TRUE(Is((*silent)->Read(Scope(Root, 50ms), {&octet, 1}).error(), ErrTimeout));
    ServersClock.Advance(1ms);
    EXPECT_TRUE(Is((*silent)->Read(Root, {&octet, 1}).error(), ErrEnd));
}

TEST_F(WebPort, ClosesWhileAClientIsSilent) {
    const auto silent = net::ConnectTcp(Root, *net::Endpoint::Parse(At));
    ASSERT_TRUE(silent);
    ServersClock.AwaitTimer(10s);
    Server.Close();
    uint8_t octet = 0;
    EXPECT_TRUE(Is((*silent)->Read(Root, {&octet, 1}).error(), ErrEnd));
    EXPECT_FALSE(net::ConnectTcp(Root, *net::Endpoint::Parse(At)));
}

TEST_F(WebPort, TheCertificateAsOthersReadIt) {
    const auto run =
        process::Run(Root, "sh",
                     {"-c", "cd '" + Folder.Path() +
                                "' && grep BEGIN web-tls.pem && "
                                "openssl x509 -in web-tls.pem -noout -text -nameopt oneline && "
                                "openssl x509 -in web-tls.pem -outform DER | sha256sum"});
    ASSERT_TRUE(run) << run.error().Text();
    for (const char* want :
         {"BEGIN CERTIFICATE-----\n-----BEGIN EC PRIVATE KEY", "ecdsa-with-SHA256", "P-256",
          "Subject: O = Tarnwel, CN = Tarnwel Helper", "Digital Signature\n",
          "TLS Web Server Authentication\n", "CA:FALSE",
          "DNS:localhost, DNS:pi, DNS:pi.local, IP Address:127.0.0.1, IP Address:0:0:0:0:0:0:0:1",
          Own.Pin.c_str()}) {
        EXPECT_NE(run->Output.find(want), std::string::npos) << want << " in\n" << run->Output;
    }
}

// The alert must name the version as the reason, not the lack of a common cipher.
TEST_F(WebPort, RefusesOldTlsWhateverTheSystemAllows) {
    ASSERT_TRUE(lax);
    const auto client = [&](const std::string& version) {
        const auto run = process::Run(
            Root, "sh",
            {"-c", "openssl s_client -connect " + At + " " + version + " 2>&1 </dev/null; true"});
        return run ? run->Output : run.error().Text();
    };
    EXPECT_NE(client("-tls1_1").find("alert protocol version"), std::string::npos)
        << client("-tls1_1");
    EXPECT_NE(client("-tls1_2").find("Verify return code"), std::string::npos);
}

}  // namespace
}  // namespace tarnwel::webtls
