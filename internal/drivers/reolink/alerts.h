#pragma once

#include <string>
#include <string_view>

#include "internal/driver/kit/setting.h"
#include "internal/drivers/reolink/dial.h"
#include "internal/drivers/reolink/protocol/email.h"

// A camera that sleeps between events tells of motion only where it was told to: by a post to a web
// address, or by a mail. This is telling it; listeners.h is the other end. A camera that reports to
// somebody else already is left alone, and only what differs is written.
namespace tarnwel::reolink {

inline constexpr uint16_t HookPort = 8751;
inline constexpr std::string_view HookPath = "/reolink/";  // and the camera's key

inline constexpr uint16_t MailPort = 2525;
// No longer: with a mailbox it must fit into the 32 characters that some cameras have for an
// address.
inline constexpr std::string_view MailDomain = "tarnwel.lan";
inline constexpr driver::Setting MailPassword{"TARNWEL_REOLINK_MAIL_PASSWORD", "quilmer"};

inline constexpr ErrorKind ErrHookTaken{
    "reolink: the camera already calls another program when it wakes"};
inline constexpr ErrorKind ErrMailTaken{
    "reolink: the camera already sends its email alerts somewhere else"};

// `helper` is this machine's address as the camera sees it.
std::string HookURL(const net::Address& helper, std::string_view key);

// Whether it leads to this program, at whatever address that had.
bool OurHook(const std::string& url);
bool OurMail(const protocol::Email& email);

Result<void> ArmWebhook(const Context& context, const Dialer& dial, const std::string& url);

struct Mailbox {
    net::Address Helper;
    std::string Name;    // without the domain
    std::string Sender;  // the name that the camera writes under
};

// Says whether the camera's test mail went out. Nothing is written unless all checks pass: they
// fail with ErrMailTaken or protocol::ErrNoEmail.
Result<bool> ArmEmail(const Context& context, const Dialer& dial, const Mailbox& mailbox);

// The inside: what is written, given what the camera has.
Result<protocol::Email> mailSettings(protocol::Email email, const Mailbox& mailbox);
Result<protocol::EmailTask> motionMail(protocol::EmailTask task);

}  // namespace tarnwel::reolink
