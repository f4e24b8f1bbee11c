/*
 * Asks the release site for its latest version and keeps the outcome for any thread to read. Run
 * calls Check at intervals, Check stores the answer or the error, and State copies it all out. The
 * mutex is held only to store or copy, not during the request or the logging, so State never waits
 * for the network.
 */
#include "internal/update/checker.h"

#include "base/wait.h"

namespace tarnwel::update {

Checker::Checker(Client client, Options options)
    : client(std::move(client)), options(std::move(options)) {}

CheckState Checker::State() const {
    const MutexLock lock(mutex);
    return {options.Current, latest, Newer(options.Current, latest), checked, error};
}

CheckState Checker::Check(const Context& context) {
    const Scope limited(context, std::chrono::seconds(30));
    const auto answer = client.Latest(limited);
    // Looks at the caller's context, not at `limited`: running out of the 30 seconds is a failure
    // to record, while a stop by the caller leaves the old result alone.
    if (!answer && context.Ended()) return State();  // no statement about the site
    bool isNewRelease = false;
    {
        const MutexLock lock(mutex);
        checked = context.Time().Now().Wall;
        error.reset();
        if (answer) {
            latest = *answer;
            // `lastLogged` keeps a release from being logged again at each check.
            isNewRelease = Newer(options.Current, latest) && latest != lastLogged;
            if (isNewRelease) lastLogged = latest;
        } else {
            error = answer.error();
        }
    }
    if (!answer) options.Logf("update check: {}", answer.error());
    if (isNewRelease) {
        options.Logf("update check: version {} is out (this is {})", *answer, options.Current);
    }
    return State();
}

void Checker::Run(const Context& context, Duration first) {
    // Sleep returns false once the context ends, which ends the loop.
    for (auto wait = first; Sleep(context, wait); wait = options.Every) {
        if (options.On()) Check(context);
    }
}

}  // namespace tarnwel::update
