/*
 * Gives each alert a switch that fires it and a contact sensor that stays open for a while
 * afterwards. Firing stores the time, logs the message, shows the alert on both parts and then
 * sends the message from another thread. The map of showing alerts holds the end of each hold, and
 * Tick removes those that are over and shows the change. The parts look in that map for what to
 * show, so it has to be changed before showState is called.
 */
#include "internal/helper/alerts.h"

#include "base/text.h"

namespace tarnwel::helper {

namespace {

constexpr size_t maxMessage = 256;
constexpr uint32_t messageAttribute = 1;

}  // namespace

alerts::alerts(core& shared)
    : kind(shared, {.Name = "Alert",
                    .Plural = "Alerts",
                    .Count = &Counts::Alerts,
                    .Endpoint = 202,
                    .Step = 2,
                    .Parts = {{"fire", 0, "power", ""}, {"showing", 1, "contact", "open"}},
                    .Hold = shared.config.AlertHold}),
      sending(Context::Root(shared.clock)) {
    offer({
        setting(
            "message", messageAttribute, {.Type = "string", .MaxBytes = maxMessage},
            [this](int n) { return copyOf(&State::Alerts, n).Message; },
            [this](int n, const std::string& value) { return SetMessage(n, value); }),
    });
    for (int n = 1; n <= Count(); n++) {
        const auto switched = [this, n](bool on) {
            // Turning the switch off does nothing: an alert ends by time alone.
            if (on) fire(n);
        };
        // True means contact, so the sensor starts closed.
        accessories.push_back(
            {ownSwitch(shared, false, switched), std::make_shared<cluster::BooleanState>(true)});
    }
}

// Ends the context that running Notify calls were given, before the members are destroyed.
alerts::~alerts() { sending.Cancel(); }

Result<void> alerts::Add(const AddEndpoint& add, const Moment&) {
    for (int n = 1; n <= Count(); n++) {
        const auto& own = of(accessories, n);
        TRY(addFirst(add, n, onOffPlug, {own.Fire.Cluster}));
        // The 1 is the number that the constructor gives to the part "showing"; the two must
        // agree.
        TRY(addPart(add, n, 1, contactSensor, {own.Quiet}));
    }
    return {};
}

Result<void> alerts::SetMessage(int n, const std::string& message) {
    if (!has(n)) return Errorf("no alert {}", n);
    // The limit is in bytes, so letters outside ASCII use up more than one. Both checks come
    // before the change begins, and a refused message leaves nothing to undo.
    if (message.size() > maxMessage) return Errorf("message is over {} bytes", maxMessage);
    change edit(shared);
    shared.state.Alerts[n].Message = message;
    edit.Save();
    announce(edit, n, {messageAttribute});
    return {};
}

void alerts::fire(int n) {
    change edit(shared);
    const auto at = shared.clock.Now();
    Alert& alert = shared.state.Alerts[n];
    alert.Fired = at.Wall;
    // Firing again while the alert shows starts the hold anew. The end is in monotonic time, so
    // setting the wall clock can't stretch or cut it.
    showing[n] = at.Mono + shared.config.AlertHold;
    edit.Save();
    edit.Log(Format("alert {}: {}", n, Quote(alert.Message)));
    showState(n, edit);
    // The message is copied, so a later SetMessage doesn't alter what this firing sends.
    edit.Then([this, n, message = alert.Message] { notify(n, message); });
}

void alerts::notify(int n, const std::string& message) {
    if (!shared.config.Notify) return;
    // Runs on its own thread because sending may take long; a failure is only logged.
    const auto send = [this, n, text = message.empty() ? "A Pendrake rule ran." : message] {
        const auto sent = shared.config.Notify(sending, text);
        if (!sent) shared.Log(Format("alert {}: notify: {}", n, sent.error()));
    };
    if (!senders.Start("alert", send))
        shared.Log(Format("alert {}: notify: couldn't start a thread", n));
}

void alerts::showState(int n, change& after) {
    const auto& own = of(accessories, n);
    // Passed on as a question, not as a value, so whoever calls it gets the answer of that moment.
    // The caller must hold the mutex.
    const auto isShowing = [this, n]() REQUIRES(shared.mutex) { return showing.contains(n); };
    own.Fire.Show(after, isShowing);
    after.Show(isShowing, [quiet = own.Quiet](bool shows) { quiet->Set(!shows); });
}

void alerts::Tick(const Moment& now, change& after) {
    for (auto next = showing.begin(); next != showing.end();) {
        // Copies the pair, because n is still needed after the erase. With a hold of 5 s from 100
        // s, a tick at 104 s keeps the alert and one at 105 s ends it.
        const auto [n, until] = *next;
        if (until > now.Mono) {
            ++next;
            continue;
        }
        next = showing.erase(next);
        showState(n, after);
    }
}

bool alerts::NeedsTicks() const { return !showing.empty(); }

void alerts::Show(Snapshot& to, const Moment&) {
    for (const auto& [n, until] : showing) to.Showing.push_back(n);
}

}  // namespace tarnwel::helper
