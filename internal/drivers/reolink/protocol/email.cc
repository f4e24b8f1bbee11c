/*
 * Converts mail settings and mail schedules between structs and XML, and exchanges them with the
 * camera. Both setters write a document, read it back through the matching reader and compare, so
 * success means that the camera reported the new values. The parsers are separate from the
 * exchanges and need no connection. Settings use host commands, while the schedule goes through
 * onChannel.
 */
#include "internal/drivers/reolink/protocol/email.h"

#include "base/text.h"
#include "internal/drivers/reolink/protocol/document.h"

namespace tarnwel::reolink::protocol {
namespace {

constexpr int32_t usualInterval = 30;

Error noEmail(std::string_view why) {
    // The kind is what callers test for; the text adds the reason in brackets.
    return {Format("{} ({})", ErrNoEmail.Text, why), ErrNoEmail};
}

// Mail documents have their whole body on one line, so line ends within texts are escaped.
std::string compactBody(std::string_view records) {
    auto line = group("body", records);
    // This removes the line ends that group, record and field put after each element. Those within
    // a text were escaped by field before, so a password with a line end keeps it.
    std::erase(line, '\n');
    return Format("{}{}\n", declaration, line);
}

std::string emailXML(const Email& email) {
    auto fields = field("smtpServer", email.Server);
    fields += field("userName", email.User);
    fields += field("password", email.Password);
    // Empty addresses are written too, numbered from 1: an Email with two addresses still sends
    // address1 to address3. SenderMax and PasswordMax are not sent, being the camera's own limits.
    for (size_t i = 0; i < email.To.size(); i++) {
        fields += field(Format("address{}", i + 1), email.To[i]);
    }
    fields += field("smtpPort", email.Port);
    fields += field("sendNickname", email.Nickname);
    fields += field("attachment", email.Attachment ? 1 : 0);
    fields += field("attachmentType", email.AttachmentType);
    fields += field("textType", email.TextType);
    fields += field("ssl", email.SSL ? 1 : 0);
    fields += field("interval", email.Interval);
    return compactBody(record("Email", fields));
}

std::string emailTaskXML(const EmailTask& task) {
    std::string items;
    for (const auto& slot : task.Slots) {
        items += group("item", field("type", slot.Type) + field("valueTable", slot.Hours));
    }
    return compactBody(record("EmailTask", field("channelId", 0) +
                                               field("enable", task.Enable ? 1 : 0) +
                                               group("typeScheduleList", items)));
}

Result<EmailTask> taskOf(std::string_view document) {
    TRY(const auto root, xml::Parse(document));
    TRY(const auto enable, numberOf(root, "EmailTask/enable"));
    // A missing element reads as 0 and so as disabled, but text that isn't a number is an error.
    EmailTask task{.Enable = enable == 1};
    for (const auto* item : root.All("EmailTask/typeScheduleList/item")) {
        task.Slots.push_back({.Type = std::string(Trim(item->TextOf("type"))),
                              .Hours = std::string(Trim(item->TextOf("valueTable")))});
    }
    return task;
}

Result<Reply> onChannel(const Context& context, Conn& conn, uint32_t command,
                        std::string_view document = "") {
    auto reply = conn.ChannelCommand(context, command, document);
    // Replaces the error for a missing answer with a plain text; other errors are passed on
    // unchanged.
    if (!reply && Is(reply.error(), ErrNoAnswer)) return Error("reolink: no reply from the camera");
    return reply;
}

}  // namespace

Result<Email> ReadEmail(const Context& context, Conn& conn) {
    TRY(const auto reply, conn.HostCommand(context, command::GetEmail));
    if (reply.Status == status::Ok) return ParseEmail(reply.Document);
    // Refusal gets the status as well, so that a 401 is reported as a wrong password and not as a
    // missing feature.
    return Refusal(reply.Status, noEmail(std::to_string(reply.Status)));
}

Result<Email> ParseEmail(std::string_view document) {
    // Without this check a document about something else would give an Email of empty texts and
    // defaults, because xmlText returns "" for what it can't find.
    if (document.find("<Email") == std::string::npos) return noEmail("no settings");
    const auto text = [&](std::string_view name) { return xmlText(document, name); };
    const auto attachment = text("attachmentType");
    return Email{
        .Server = text("smtpServer"),
        .User = text("userName"),
        .Password = text("password"),
        .To = {text("address1"), text("address2"), text("address3")},
        .Port = number(text("smtpPort")).value_or(0),
        .Nickname = text("sendNickname"),
        .Attachment = text("attachment") == "1",
        .AttachmentType = attachment == "none" || attachment == "video" ? attachment : "picture",
        .TextType = text("textType") == "noText" ? "noText" : "withText",
        .SSL = text("ssl") == "1",
        .Interval = number(text("interval")).value_or(usualInterval),
        .SenderMax = number(text("senderMaxLen")).value_or(0),
        .PasswordMax = number(text("pwdMaxLen")).value_or(0),
    };
}

Result<void> SetEmail(const Context& context, Conn& conn, const Email& email) {
    TRY(conn.Command(context, command::SetEmail, emailXML(email)));
    TRY(const auto kept, ReadEmail(context, conn));
    // Only the server, the port and the first address must match. A camera may report other fields
    // differently, such as the nickname, without failing the call.
    if (kept.Server == email.Server && kept.Port == email.Port && kept.To[0] == email.To[0])
        return {};
    return Error("reolink: the camera didn't keep its new mail settings");
}

Result<bool> TestEmail(const Context& context, Conn& conn, const Email& email) {
    TRY(const auto reply, conn.HostCommand(context, command::TestEmail, emailXML(email)));
    const auto code = reply.Status;
    // MailNotSent is an answer to the question, so it gives false. Other statuses mean that the
    // test itself was refused.
    if (code == status::Ok || code == status::MailNotSent) return code == status::Ok;
    return Refusal(code, Errorf("reolink: the camera's test mail: {}", code));
}

Result<EmailTask> ReadEmailTask(const Context& context, Conn& conn) {
    TRY(const auto reply, onChannel(context, conn, command::GetEmailTask));
    // Here every status but Ok counts as a missing feature, even the 401 that ReadEmail reports as
    // a wrong password.
    if (reply.Status != status::Ok) return noEmail(std::to_string(reply.Status));
    return ParseEmailTask(reply.Document);
}

Result<EmailTask> ParseEmailTask(std::string_view document) {
    // Otherwise an unrelated document would pass for a disabled schedule without slots.
    if (document.find("<EmailTask") == std::string::npos) return noEmail("no email times");
    auto task = taskOf(document);
    if (!task) return Wrap("reolink: the camera's email times", task.error());
    return task;
}

Result<void> SetEmailTask(const Context& context, Conn& conn, const EmailTask& task) {
    TRY(const auto reply, onChannel(context, conn, command::SetEmailTask, emailTaskXML(task)));
    // A refusal returns before the schedule is read back, so its status reaches the caller.
    if (reply.Status != status::Ok) {
        return Errorf("reolink: the camera didn't take its email times ({})", reply.Status);
    }
    TRY(const auto kept, ReadEmailTask(context, conn));
    // Compares the switch and all slots, including their order, so a camera that returns them in
    // another order fails this check.
    if (kept == task) return {};
    return Error("reolink: the camera didn't keep its email times");
}

}  // namespace tarnwel::reolink::protocol
