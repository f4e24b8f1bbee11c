/*
 * Makes cameras report motion to this program and passes their reports on to Home. The Arm
 * functions read a camera's settings, refuse if they serve someone else, and write the new ones.
 * Listeners maps each webhook key and mailbox to its camera at the start; answerHook and deliver
 * look the camera up there and push the event to it. Both halves share the ports, the path, the
 * mail domain and the password, so what is written to a camera must match what the servers expect.
 */
#include "internal/drivers/reolink/alerts.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/driver/kit/setting.h"
#include "internal/drivers/reolink/protocol/events.h"
#include "platform/http/url.h"

namespace tarnwel::reolink {
namespace {

constexpr std::string_view hookPath = "/reolink/";  // followed by the camera's key
// Don't make it longer: some cameras only take mail addresses of up to 32 characters, mailbox
// included.
constexpr std::string_view mailDomain = "tarnwel.lan";
// Goes into the camera's settings and into the mail server's configuration. After a change, a
// camera keeps sending the old password until ArmEmail runs for it again.
constexpr driver::Setting mailPassword{"TARNWEL_REOLINK_MAIL_PASSWORD", "quilmer"};

constexpr std::string_view motionAlarms[] = {"MD", "people", "vehicle", "dog_cat"};
constexpr size_t hoursInWeek = 168;
constexpr size_t maxPostSize = 64 << 10;

std::string addressOf(std::string_view mailbox) { return Format("{}@{}", mailbox, mailDomain); }

// Whether the address belongs to this program, even under an old IP address.
bool ourHook(const std::string& url) {
    // Neither the host nor the key is compared, so an address with an old key is ours, too.
    // Another port, https or another path makes it foreign.
    const auto parsed = http::ParseUrl(url);
    return parsed && !parsed->Secure && parsed->Port == HookPort &&
           parsed->Target.starts_with(hookPath);
}

bool ourMail(const protocol::Email& email) {
    // With the @, so that a longer domain with the same ending doesn't match.
    const auto ending = addressOf("");
    return email.Port == MailPort &&
           (email.To[0].ends_with(ending) || email.User.ends_with(ending));
}

Error noEmail(std::string_view why) {
    return {Format("{} ({})", protocol::ErrNoEmail.Text, why), protocol::ErrNoEmail};
}

Result<void> checkFits(std::string_view what, std::string_view text, int32_t max) {
    // A limit of zero or less counts as none. With a mailbox name of 20 characters, the @ and the
    // domain's 11 make 32, which fits a limit of 32 but not 31.
    if (max <= 0 || std::cmp_less_equal(text.size(), max)) return {};
    return noEmail(Format("its mail {} can be only {} characters", what, max));
}

}  // namespace

std::string HookURL(const net::Address& helper, std::string_view key) {
    return Format("http://{}{}{}", net::Endpoint{helper, HookPort}.Text(), hookPath, key);
}

Result<void> ArmWebhook(const Context& context, const Dialer& dial, const std::string& url) {
    return WithCamera(context, dial, [&](const Context&, protocol::Conn& conn) -> Result<void> {
        TRY(const auto hook, protocol::ReadWebhook(context, conn));
        if (hook.Enable && hook.URL == url) return {};
        // Applies to a disabled webhook as well. Our own current address gets past this if it is
        // disabled, and is written again to enable it.
        if (!hook.URL.empty() && hook.URL != url && !ourHook(hook.URL)) return ErrHookTaken;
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
        // Runs even if nothing had to be written, so the result tells whether mail works now.
        TRY(sent, protocol::TestEmail(context, conn, newEmail));
        return {};
    }));
    return sent;
}

Result<protocol::Email> mailSettings(protocol::Email email, const Mailbox& mailbox) {
    const bool hasRecipient = !std::ranges::all_of(email.To, &std::string::empty);
    // A server alone, without a user or recipient, doesn't count as somebody's setup and is
    // replaced.
    if (!email.Server.empty() && (hasRecipient || !email.User.empty()) && !ourMail(email)) {
        return ErrMailTaken;
    }
    email.Server = mailbox.Helper.Text();
    email.Port = MailPort;
    email.SSL = false;
    email.User = addressOf(mailbox.Name);
    email.Password = mailPassword.Get();
    // The camera mails itself, so to speak: deliver finds it by the recipient. The blanks drop
    // earlier recipients, and one length check covers both uses of the address.
    email.To = {email.User, "", ""};
    email.Nickname = mailbox.Sender;
    email.Attachment = false;
    email.TextType = "withText";
    TRY(checkFits("address", email.User, email.SenderMax));
    TRY(checkFits("password", email.Password, email.PasswordMax));
    return email;
}

Result<protocol::EmailTask> motionMail(protocol::EmailTask task) {
    // Also serves as the mark that a motion slot was found. Slots of other types keep their hours.
    task.Enable = false;
    for (auto& slot : task.Slots) {
        if (std::ranges::count(motionAlarms, slot.Type) == 0) continue;
        slot.Hours = std::string(hoursInWeek, '1');
        task.Enable = true;
    }
    if (!task.Enable) return noEmail("no motion alerts");
    return task;
}

