/*
 * Tests the message parser with fixed octets, and a signed-in Conn and the device functions with a
 * fake camera. The camera's handlers decide what a command gets as its answer, and its record of
 * requests shows what was sent. CameraTest goes by two names here, which sorts its tests into two
 * suites. Time comes from a test clock, so long waits can be measured exactly. Some expected ids
 * rest on the sign-in having used up the first two counter values.
 */
#include "internal/drivers/reolink/protocol/conn.h"

#include "internal/drivers/reolink/protocol/device.h"
#include "internal/drivers/reolink/protocol/fake_camera_test.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;
using kit::FromHex;
using kit::Show;
using Session = CameraTest;
using Device = CameraTest;

TEST(Message, Parse) {
    // Known answers of both ciphers, the first on channel 0.
    const std::string xored = "2312442636490e9a6d5e552434545ace311d1e6b3f071b90";
    // These are 19 octets, which is 0x13 in the length fields below. The XOR text has 24, or 0x18.
    const std::string sealed = "142a1fc6436c86b24f42f14d35b6a1a28bc5a3";
    const auto key = FromHex("000102030405060708090a0b0c0d0e0f");
    // After 14 line breaks, the first 16-octet block has room for just two characters of the
    // declaration, so neither block shows it whole.
    const std::string lateDeclaration = std::string(14, '\n') + "<?xml";
    const struct {
        const char* name;
        // Numbers have their lowest octet first: c800 is 200 and 9101 is 401. Classes 1465 and
        // 1466 have no offset field, so the body follows the class at once. In the split case,
        // offset 0x13 in a body of 0x15 octets makes 19 the first part and leaves 2 as payload.
        std::string octets;  // after magic and command: length, id, status, class, offset, body
        std::string want;    // status|first part|payload
    } cases[] = {
        {"legacy, XOR", "18000000 00010000 01dd 1466" + xored, "0|<?xml version=\"1.0\" enco|"},
        {"legacy, AES", "13000000 00010000 03dd 1465" + sealed, "0|<?xml version=\"1.0\"|"},
        {"legacy, other marker", "02000000 00010000 05dd 1466 6869", "0|hi|"},
        {"AES", "13000000 00010000 c800 1464 00000000" + sealed, "200|<?xml version=\"1.0\"|"},
        {"XOR although there is a key", "18000000 00010000 9101 0000 00000000" + xored,
         "401|<?xml version=\"1.0\" enco|"},
        {"XOR on the host's channel", "05000000 fa010000 c800 0000 00000000 fa8ed8feee",
         "200|<?xml|"},
        {"declaration across two blocks",
         "13000000 00010000 c800 1464 00000000" + Hex(Encrypt(key, AsBytes(lateDeclaration))),
         "200|" + lateDeclaration + "|"},
        {"split", "15000000 00010000 0000 1464 13000000" + sealed + "beef",
         "0|<?xml version=\"1.0\"|beef"},
        {"offset beyond the body", "02000000 00010000 0000 1464 03000000 6869", "0|hi|"},
        {"largest, cut short", "00001000 00010000 0000 1464 00000000", "incomplete"},
        {"too large", "01001000 00010000 0000 1464 00000000",
         "reolink: a 1048577-byte reply is too big"},
        {"class", "00000000 00010000 0000 1467", "reolink: unknown message class 1467"},
    };
    const auto parse = [&](ByteView octets) -> std::string {
        Message message;
        const auto size = ParseMessage(octets, {CipherKind::Aes, key}, message);
        // A size of 0 means that more octets are needed. A length of 0x100000 gets that far, while
        // 0x100001 is an error at once, so the limit itself is allowed.
        if (!size || *size == 0) return size ? "incomplete" : size.error().Text();
        EXPECT_EQ(*size, octets.size());
        return Format("{}|{}|{}", message.Status, message.Body(), Hex(message.Payload));
    };
    for (const auto& c : cases) {
        EXPECT_EQ(parse(FromHex("f0debc0a 01000000" + c.octets)), c.want) << c.name;
    }
    EXPECT_EQ(parse(FromHex("a0cbed0f 6d000000 02000000 00010000 c800 0000 00000000 6869")),
              "200|hi|")
        << "some cameras begin a picture with the digits reversed";
    EXPECT_EQ(parse(AsBytes("HTTP/1.1 400 Bad Request")),
              "reolink: not a Baichuan reply (48545450)");
}

