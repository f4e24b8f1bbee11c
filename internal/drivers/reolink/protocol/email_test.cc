/*
 * Tests the mail functions against a fake camera that records requests and gives prepared answers.
 * The fixture's keep method makes it behave like a camera that stores its settings; later answers
 * in a test replace that behaviour to show what happens when values get lost or a request is
 * refused. Show turns results into text, so one comparison covers both values and errors.
 */
#include "internal/drivers/reolink/protocol/email.h"

#include "internal/drivers/reolink/protocol/fake_camera_test.h"

namespace tarnwel::reolink::protocol {
namespace {

using kit::Show;

class Mail : public CameraTest {
protected:
    // The camera returns the last document that was set.
    void keep(uint32_t set, uint32_t get) {
        // The handler below takes the last recorded request, so a test must set a document before
        // it reads one. It captures the command by value because it runs after this method has
        // returned.
        camera.Answer(set, 200);
        camera.On[get] = [this, set](const Request& request) {
            camera.Send(request.Command, request.ID, 200,
                        FakeCamera::Sealed(camera.Requests(set).back().Document));
        };
    }

    // The values differ from the parser's fallbacks, such as 60 for an interval that defaults to
    // 30, so a field that got lost would show. The password and nickname need escaping, and the
    // empty second address must keep its place. The two limits stay 0 because they are never
    // written, which lets the whole struct be compared after reading.
    const Email email{.Server = "10.0.0.2",
                      .User = "u",
                      .Password = "p<\n>",
                      .To = {"a@b", "", "c@d"},
                      .Port = 2525,
                      .Nickname = "A&B",
                      .Attachment = true,
                      .AttachmentType = "video",
                      .TextType = "noText",
                      .Interval = 60};
};

TEST_F(Mail, SettingsAreWrittenAndReadBack) {
    keep(command::SetEmail, command::GetEmail);
    EXPECT_EQ(Show(SetEmail(context, *conn, email)), "ok");
    // Compares the full text, so a line end left between the elements would fail, as would an
    // unescaped one in the password.
    EXPECT_EQ(camera.Requests(command::SetEmail)[0].Document,
              FakeCamera::Document(
                  "<Email version=\"1.1\"><smtpServer>10.0.0.2</smtpServer><userName>u</userName>"
                  "<password>p&lt;&#xA;&gt;</password><address1>a@b</address1><address2></address2>"
                  "<address3>c@d</address3><smtpPort>2525</smtpPort>"
                  "<sendNickname>A&amp;B</sendNickname><attachment>1</attachment>"
                  "<attachmentType>video</attachmentType><textType>noText</textType><ssl>0</ssl>"
                  "<interval>60</interval></Email>") +
                  "\n");
    EXPECT_EQ(ReadEmail(context, *conn).value(), email);

    // Covers the fallbacks: a port that isn't a number, an unknown attachment type, and a missing
    // text type and interval.
    camera.Answer(command::GetEmail, 200,
                  "<Email><smtpPort>x</smtpPort><attachmentType>jpeg</attachmentType>"
                  "<senderMaxLen>127</senderMaxLen><pwdMaxLen>31</pwdMaxLen></Email>");
    EXPECT_EQ(ReadEmail(context, *conn).value(), (Email{.AttachmentType = "picture",
                                                        .TextType = "withText",
                                                        .Interval = 30,
                                                        .SenderMax = 127,
                                                        .PasswordMax = 31}));
    // The camera still returns the document above, which has no server, so the comparison after
    // writing fails.
    EXPECT_EQ(Show(SetEmail(context, *conn, email)),
              "reolink: the camera didn't keep its new mail settings");
}

TEST_F(Mail, TimesAreWrittenAndReadBack) {
    // The hours are passed on as text without a check of their length, so short ones are enough
    // here.
    const EmailTask task{.Enable = true, .Slots = {{"MD", "101"}, {"people", "0"}}};
    keep(command::SetEmailTask, command::GetEmailTask);
    EXPECT_EQ(Show(SetEmailTask(context, *conn, task)), "ok");
    EXPECT_EQ(camera.Heard(command::SetEmailTask),
              "<body><EmailTask version=\"1.1\"><channelId>0</channelId><enable>1</enable>"
              "<typeScheduleList><item><type>MD</type><valueTable>101</valueTable></item>"
              "<item><type>people</type><valueTable>0</valueTable></item></typeScheduleList>"
              "</EmailTask></body>");
    // The switch matches and just the slots are missing, which shows that they are compared too.
    camera.Answer(command::GetEmailTask, 200, "<EmailTask><enable>1</enable></EmailTask>");
    EXPECT_EQ(Show(SetEmailTask(context, *conn, task)),
              "reolink: the camera didn't keep its email times");
    // The refusal must be reported instead of the lost slots, although the previous answer for
    // reading is still in place.
    camera.Answer(command::SetEmailTask, 400);
    EXPECT_EQ(Show(SetEmailTask(context, *conn, task)),
              "reolink: the camera didn't take its email times (400)");
}

TEST_F(Mail, DistinguishesAMissingFeatureFromAWrongPassword) {
    // A 200 with an unrelated document has to fail in the parser, and the other two codes fail by
    // their status. Only ReadEmail tells 401 apart.
    for (const uint16_t code : {200, 405, 401}) {
        camera.Answer(command::GetEmail, code, "<Other/>");
        camera.Answer(command::GetEmailTask, code, "<Other/>");
        EXPECT_TRUE(Is(ReadEmail(context, *conn).error(), code == 401 ? ErrPassword : ErrNoEmail));
        EXPECT_TRUE(Is(ReadEmailTask(context, *conn).error(), ErrNoEmail));
    }
}

TEST_F(Mail, AnUnsentTestMailIsNoError) {
    // 482 is the status for a mail that couldn't be sent. It gives false, while 400 gives an
    // error.
    const std::pair<uint16_t, const char*> cases[] = {
        {200, "true"}, {482, "false"}, {400, "reolink: the camera's test mail: 400"}};
    for (const auto& [code, want] : cases) {
        camera.Answer(command::TestEmail, code);
        EXPECT_EQ(Show(TestEmail(context, *conn, email)), want);
    }
}

}  // namespace
}  // namespace tarnwel::reolink::protocol
