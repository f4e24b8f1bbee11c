#include <gtest/gtest.h>
#include <sys/stat.h>

#include <chrono>

#include "base/text.h"
#include "internal/webtls/webtls.h"
#include "platform/crypto/x509.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"

namespace tarnwel::webtls {
namespace {

using std::chrono::hours;

struct WebCertificate : testing::Test {
    kit::TemporaryFolder Folder;
    const WallTime Now = kit::FakeClock().Now().Wall;

    std::string PinAt(WallTime now) {
        const auto cert = Load(Folder.Path(), "MyPi", now);
        EXPECT_TRUE(cert);
        return cert ? cert->Pin : cert.error().Text();
    }
};

TEST_F(WebCertificate, StaysTheSameUntilItsLastMonth) {
    const auto first = PinAt(Now);
    struct stat about;
    ASSERT_EQ(stat((Folder / "web-tls.pem").c_str(), &about), 0);
    EXPECT_EQ(about.st_mode & 0777, 0600U);

    const auto end = Now + hours(87'600);
    EXPECT_EQ(PinAt(Now - hours(1)), first);
    EXPECT_EQ(PinAt(end - hours(31 * 24)), first);
    EXPECT_NE(PinAt(end - hours(29 * 24)), first);
}

TEST_F(WebCertificate, StaysTheSameWhileTheClockIsNotSet) {
    const auto first = PinAt(WallTime());
    EXPECT_EQ(PinAt(Now), first);
    Folder.Write("web-tls.pem", "");
    const auto second = PinAt(Now);
    EXPECT_EQ(PinAt(WallTime()), second);
}

TEST_F(WebCertificate, IsReplacedWhenItIsUnusable) {
    const auto first = PinAt(Now);
    EXPECT_EQ(PinAt(Now - hours(24 * 100)), first) << "the clock may be in the past";
    Folder.Write("web-tls.pem", Folder.Read("web-tls.pem").substr(0, 300));
    const auto second = PinAt(Now);
    EXPECT_NE(second, first);
    EXPECT_EQ(PinAt(Now), second);
}

TEST_F(WebCertificate, IsRenewedWhileTheProgramRuns) {
    kit::FakeClock clock;
    kit::Log log;
    const auto certificate = *Certificate::Open(Folder.Path(), "pi", clock, log.Print());
    const auto first = certificate->Current().Pin;
    clock.Advance(hours(87'600 - 31 * 24));
    EXPECT_EQ(certificate->Current().Pin, first);
    clock.Advance(hours(2 * 24));
    const auto second = certificate->Current().Pin;
    EXPECT_NE(second, first);
    EXPECT_EQ(certificate->Current().Pin, second);
    EXPECT_EQ(PinAt(clock.Now().Wall), second);
    EXPECT_EQ(log.Text(), "the web page has a new certificate\n");
}

TEST_F(WebCertificate, NamesTheHostWhereItCan) {
    const std::string longest(63, 'a');
    const struct {
        std::string host;
        std::string want;
    } cases[] = {
        {"MyPi.local", "[localhost mypi mypi.local]"},
        {"pi.home", "[localhost pi.home pi.home.local]"},
        {longest, "[localhost " + longest + " " + longest + ".local]"},
        {longest + "a", "[localhost]"},
        {"my_pi", "[localhost]"},
        {"-pi", "[localhost]"},
        {"pi.", "[localhost]"},
        {".local", "[localhost]"},
        {"", "[localhost]"},
    };
    for (const auto& c : cases) {
        const kit::TemporaryFolder folder;
        const auto cert = Load(folder.Path(), c.host, Now);
        ASSERT_TRUE(cert);
        EXPECT_EQ(ListText(crypto::Certificate::Parse(cert->TLS.Certificate())->DnsNames), c.want);
    }
}

TEST_F(WebCertificate, AFileThatCantBeReadStays) {
    ASSERT_EQ(mkdir((Folder / "web-tls.pem").c_str(), 0700), 0);
    const auto cert = Load(Folder.Path(), "pi", Now);
    ASSERT_FALSE(cert);
    EXPECT_TRUE(cert.error().Text().starts_with("web page certificate: ")) << cert.error().Text();
}

}  // namespace
}  // namespace tarnwel::webtls
