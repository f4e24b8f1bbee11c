#pragma once

#include <functional>
#include <utility>

#include "internal/helper/kind.h"

namespace tarnwel::helper {

// A kind whose settings are the members of a record in the state.
template <class Record>
class recordKind : public kind {
protected:
    using kind::kind;

    virtual Record kept(int accessory) const REQUIRES(shared.mutex) = 0;
    // Stores a changed record and applies its effects, or refuses it.
    virtual Result<void> keep(int accessory, const Record& next, change& after)
        REQUIRES(shared.mutex) = 0;

    Record read(int accessory) const {
        const MutexLock lock(shared.mutex);
        return kept(accessory);
    }

    // Reads, changes and stores the record under one lock, so that no concurrent write is lost.
    Result<void> edit(int accessory, const std::function<void(Record& record)>& how) {
        change now(shared);
        Record next = kept(accessory);
        how(next);
        return keep(accessory, next, now);
    }

    // Fills in the functions of a setting for this member.
    template <class Value>
    setting member(Value Record::*which, setting form) {
        form.Get = [this, which](int accessory) -> settingValue { return read(accessory).*which; };
        form.Set = [this, which](int accessory, const Value& value) {
            return edit(accessory, [&](Record& record) { record.*which = value; });
        };
        return form;
    }
};

}  // namespace tarnwel::helper
