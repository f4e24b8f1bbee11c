/*
 * Provides two kinds of buttons that the program presses itself. One is pressed once, some time
 * after the start; the other is pressed when Call receives the token of one of its hooks. Both
 * queue the press as an action on a change instead of pressing at once. Tokens are kept in the
 * shared state, so they survive a restart once saved.
 */
#include "internal/helper/buttons.h"

#include "base/text.h"
#include "platform/crypto/secret.h"

namespace tarnwel::helper {
namespace {

// Names the token's attribute for the setting and for announcements. In Call, the parameter of the
// same name hides it.
constexpr uint32_t token = 0x14;

}  // namespace

started::started(core& shared)
    : kind(shared, {.Name = "Started",
                    .Plural = "Power back",
                    .Count = &Counts::Started,
                    .Endpoint = 700,
                    .Step = 1,
                    .Parts = {{"started", 0, "button"}}}) {}

Result<void> started::Add(const AddEndpoint& add, const Moment& start) {
    // Leaves `due` empty when the button isn't wanted, so no ticks are requested and nothing is
    // pressed.
    if (Count() == 0) return {};
    TRY(addFirst(add, 1, genericSwitch, {button}));
    const MutexLock lock(shared.mutex);
    due = start.Mono + shared.config.StartedDelay;
    return {};
}

void started::Tick(const Moment& now, change& after) {
    if (!due || now.Mono < *due) return;
    // Clearing the time makes this the only press, and NeedsTicks is false from here on.
    due.reset();
    after.Log("started: pressed");
    // The action holds its own share of the button and doesn't need this object.
    after.Then([button = button] { button->Press(); });
}

bool started::NeedsTicks() const { return due.has_value(); }

hooks::hooks(core& shared)
    : kind(shared, {.Name = "Hook",
                    .Plural = "Web addresses",
                    .Count = &Counts::Hooks,
                    .Endpoint = 801,
                    .Step = 1,
                    .Parts = {{"called", 0, "button"}}}) {
    offer({
        setting(
            "token", token, {.Type = "token", .MaxBytes = 32},
            [this](int n) { return copyOf(&State::Hooks, n).Token; },
            [this](int n, const std::string& wish) { return renew(n, wish); }),
    });
    change edit(shared);
    for (int n = 1; n <= Count(); n++) {
        buttons.push_back(std::make_shared<cluster::Switch>());
        // Existing tokens are kept, because a new one would break the addresses already in use.
        // Saving is requested only if a token was missing.
        if (!recordOf(shared.state.Hooks, n).Token.empty()) continue;
        shared.state.Hooks[n] = {.Token = newToken()};
        edit.Save();
    }
}

Result<void> hooks::Add(const AddEndpoint& add, const Moment&) {
    for (int n = 1; n <= Count(); n++) TRY(addFirst(add, n, genericSwitch, {of(buttons, n)}));
    return {};
}

void hooks::Show(Snapshot& to, const Moment&) {
    // Keeps the tokens out of the snapshot, which is also what the API's state request returns.
    for (auto& [n, hook] : to.State.Hooks) hook.Token.clear();
}

std::optional<int> hooks::Call(std::string_view token) {
    // An empty text must not match a hook whose token is empty.
    if (token.empty()) return std::nullopt;
    change edit(shared);
    std::optional<int> called;
    // Compares all, so that the time tells nothing; the first match counts.
    for (int n = Count(); n >= 1; n--) {
        // Going down without stopping lets the lowest number win: if hooks 2 and 3 both matched,
        // `called` would be 3 and then 2.
        if (crypto::SameSecret(AsBytes(token), AsBytes(shared.state.Hooks[n].Token))) called = n;
    }
    if (!called) return std::nullopt;
    shared.state.Hooks[*called].Called = shared.clock.Now().Wall;
    edit.Save();
    edit.Log(Format("hook {}: called", *called));
    edit.Then([button = of(buttons, *called)] { button->Press(); });
    return called;
}

// 16 bytes give 32 hex digits, exactly the setting's limit.
std::string hooks::newToken() const { return Hex(shared.random.Octets(16)); }

// The app can request a new token, but not choose it.
Result<void> hooks::renew(int hook, const std::string& wish) {
    // Writing an empty text is the request for a new token.
    if (!wish.empty()) return im::Status::ConstraintError;
    change edit(shared);
    // Replaces the whole record, so the time of the last call is cleared too and the old token
    // stops working.
    shared.state.Hooks[hook] = {.Token = newToken()};
    edit.Save();
    announce(edit, hook, {token});
    return {};
}

}  // namespace tarnwel::helper
