#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/context.h"
#include "base/mutex.h"
#include "base/threads.h"
#include "matter/server/server.h"

namespace tarnwel::server {

// What all interactions of a server share. Any thread may call it.
class frame {
public:
    frame(Config config, Clock& clock);

    void log(const std::string& line) const;
    void log(const transport::Session& of, const std::string& line) const;

    // A cluster that stays alive, or the status that says what isn't there.
    Result<std::shared_ptr<dm::Cluster>> find(uint16_t endpoint, uint32_t cluster) const;
    bool allowed(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                 dm::Privilege needed) const;

    void commit() const;  // see Config::Commit

    // Runs the rest of a conversation, which waits for the peer, on a thread of its own. False when
    // there is none to be had.
    bool goOn(const transport::Session& with, const std::string& name, std::function<void()> rest);
    // Whether the peer's fabric keeps so many waiting that it is to begin no more.
    bool busy(const transport::Session& with);

    const Config config;
    Clock& clock;
    Scope life;
    Threads threads;  // to be joined before anything here goes

private:
    void ended(uint8_t fabric);

    Mutex mutex;
    std::map<uint8_t, size_t> conversations GUARDED_BY(mutex);  // by fabric
};

// What an attribute, a command or an event asks of a subject. One that doesn't exist or doesn't say
// asks the `usual`: rights are checked before existence, so who has none learns nothing.
template <class Entry>
dm::Privilege neededFor(const std::optional<Entry>& entry, dm::Privilege Entry::*own,
                        dm::Privilege usual) {
    return entry && (*entry).*own != dm::Privilege::None ? (*entry).*own : usual;
}

}  // namespace tarnwel::server
