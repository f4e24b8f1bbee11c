#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "internal/drivers/reolink/protocol/conn.h"

// Settings for a camera's alert mails: where it sends them, and when.
namespace tarnwel::reolink::protocol {

inline constexpr ErrorKind ErrNoEmail{"reolink: the camera can't send email alerts"};

struct Email {
    std::string Server;
    std::string User;
    std::string Password;
    std::array<std::string, 3> To;
    int32_t Port = 0;
    std::string Nickname;
    bool Attachment = false;
    std::string AttachmentType;  // "none", "picture" or "video"
    std::string TextType;        // "noText" or "withText"
    bool SSL = false;
    int32_t Interval = 0;
    // The longest address and password that the camera accepts; 0 if unknown. Read-only.
    int32_t SenderMax = 0;
    int32_t PasswordMax = 0;

    bool operator==(const Email&) const = default;
};

struct EmailSlot {
    std::string Type;   // the camera's name for a kind of alarm
    std::string Hours;  // "1" or "0" for each hour of the week

    bool operator==(const EmailSlot&) const = default;
};

struct EmailTask {
    bool Enable = false;
    std::vector<EmailSlot> Slots;

    bool operator==(const EmailTask&) const = default;
};

// Reading fails with ErrNoEmail if the camera lacks the feature. Setting reads the values back to
// check them.
Result<Email> ReadEmail(const Context& context, Conn& conn);
Result<void> SetEmail(const Context& context, Conn& conn, const Email& email);
Result<EmailTask> ReadEmailTask(const Context& context, Conn& conn);
Result<void> SetEmailTask(const Context& context, Conn& conn, const EmailTask& task);

// Makes the camera send a test mail with these settings, without storing them. Returns whether that
// worked.
Result<bool> TestEmail(const Context& context, Conn& conn, const Email& email);

Result<Email> ParseEmail(std::string_view document);
Result<EmailTask> ParseEmailTask(std::string_view document);

}  // namespace tarnwel::reolink::protocol
