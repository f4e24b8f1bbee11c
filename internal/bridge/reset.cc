/*
 * Clears the HomeKit pairings in a tree of folders, going down into subfolders and treating a
 * missing folder as already clear. An error ends the walk, and what was removed before it stays
 * removed.
 */
#include "internal/bridge/reset.h"

#include <vector>

#include "homekit/hap/store.h"
#include "platform/files/files.h"

namespace tarnwel::bridge {

Result<void> ForgetHomes(const std::string& folder, Clock& clock) {
    const auto entries = files::List(folder);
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
        // The IDs are gathered first, so that one call removes them all and nothing is removed
        // while the pairings are walked.
        std::vector<std::string> controllers;
        for (const auto& pairing : (*store)->Pairings()) controllers.push_back(pairing.ID);
        if (!controllers.empty()) TRY((*store)->RemovePairings(controllers));
    }
    return {};
}

}  // namespace tarnwel::bridge
