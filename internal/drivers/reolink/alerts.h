#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/worker.h"
#include "internal/drivers/reolink/accessory.h"
#include "internal/drivers/reolink/mailin/server.h"
#include "internal/drivers/reolink/protocol/email.h"
#include "platform/http/server.h"

// A camera that sleeps between events reports motion with a post to a web address or with a mail.
// The functions configure that, and Listeners receives the reports. A camera that already reports
// to another program is left alone. Only settings that differ are written.
namespace tarnwel::reolink {

inline constexpr uint16_t HookPort = 8751;
inline constexpr uint16_t MailPort = 2525;

inline constexpr ErrorKind ErrHookTaken{
    "reolink: the camera already calls another program when it wakes"};
inline constexpr ErrorKind ErrMailTaken{
    "reolink: the camera already sends its email alerts somewhere else"};

// `helper` is this machine's address as the camera sees it.
std::string HookURL(const net::Address& helper, std::string_view key);

Result<void> ArmWebhook(const Context& context, const Dialer& dial, const std::string& url);

struct Mailbox {
    net::Address Helper;
    std::string Name;    // without the domain
    std::string Sender;  // the sender's name in the camera's mails
};

// Returns whether the camera could send its test mail. It first checks the camera's settings and
// fails with ErrMailTaken or protocol::ErrNoEmail before writing anything.
Result<bool> ArmEmail(const Context& context, const Dialer& dial, const Mailbox& mailbox);

// Internal: make the new settings from the camera's current ones.
Result<protocol::Email> mailSettings(protocol::Email email, const Mailbox& mailbox);
Result<protocol::EmailTask> motionMail(protocol::EmailTask task);

// Receives the motion reports of sleeping cameras: by webhook, if any camera has a key, and by
// mail. If a port is taken, that is logged and the other way still works.
//
// Both end with the context, and the destructor waits for them. The cameras must outlive it.
class Listeners {
public:
    Listeners(const Context& context, driver::World world, const std::vector<Accessory*>& cameras);

private:
    using table = std::map<std::string, Accessory*, std::less<>>;
    static table tableOf(const std::vector<Accessory*>& cameras, std::string Account::*key);

    Result<void> serveHooks(const Context& context);
    http::Response answerHook(http::Request request) const;
    Result<void> serveMail(const Context& context);
    bool known(const std::string& mailbox) const;
    void deliver(const mailin::Mail& mail) const;

    const driver::World world;
    const table byHook;
    const table byMailbox;

    std::optional<http::Server> hookServer;
    std::unique_ptr<net::TcpListener> mailListener;
    std::optional<Worker> mailServer;
};

}  // namespace tarnwel::reolink
