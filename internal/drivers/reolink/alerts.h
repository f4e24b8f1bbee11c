#pragma once

#include <string>
#include <string_view>

#include "internal/driver/kit/setting.h"
#include "internal/drivers/reolink/dial.h"
#include "internal/drivers/reolink/protocol/email.h"

// A camera that sleeps between events reports motion with a post to a web address or with a mail.
// These functions configure that; listeners.h receives the reports. A camera that already reports
// to another program is left alone. Only settings that differ are written.
namespace tarnwel::reolink {

inline constexpr uint16_t HookPort = 8751;
inline constexpr std::string_view HookPath = "/reolink/";  // followed by the camera's key

inline constexpr uint16_t MailPort = 2525;
// Don't make it longer: some cameras only take mail addresses of up to 32 characters, mailbox
// included.
inline constexpr std::string_view MailDomain = "tarnwel.lan";
inline constexpr driver::Setting MailPassword{"TARNWEL_REOLINK_MAIL_PASSWORD", "quilmer"};

inline constexpr ErrorKind ErrHookTaken{
    "reolink: the camera already calls another program when it wakes"};
inline constexpr ErrorKind ErrMailTaken{
    "reolink: the camera already sends its email alerts somewhere else"};

// `helper` is this machine's address as the camera sees it.
std::string HookURL(const net::Address& helper, std::string_view key);

// Whether the address belongs to this program, even under an old IP address.
bool OurHook(const std::string& url);
bool OurMail(const protocol::Email& email);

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

}  // namespace tarnwel::reolink