TEST_F(Session, SignsInWithHashesAndDerivesTheKey) {
    const auto login = camera.Requests(command::Login);
    ASSERT_EQ(login.size(), 2U);
    // The first request is a bare legacy header without a body. Its id is 0x000001FA, counter 1 on
    // the host's channel.
    EXPECT_EQ(login[0].Header, Hex(FromHex("f0debc0a 01000000 00000000 fa010000 12dc 1465")));
    // Skipping 24 hex digits leaves out the magic, the command and the length.
    EXPECT_EQ(login[1].Header.substr(24), Hex(FromHex("fa020000 0000 1464 00000000")));
    EXPECT_EQ(login[1].Document, R"(<?xml version="1.0" encoding="UTF-8" ?>
<body>
<LoginUser version="1.1">
<userName>C8F704C11B0C1BAA7434C1956FBFB79</userName>
<password>D3E0CD3B9DEDFB7DC6592B5F781EA0C</password>
<userVer>1</userVer>
</LoginUser>
<LoginNet version="1.1">
<type>LAN</type>
<udpPort>0</udpPort>
</LoginNet>
</body>
)");
    EXPECT_EQ(AsText(conn->Cipher().Key), "EADFAC5BFBD12BE4");
}

TEST_F(Session, SpeaksTheCipherThatTheCameraChose) {
    const auto document = FakeCamera::Document("<BatteryInfo/>");
    const auto plain = Copy(AsBytes(document));
    // Choices 2 and 3 both lead to AES, so their answers are sealed alike.
    const std::pair<uint8_t, Bytes> cases[] = {{0x00, plain},
                                               {0x01, Xor(plain, 0)},
                                               {0x02, FakeCamera::Sealed(document)},
                                               {0x03, FakeCamera::Sealed(document)}};
    for (const auto& [chosen, enciphered] : cases) {
        camera.Chosen = chosen;
        // The choice takes effect at the sign-in, so each round needs a new session.
        conn = camera.SignIn(context);
        camera.On[command::Battery] = [&, answer = enciphered](const Request& request) {
            camera.Send(request.Command, request.ID, 200, answer);
        };
        EXPECT_EQ(conn->ChannelCommand(context, command::Battery, "asked")->Document, document);
        EXPECT_EQ(camera.Requests(command::Battery).back().Extension, ChannelExtension);
        EXPECT_EQ(camera.Requests(command::Battery).back().Document, "asked");
    }
}

TEST_F(Session, IsSignedOutAfterAFailedLogin) {
    const struct {
        const char* offer;
        uint16_t status;
        // Counts the login messages that reach the camera. A blank nonce ends the login after the
        // first, before any hash is sent.
        size_t requests;
        const char* want;
        const char* answer = "<DeviceInfo/>";
    } cases[] = {
        {"<nonce>1</nonce>", 400, 2, "reolink: the camera refused the password"},
        {"<nonce>1</nonce>", 401, 2, "reolink: the camera refused the password"},
        {"<nonce>1</nonce>", 200, 2, "reolink: the camera refused the password", ""},
        {"<nonce>1</nonce>", 406, 2, "reolink: the camera can't be signed in to: 406"},
        {"<nonce> </nonce>", 200, 1, "reolink: the camera can't be signed in to: no nonce (0)"},
        {"<nonce>1</nonce><sigVer>v3</sigVer>", 401, 2,
         "reolink: the camera refused the password, or only signs in through a Reolink account"},
    };
    for (const auto& c : cases) {
        camera.Offer = c.offer;
        camera.LoginStatus = c.status;
        camera.LoginAnswer = c.answer;
        const auto before = camera.Requests(command::Login).size();
        EXPECT_EQ(Show(conn->Login(context, "other")), c.want);
        EXPECT_EQ(camera.Requests(command::Login).size() - before, c.requests) << c.offer;
        // This request checks the sign-in before it writes. Most host commands don't, so they
        // couldn't show that the failed login ended the earlier session.
        EXPECT_EQ(conn->Ask(context, Channel::Host, command::Abilities).error().Text(),
                  "reolink: not signed in");
    }
}

