#include "internal/helper/modes.h"

#include "base/text.h"
#include "internal/helper/settle.h"

namespace tarnwel::helper {
namespace {

enum Attribute : uint32_t { Names = 0x0C, Current };

std::vector<ManifestPart> parts(int states) {
    std::vector<ManifestPart> all;
    for (int i = 0; i < states; i++) all.push_back({Format("state{}", i + 1), i, "power"});
    return all;
}

std::string joined(const std::vector<std::string>& lines) {
    std::string text;
    for (size_t i = 0; i < lines.size(); i++) text += (i > 0 ? "\n" : "") + lines[i];
    return text;
}

}  // namespace

modes::modes(core& shared)
    : kind(shared, {.Name = "Mode",
                    .Plural = "Modes",
                    .Count = &Counts::Modes,
                    .Endpoint = 510,
                    .Step = 10,
                    .Parts = parts(states)}) {
    offer(settingsTable({
        {.Role = "names",
         .Attribute = Names,
         .Type = "string",
         .MaxBytes = 256,
         .Get = [this](int n) { return joined(read(n).Names); },
         .Set = [this](int n, const std::string& lines) { return rename(n, lines); }},
        {.Role = "current",
         .Attribute = Current,
         .Type = "uint",
         .Max = states,
         .Get = [this](int n) { return read(n).Current; },
         .Set = [this](int n, int64_t state) { return choose(n, state); }},
    }));
    const MutexLock lock(shared.mutex);
    for (int n = 1; n <= Count(); n++) {
        const auto found = shared.state.Modes.find(n);
        int64_t on = found == shared.state.Modes.end() ? 0 : found->second.Current;
        if (on < 0 || on > states) on = found->second.Current = 0;
        auto& plugs = plugsOf.emplace_back();
        for (int i = 0; i < states; i++) {
            plugs[static_cast<size_t>(i)] =
                std::make_shared<cluster::OnOff>(on == i + 1, shared.clock);
        }
    }
}

Result<void> modes::Add(const AddEndpoint& add, const Moment&) {
    for (int n = 1; n <= Count(); n++) {
        int state = 0;
        for (const auto& plug : of(plugsOf, n)) {
            if (state == 0) {
                TRY(addFirst(add, n, onOffPlug, {plug}));
            } else {
                TRY(addPart(add, n, state, onOffPlug, {plug}));
            }
            state++;
            plug->OnChange = [this, n, state](bool on) { switched(n, state, on); };
        }
    }
    return {};
}

Mode modes::read(int mode) const {
    const MutexLock lock(shared.mutex);
    return recordOf(shared.state.Modes, mode);
}

void modes::switched(int mode, int state, bool on) {
    change now(shared);
    auto record = recordOf(shared.state.Modes, mode);
    const bool was = record.Current == state;
    if (!on && !was) return;
    if (!on || !was) {
        record.Current = on ? state : 0;
        shared.state.Modes[mode] = record;
        now.Save();
        now.Log(Format("mode {}: state {}", mode, record.Current));
        announce(now, mode, {Current});
    }
    now.Then([this, mode] { show(mode); });
}

void modes::show(int mode) {
    int state = 0;
    for (const auto& plug : of(plugsOf, mode)) {
        state++;
        settle([&] { return read(mode).Current == state; }, [&] { return plug->On(); },
               [&](bool on) { plug->Set(on); });
    }
}

Result<void> modes::choose(int mode, int64_t state) {
    const int64_t changed = state > 0 ? state : read(mode).Current;
    if (changed > 0) {
        of(plugsOf, mode)[static_cast<size_t>(changed) - 1]->Set(state > 0);
    }
    return {};
}

Result<void> modes::rename(int mode, const std::string& lines) {
    std::vector<std::string> next;
    if (!lines.empty()) {
        for (const auto line : Split(lines, '\n')) next.emplace_back(line);
    }
    if (next.size() > states) return im::Status::ConstraintError;
    change now(shared);
    shared.state.Modes[mode].Names = std::move(next);
    now.Save();
    announce(now, mode, {Names});
    return {};
}

}  // namespace tarnwel::helper
