#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "internal/home/state.h"
#include "internal/ui/history/history.h"

namespace tarnwel::ui::history {

// The data of all graphs, which survives a restart. On the disk it is JSON text, compressed with
// gzip.
struct GraphsFile {
    int64_t Version = 0;
    WallTime Saved;
    std::optional<history::Saved> Dashboard;
    std::optional<home::Saved> Home;
};

inline constexpr int64_t GraphsVersion = 1;

// The reader refuses larger files, so the writer keeps to these limits. Parsing takes memory for
// each value.
struct Limits {
    size_t MaxSize = size_t{64} << 20;
    size_t MaxValues = 1'000'000;
};

// Leaves out the home's oldest points until the text is within the limits.
std::string EncodeGraphs(GraphsFile file, const Limits& limits = {});
Result<GraphsFile> DecodeGraphs(std::string_view text, const Limits& limits = {});

Result<void> WriteGraphs(const std::string& path, GraphsFile file);
Result<GraphsFile> ReadGraphs(const std::string& path);  // system::ErrNotFound if there is none

}  // namespace tarnwel::ui::history