TEST_F(Session, SignsInToNewerCamerasWithThePassword) {
    // The version by itself is no refusal; it only changes the error when the camera refuses.
    camera.Offer = "<nonce>1</nonce><sigVer>v3</sigVer>";
    EXPECT_EQ(Show(conn->Login(context, "secret12")), "ok");
}

TEST_F(Session, FindsItsReplyAmongOthersAndAnswersKeepAlives) {
    camera.MaxRead = 7;
    // With the earlier reply these make 63 messages, so the wanted reply is the 64th and the last
    // that is read.
    int keepAlives = 62;
    camera.On[command::Version] = [&](const Request& request) {
        for (int i = 0; i < keepAlives; i++) camera.Send(command::KeepAlive, 0x0700, 0, {});
        // The counter sits above the lowest octet, so subtracting 0x100 gives the id of the
        // request before this one. Only the id tells the two replies apart.
        camera.Reply({command::Version, request.ID - 0x100}, 200, "<name>earlier</name>");
        camera.Reply(
            request, 200,
            "<V><name> Door &amp; yard </name><type>E1</type><serialNumber>7</serialNumber>"
            "<firmwareVersion>v3</firmwareVersion></V>");
    };
    const auto version = ReadVersion(context, *conn);
    ASSERT_TRUE(version) << version.error();
    const auto& [name, model, serial, firmware] = *version;
    EXPECT_EQ(ListText({name, model, serial, firmware}), "[Door & yard E1 7 v3]");
    const auto answers = camera.Requests(command::KeepAlive);
    ASSERT_EQ(answers.size(), 62U);
    // The answer to a keep-alive is an empty message that repeats its id, 0x0700.
    EXPECT_EQ(answers[0].Header,
              Hex(FromHex("f0debc0a ea000000 00000000 00070000 00001464 00000000")));

    // One more makes the wanted reply the 65th message, past the limit.
    keepAlives++;
    EXPECT_EQ(ReadVersion(context, *conn).error().Text(),
              "reolink: the camera didn't answer command 80");
}

TEST_F(Session, StaysUsableWhenATimeoutCutsAMessage) {
    const auto message = EncodeMessage(7, 0, Class::Modern, {}, Bytes(MaxBodySize, 'x'));
    camera.SendOctets(ByteView(message).first(30000));
    EXPECT_TRUE(Is(conn->Receive(context, 2s).error(), ErrTimeout));
    // The rest comes only after the timeout, so the octets read until then must have been kept.
    camera.SendOctets(ByteView(message).subspan(30000));
    // Five octets are less than a header, so the hang-up falls inside a message and not between
    // two.
    camera.SendOctets(ByteView(message).first(5));
    camera.HangUp();
    // Comparing inside EXPECT_TRUE keeps a failure from printing two very long strings.
    EXPECT_TRUE(conn->Receive(context, 2s)->Body() == std::string(MaxBodySize, 'x'));
    EXPECT_TRUE(Is(conn->Receive(context, 2s).error(), ErrCutShort));
}

TEST_F(Session, ReadsADocumentAfterAnExtensionWithAnyCipher) {
    const auto document = FakeCamera::Document("<a/>");
    const auto plain = Copy(AsBytes(document));
    for (const auto& payload : {FakeCamera::Sealed(document), Xor(plain, 0), plain}) {
        camera.On[command::Battery] = [&](const Request& request) {
            // The alarm has the right id but the wrong command, and the reply the right command
            // but id 0. For a channel command just the command counts.
            camera.Send(command::Alarm, request.ID, 200, {});
            camera.Send(request.Command, 0, 200, FakeCamera::Sealed(request.Extension), payload);
        };
        EXPECT_EQ(conn->ChannelCommand(context, command::Battery)->Document, document);
    }
    const auto request = camera.Requests(command::Battery)[0];
    // The sign-in took counter values 1 and 2, so this is 3 in the upper 16 bits, with channel 0
    // below.
    EXPECT_EQ(request.ID, 0x00030000U);
    EXPECT_EQ(request.Extension, std::string(FakeCamera::Declaration) +
                                     "<Extension version=\"1.1\">\n<channelId>0</channelId>\n"
                                     "</Extension>\n");
}

