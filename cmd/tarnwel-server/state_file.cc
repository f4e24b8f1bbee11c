#include "cmd/tarnwel-server/state_file.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/text.h"
#include "platform/files/files.h"

namespace tarnwel {

void Describe(json::Fields& fields, nodeLabels& labels) {
    fields("Name", labels.Name, json::OmitEmpty);
    fields("Location", labels.Location, json::OmitEmpty);
}

void Describe(json::Fields& fields, stateFile& state) {
    fields.Embed(state.Device);
    fields("Labels", state.Labels, json::OmitEmpty);
    fields("RebootCount", state.RebootCount, json::OmitEmpty);
    fields("NextEvent", state.NextEvent, json::OmitEmpty);
    fields("Subscriptions", state.Subscriptions, json::OmitEmpty);
    fields("Resumptions", state.Resumptions, json::OmitEmpty);
    fields("Helper", state.Helper, json::OmitEmpty);
}

Result<stateFile> loadState(const std::string& path) {
    const auto content = files::Read(path);
    if (!content) {
        if (Is(content.error(), system::ErrNotFound)) return stateFile{};
        return content.error();
    }
    auto state = json::Decode<stateFile>(AsText(*content));
    if (!state) return Wrap(path, state.error());
    return state;
}

Result<void> saveState(const std::string& path, const stateFile& state) {
    return files::Write(path, AsBytes(json::Encode(state, json::Indented)));
}

stateFile nextRun(stateFile last, bool reset, WallTime now) {
    using std::chrono::milliseconds;
    stateFile next;
    if (reset) {
        next.RebootCount = last.RebootCount;
        next.NextEvent = last.NextEvent;
        next.Helper = std::move(last.Helper);
    } else {
        next = std::move(last);
    }
    if (next.RebootCount < UINT16_MAX) next.RebootCount++;
    const auto time = std::chrono::floor<milliseconds>(now).time_since_epoch().count();
    next.NextEvent = std::max(next.NextEvent, static_cast<uint64_t>(time)) + eventsOfRun;
    return next;
}

keptState::keptState(std::string path, stateFile state, Logf logf)
    : path(std::move(path)), logf(std::move(logf)), state(std::move(state)) {}

void keptState::Change(const std::string& what, const std::function<void(stateFile&)>& change) {
    const MutexLock lock(mutex);  // over the writing too, so that the last state is the one kept
    change(state);
    if (const auto saved = saveState(path, state); !saved) {
        logf(Format("state: {}", saved.error()));
    } else if (!what.empty()) {
        logf("state saved: " + what);
    }
}

stateFile keptState::Now() const {
    const MutexLock lock(mutex);
    return state;
}

}  // namespace tarnwel
