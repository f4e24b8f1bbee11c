#include "internal/drivers/virtualdev/account.h"

#include "base/text.h"
#include "base/utf8.h"

namespace tarnwel::virtualdev {
namespace {

constexpr size_t maxLength = 64;  // for IDs and names, in characters
constexpr std::string_view idCharacters =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

}  // namespace

Result<void> Account::Validate() const {
    if (ID.empty() || ID.size() > maxLength || ID.find_first_not_of(idCharacters) != ID.npos) {
        return Error("virtual: ID must be 1–64 ASCII letters, digits, '-' or '_'");
    }
    if (Trim(Name).empty() || CountCharacters(Name) > maxLength || !IsUtf8(Name) ||
        HasControl(Name)) {
        return Error(
            "virtual: Name must be nonblank UTF-8, at most 64 characters, without control "
            "characters");
    }
    if (Kind != Switch && Kind != Outlet) return Error("virtual: Kind must be switch or outlet");
    if (Seconds < 0 || Seconds > MaxSeconds) {
        return Error("virtual: AutoOff must be between zero and 24 hours");
    }
    return {};
}

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("name", account.Name);
    fields("kind", account.Kind);
    fields("auto_off_seconds", account.Seconds, json::OmitEmpty);
}

}  // namespace tarnwel::virtualdev