TEST_F(Session, GivesUpOnACameraThatOnlySendsOtherMessages) {
    // A message each second keeps every single wait below its 10 seconds, so only the limit on the
    // whole wait, three times as long, can end the command.
    camera.WhileSilent = [&] {
        clock.Advance(1s);
        camera.Send(command::Alarm, 0, 200, {});
    };
    const auto began = clock.Now().Mono;
    EXPECT_EQ(ReadBattery(context, *conn).error().Text(),
              "reolink: the camera didn't answer command 253");
    EXPECT_EQ(clock.Now().Mono - began, 30s);
}

TEST_F(Session, LogsOutWithoutWaitingOnceItsContextHasEnded) {
    context.Cancel();
    const auto began = clock.Now().Mono;
    conn->Logout(context);
    // The clock stands still because nothing was waited for, yet the request below went out.
    EXPECT_EQ(clock.Now().Mono, began);
    EXPECT_EQ(camera.Heard(command::Logout),
              R"(<body><LoginUser version="1.1"><userVer>1</userVer></LoginUser></body>)");
}

TEST_F(Device, IsGenuineOnlyWithItsSerialNumberAndTheKey) {
    const auto version = [](const char* serial) {
        return FakeCamera::Document(Format("<serialNumber>{}</serialNumber>", serial));
    };
    // A genuine camera seals its reply with the session's key and has the saved serial number;
    // with none saved, the seal decides alone. The XOR reply fails though its number fits, and the
    // plain one though none is saved. The last number has only zeros, so the hardware address
    // replaces it.
    const struct {
        Bytes answer;
        const char* saved;
        bool genuine;
    } cases[] = {
        {FakeCamera::Sealed(version("7")), "7", true},
        {FakeCamera::Sealed(version("7")), "", true},
        {FakeCamera::Sealed(version("8")), "7", false},
        {Xor(AsBytes(version("7")), static_cast<uint8_t>(Channel::Host)), "7", false},
        {Copy(AsBytes(version("7"))), "", false},
        {FakeCamera::Sealed(version("0000")), "ec:71:db:00:00:01", true},
    };
    for (const auto& c : cases) {
        camera.On[command::Version] = [&](const Request& request) {
            camera.Send(request.Command, request.ID, 200, c.answer);
        };
        EXPECT_EQ(IsGenuine(context, *conn, c.saved).value(), c.genuine);
    }
}

TEST_F(Device, WithoutASerialNumberIsKnownByItsHardwareAddress) {
    camera.Answer(command::Network, 200, "<Ip><mac>EC:71:DB:00:00:01</mac></Ip>");
    // An empty number and numbers of only zeros count as none. The address then serves instead, in
    // lower case.
    for (const auto* serial : {"", "0", "00000000000000"}) {
        camera.Answer(command::Version, 200, Format("<serialNumber>{}</serialNumber>", serial));
        EXPECT_EQ(ReadVersion(context, *conn)->Serial, "ec:71:db:00:00:01");
    }
}

TEST_F(Device, SwitchesPorts) {
    // A status of 300 is a success here, like 200.
    camera.Answer(command::SetPort, 300);
    EXPECT_EQ(Show(SetPort(context, *conn, "rtsp", true)), "reolink: no port \"rtsp\"");
    EXPECT_EQ(Show(SetPort(context, *conn, "Rtsp", true)), "ok");
    EXPECT_EQ(camera.Heard(command::SetPort),
              R"(<body><RtspPort version="1.1"><enable>1</enable></RtspPort></body>)");
    camera.Answer(command::SetPort, 400);
    EXPECT_EQ(Show(SetPort(context, *conn, "Http", false)), "reolink: command 36: camera said 400");
}

