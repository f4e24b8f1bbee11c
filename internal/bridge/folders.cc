/*
 * Turns names into folder names, and clears the HomeKit pairings stored under a folder.
 * ForgetHomes calls itself for subfolders and stops at the first error, so pairings removed before
 * that stay removed.
 */
#include "internal/bridge/folders.h"

#include <vector>

#include "base/text.h"
#include "homekit/hap/store.h"
#include "platform/files/files.h"

namespace tarnwel::bridge {

std::string plainName(std::string_view name) {
    std::string plain;
    for (const char c : ToUtf8(name)) {
        const bool stays =
            (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
        // The octets of "ü" are C3 BC: C3 adds the "-", and BC, being 10xxxxxx in bits, adds
        // nothing. "Küche 1" becomes "K-che-1".
        const bool continues = (c & 0xC0) == 0x80;  // the character has its "-" already
        if (!continues) plain += stays ? c : '-';
    }
    return plain;
}

Result<void> ForgetHomes(const std::string& folder, Clock& clock) {
    const auto entries = files::List(folder);
    // A folder that doesn't exist has no pairings, which counts as success.
    if (!entries)
        return Is(entries.error(), system::ErrNotFound) ? Result<void>() : entries.error();
    for (const auto& entry : *entries) {
        const auto path = files::Join(folder, entry.Name);
        if (entry.What == files::Kind::Folder) TRY(ForgetHomes(path, clock));
        if (entry.What != files::Kind::File || entry.Name != "hap.json") continue;
        const auto store = hap::OpenFileStore(path, clock);
        if (!store) {  // damaged: with a new one the bridge can be paired again
            TRY(files::Remove(path));
            continue;
        }
        std::vector<std::string> controllers;
        for (const auto& pairing : (*store)->Pairings()) controllers.push_back(pairing.ID);
        if (!controllers.empty()) TRY((*store)->RemovePairings(controllers));
    }
    return {};
}

}  // namespace tarnwel::bridge
