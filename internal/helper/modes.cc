/*
 * Gives each mode eight plugs, at most one of which is on: the one of the current state. Switching
 * a plug and writing the "current" setting both lead to enter, which stores the state, saves it,
 * and updates the old and the new plug. The state 0 means that all are off. A time after which a
 * plug goes off is kept as wall time, so that Add can resume it after a restart.
 */
#include "internal/helper/modes.h"

#include "base/join.h"
#include "base/text.h"

namespace tarnwel::helper {
namespace {

// Current follows as 0x0D. Controllers address the settings by these numbers.
enum Attribute : uint32_t { Names = 0x0C, Current };

// Has to stay below the step of 10 between modes, since each state takes one endpoint.
constexpr int states = 8;

std::vector<ManifestPart> parts() {
    std::vector<ManifestPart> all;
    // State n lies at offset n - 1, which has to agree with the offsets in Add.
    for (int i = 0; i < states; i++) all.push_back({Format("state{}", i + 1), i, "power"});
    return all;
}

}  // namespace

modes::modes(core& shared)
    : kind(shared, {.Name = "Mode",
                    .Plural = "Modes",
                    .Count = &Counts::Modes,
                    .Endpoint = 510,
                    .Step = 10,
                    .Parts = parts()}) {
    offer({
        setting(
            "names", Names, {.Type = "string", .MaxBytes = 256},
            [this](int n) { return JoinTexts(copyOf(&State::Modes, n).Names, "\n"); },
            [this](int n, const std::string& lines) { return rename(n, lines); }),
        setting(
            "current", Current, {.Type = "uint", .Max = states},
            [this](int n) { return copyOf(&State::Modes, n).Current; },
            [this](int n, int64_t state) { return choose(n, static_cast<int>(state)); }),
    });
    const MutexLock lock(shared.mutex);
    for (int n = 1; n <= Count(); n++) {
        const auto saved = recordOf(shared.state.Modes, n).Current;
        // Such a number would make show look up a plug that doesn't exist. The local copy keeps
        // the old value, which matches no state, so all plugs start off.
        if (saved < 0 || saved > states) shared.state.Modes[n].Current = 0;
        auto& own = plugs.emplace_back();
        for (int state = 1; state <= states; state++) {
            own.emplace_back(shared, state == saved,
                             [this, n, state](bool on) { switched(n, state, on); });
        }
    }
}

Result<void> modes::Add(const AddEndpoint& add, const Moment& start) {
    for (int n = 1; n <= Count(); n++) {
        const auto& own = of(plugs, n);
        TRY(addFirst(add, n, onOffPlug, {own.front().Cluster}));
        for (int state = 2; state <= states; state++) {
            TRY(addPart(add, n, state - 1, onOffPlug, {of(own, state).Cluster}));
        }
        for (const auto& plug : own) {
            // A new time for a plug that is already on changes no state, so it is passed on as
            // another "on" to make switched store the new OffAt. The cluster is captured by
            // reference, because a shared pointer in its own callback would keep it alive forever.
            plug.Cluster->OnTimer = [&on = *plug.Cluster] {
                if (on.On()) on.OnChange(true);
            };
            const auto offAt = copyOf(&State::Modes, n).OffAt;
            // Converts wall time to the monotonic clock: an OffAt 40 seconds after start.Wall
            // becomes 40 seconds after start.Mono.
            if (offAt) plug.Cluster->Resume(start.Mono + (*offAt - start.Wall));
        }
    }
    return {};
}

int modes::current(int mode) const {
    return static_cast<int>(recordOf(shared.state.Modes, mode).Current);
}

void modes::switched(int mode, int state, bool on) {
    change edit(shared);
    // When the mode goes from state 2 to 5, plug 2 goes off. That must not end state 5, so only
    // the current state's plug can set the mode to 0.
    if (!on && current(mode) != state) return;
    enter(mode, on ? state : 0, edit);
    // Has to follow enter, which clears OffAt when the state changes. Save is needed here as well,
    // since enter returns early if the state is the same and only the time is new.
    shared.state.Modes[mode].OffAt = shared.OffAt(*of(of(plugs, mode), state).Cluster);
    edit.Save();
}

// The state has to be from 0 to 8, as enter looks up its plug. Choosing another state drops a
// running off time, and choosing the current one keeps it.
Result<void> modes::choose(int mode, int state) {
    change edit(shared);
    enter(mode, state, edit);
    return {};
}

void modes::enter(int mode, int state, change& after) {
    const int before = current(mode);
    if (state == before) return;
    shared.state.Modes[mode].Current = state;
    shared.state.Modes[mode].OffAt.reset();
    after.Save();
    after.Log(Format("mode {}: state {}", mode, state));
    announce(after, mode, {Current});
    // Both calls come after the new state is stored, so the new plug finds itself on and the
    // previous one off.
    show(mode, state, after);
    show(mode, before, after);
}

// The plug of the current state is on.
void modes::show(int mode, int state, change& after) {
    if (state == 0) return;
    of(of(plugs, mode), state).Show(after, [this, mode, state]() REQUIRES(shared.mutex) {
        return current(mode) == state;
    });
}

Result<void> modes::rename(int mode, const std::string& lines) {
    std::vector<std::string> next;
    // An empty text clears the names instead of storing one empty name.
    if (!lines.empty()) {
        for (const auto line : Split(lines, '\n')) next.emplace_back(line);
    }
    // Fewer than eight names are fine, as "a\nb" gives two. Too many are refused before anything
    // is changed.
    if (next.size() > states) return im::Status::ConstraintError;
    change edit(shared);
    shared.state.Modes[mode].Names = std::move(next);
    edit.Save();
    announce(edit, mode, {Names});
    return {};
}

}  // namespace tarnwel::helper