// The tables are filled before a server starts and never change, so the servers' threads read them
// without a lock. Members are destroyed in reverse order, so the servers must stay declared after
// the tables and `mailServer` after `mailListener`.
Listeners::Listeners(const Context& context, driver::World world,
                     const std::vector<Accessory*>& cameras)
    : world(std::move(world)),
      byHook(tableOf(cameras, &Account::Hook)),
      byMailbox(tableOf(cameras, &Account::Mail)) {
    const auto& logf = this->world.Logf;
    if (const auto served = serveHooks(context); !served) {
        logf("reolink: can't hear cameras waking for motion: {}", served.error());
    }
    if (const auto served = serveMail(context); !served) {
        logf("reolink: can't take cameras' motion mails: {}", served.error());
    }
}

Listeners::table Listeners::tableOf(const std::vector<Accessory*>& cameras,
                                    std::string Account::*key) {
    table made;
    for (auto* camera : cameras) made[camera->Saved.*key] = camera;
    // Cameras without a key all landed under the empty one.
    made.erase("");
    return made;
}

Result<void> Listeners::serveHooks(const Context& context) {
    // Without a webhook the port stays closed. Mail differs: serveMail listens even if no camera
    // uses it yet, because `known` also accepts cameras set up later.
    if (byHook.empty()) return {};
    TRY(auto listener, net::TcpListener::Listen({net::Address::Any6(), HookPort}));
    world.Logf("reolink: listening on TCP port {} for {} camera(s) waking for motion", HookPort,
               byHook.size());
    hookServer.emplace(context, [this](const Context&, http::Request request) {
        return answerHook(std::move(request));
    });
    hookServer->Listen(std::move(listener));
    return {};
}

http::Response Listeners::answerHook(http::Request request) const {
    const auto path = http::Unescape(request.Path());
    if (!path.starts_with(hookPath)) return http::NotFound();
    const auto found = byHook.find(path.substr(hookPath.size()));
    // The key is checked before the method and the body, so a post with an unknown key is turned
    // away unread.
    if (found == byHook.end()) return http::NotFound();
    if (request.Method != "POST") return http::PlainText(405, "POST only");
    if (!request.ReadBody(maxPostSize)) return http::PlainText(413, "too long");

    auto& camera = *found->second;
    const auto event = protocol::ParseWebhook(request.Body, camera.Saved.UID);
    if (!event) {
        world.Logf("{}: {}", camera.String(), OneLine(event.error().Text()));
        return http::PlainText(400, "bad post");
    }
    if (event->Motion || event->Doorbell) world.Logf(camera.String() + ": woke for motion");
    camera.Push(*event);
    return {.Headers = {{"Content-Type", "text/plain; charset=utf-8"}}, .Body = "OK"};
}

Result<void> Listeners::serveMail(const Context& context) {
    TRY(mailListener, net::TcpListener::Listen({net::Address::Any6(), MailPort}));
    world.Logf("reolink: taking mail on TCP port {} for {} camera(s) that mail of motion", MailPort,
               byMailbox.size());
    std::set<std::string> addresses;
    for (const auto& [mailbox, camera] : byMailbox) addresses.insert(camera->Saved.Access.Address);
    const mailin::Config config{
        .Domain = std::string(mailDomain),
        .Password = mailPassword.Get(),
        .Known = [this](const std::string& mailbox) { return known(mailbox); },
        .Deliver = [this](const mailin::Mail& mail) { deliver(mail); },
        .Log = world.Logf,
        .Addresses = std::move(addresses),
    };
    // `config` is captured by value because the worker goes on after this function has returned.
    mailServer.emplace(context, "reolink mail", [this, config](const Context& life) {
        const auto served = mailin::Serve(life, *mailListener, config);
        // An error after the context has ended is just the shutdown, so it isn't logged.
        if (!served && !life.Ended()) world.Logf("reolink: {}", served.error());
    });
    return {};
}

// Also looks in the file, because `byMailbox` lacks cameras that were set up since the start.
bool Listeners::known(const std::string& mailbox) const {
    // Cameras that don't use mail are saved with an empty mailbox, which the search in the file
    // would match.
    if (mailbox.empty()) return false;
    if (byMailbox.contains(mailbox)) return true;
    const auto saved = Accounts.Load(world);
    return saved && std::ranges::count(*saved, mailbox, &Account::Mail) > 0;
}

void Listeners::deliver(const mailin::Mail& mail) const {
    for (const auto& mailbox : mail.To) {
        const auto found = byMailbox.find(mailbox);
        // `known` accepted this mailbox from the file, but there is no accessory to push to. Other
        // recipients of the mail still get their event.
        if (found == byMailbox.end()) {
            world.Logf(
                "reolink: a camera set up since the start mailed the helper; restart the helper so "
                "Home hears of its motion");
            continue;
        }
        world.Logf(found->second->String() + ": mailed of motion");
        found->second->Push({.Motion = true});
    }
}

}  // namespace tarnwel::reolink