TEST_F(Device, RefusesPasswordsThatCamerasDoNotSupport) {
    // The first two have 7 and 32 characters, just outside the range. The last has 8, so it passes
    // the length check and fails for its final character.
    const struct {
        std::string password;
        const char* want;
    } cases[] = {
        {"1234567", "needs 8 to 31"},   {std::string(32, 'a'), "needs 8 to 31"},
        {"with blank", "no spaces"},    {"gänsefuß", "no spaces"},
        {"1234567<", "have < > or & "},
    };
    for (const auto& c : cases) {
        const auto said = Show(SetPassword(context, *conn, c.password));
        EXPECT_NE(said.find(c.want), std::string::npos) << c.password << ": " << said;
    }
    EXPECT_EQ(camera.Heard(command::SetUser), "");
}

TEST_F(Device, SilenceMeansAChangedPasswordUnlessTheContextHasEnded) {
    const auto change = [&] { return Show(SetPassword(context, *conn, "it's\"new")); };
    EXPECT_EQ(change(), "ok");
    // The id has the form that Send gives, with counter 3 in the upper half, though the channel is
    // the host's. HostCommand would give 0x000003FA.
    EXPECT_EQ(camera.Requests(command::SetUser)[0].ID, 0x000300FAU);
    EXPECT_EQ(camera.Heard(command::SetUser),
              "<body><UserList version=\"1.1\"><User><userSetState>modify</userSetState>"
              "<userName>admin</userName><password>it's\"new</password><userLevel>1</userLevel>"
              "</User></UserList></body>");
    // An explicit refusal is a failure; a missing answer or a hang-up counts as success.
    camera.Answer(command::SetUser, 400);
    EXPECT_EQ(change(), "reolink: the camera didn't take the password (400)");
    camera.On[command::SetUser] = [&](const Request&) { camera.HangUp(); };
    EXPECT_EQ(change(), "ok");

    conn = camera.SignIn(context);
    // Here the caller ended the wait, so the silence tells nothing about the password.
    camera.On[command::SetUser] = [&](const Request&) { context.Cancel(); };
    EXPECT_EQ(change(), "cancelled");
}

TEST_F(Device, ReadsTheBattery) {
    const auto none = "reolink: battery: no batteryPercent from 0 to 100";
    // Both ends of the range, 0 and 100, pass. The state chargeComplete isn't charging, and a
    // lowPower of 2 counts as low.
    const std::pair<const char*, const char*> cases[] = {
        {"<chargeStatus>charging</chargeStatus><batteryPercent> 57 </batteryPercent>",
         "57 charging"},
        {"<chargeStatus>chargeComplete</chargeStatus><batteryPercent>100</batteryPercent>", "100"},
        {"<batteryPercent>0</batteryPercent><lowPower>2</lowPower>", "0 low"},
        {"<batteryPercent>101</batteryPercent>", none},
        {"<lowPower>1</lowPower>", none},
        {"<batteryPercent>x</batteryPercent>",
         "reolink: battery: BatteryInfo/batteryPercent is \"x\", not a number"},
    };
    for (const auto& [info, want] : cases) {
        camera.Answer(command::Battery, 200, Format("<BatteryInfo>{}</BatteryInfo>", info));
        const auto got = ReadBattery(context, *conn).map([](const Battery& b) {
            return Format("{}{}{}", b.Percent, b.Charging ? " charging" : "", b.Low ? " low" : "");
        });
        EXPECT_EQ(got ? *got : got.error().Text(), want);
    }
}

TEST_F(Device, ReadsTheEncodingEvenWithoutItsChoices) {
    camera.Answer(command::GetCompression, 200, "<Compression/>");
    // Only this request fails, so the result as a whole succeeds and its Choices carry the error.
    camera.Answer(command::StreamChoices, 400);
    const auto encoding = ReadEncoding(context, *conn);
    ASSERT_TRUE(encoding);
    EXPECT_EQ(encoding->Current, FakeCamera::Document("<Compression/>"));
    EXPECT_EQ(Show(encoding->Choices), "reolink: the camera didn't say its video choices (400)");
}

}  // namespace
}  // namespace tarnwel::reolink::protocol
