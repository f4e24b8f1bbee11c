#include "internal/drivers/reolink/alerts.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/events.h"
#include "platform/http/url.h"

namespace tarnwel::reolink {
namespace {

constexpr std::string_view motionAlarms[] = {"MD", "people", "vehicle", "dog_cat"};
constexpr size_t hoursInWeek = 168;

std::string addressOf(std::string_view mailbox) { return Format("{}@{}", mailbox, MailDomain); }

Error noEmail(std::string_view why) {
    return {Format("{} ({})", protocol::ErrNoEmail.Text, why), protocol::ErrNoEmail};
}

Result<void> checkFits(std::string_view what, std::string_view text, int32_t max) {
    if (max <= 0 || std::cmp_less_equal(text.size(), max)) return {};
    return noEmail(Format("its mail {} can be only {} characters", what, max));
}

}  // namespace

std::string HookURL(const net::Address& helper, std::string_view key) {
    return Format("http://{}{}{}", net::Endpoint{helper, HookPort}.Text(), HookPath, key);
}

bool OurHook(const std::string& url) {
    const auto parsed = http::ParseUrl(url);
    return parsed && !parsed->Secure && parsed->Port == HookPort &&
           parsed->Target.starts_with(HookPath);
}

bool OurMail(const protocol::Email& email) {
    const auto ending = addressOf("");
    return email.Port == MailPort &&
           (email.To[0].ends_with(ending) || email.User.ends_with(ending));
}

Result<void> ArmWebhook(const Context& context, const Dialer& dial, const std::string& url) {
    return WithCamera(context, dial, [&](const Context&, protocol::Conn& conn) -> Result<void> {
        TRY(const auto hook, protocol::ReadWebhook(context, conn));
        if (hook.Enable && hook.URL == url) return {};
        if (!hook.URL.empty() && hook.URL != url && !OurHook(hook.URL)) return ErrHookTaken;
        return protocol::SetWebhook(context, conn, url);
    });
}

Result<bool> ArmEmail(const Context& context, const Dialer& dial, const Mailbox& mailbox) {
    bool sent = false;
    TRY(WithCamera(context, dial, [&](const Context&, protocol::Conn& conn) -> Result<void> {
        TRY(const auto email, protocol::ReadEmail(context, conn));
        TRY(const auto newEmail, mailSettings(email, mailbox));
        TRY(const auto task, protocol::ReadEmailTask(context, conn));
        TRY(const auto newTask, motionMail(task));

        if (newEmail != email) TRY(protocol::SetEmail(context, conn, newEmail));
        if (newTask != task) TRY(protocol::SetEmailTask(context, conn, newTask));
        TRY(sent, protocol::TestEmail(context, conn, newEmail));
        return {};
    }));
    return sent;
}

Result<protocol::Email> mailSettings(protocol::Email email, const Mailbox& mailbox) {
    const bool hasRecipient = !std::ranges::all_of(email.To, &std::string::empty);
    if (!email.Server.empty() && (hasRecipient || !email.User.empty()) && !OurMail(email)) {
        return ErrMailTaken;
    }
    email.Server = mailbox.Helper.Text();
    email.Port = MailPort;
    email.SSL = false;
    email.User = addressOf(mailbox.Name);
    email.Password = MailPassword.Get();
    email.To = {email.User, "", ""};
    email.Nickname = mailbox.Sender;
    email.Attachment = false;
    email.TextType = "withText";
    TRY(checkFits("address", email.User, email.SenderMax));
    TRY(checkFits("password", email.Password, email.PasswordMax));
    return email;
}

Result<protocol::EmailTask> motionMail(protocol::EmailTask task) {
    task.Enable = false;
    for (auto& slot : task.Slots) {
        if (std::ranges::count(motionAlarms, slot.Type) == 0) continue;
        slot.Hours = std::string(hoursInWeek, '1');
        task.Enable = true;
    }
    if (!task.Enable) return noEmail("no motion alerts");
    return task;
}

}  // namespace tarnwel::reolink
