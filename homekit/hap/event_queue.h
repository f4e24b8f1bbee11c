#pragma once

#include <algorithm>
#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "homekit/hap/database.h"

namespace tarnwel::hap {

// The events that a connection still has to send. Not thread-safe.
//
// Its length is limited, but no value is lost: when too many messages wait, a value is noted by its
// name alone and read when its turn comes. Then the controller misses only the values in between.
class eventQueue {
public:
    static constexpr size_t maxMessages = 64;

    using text = std::shared_ptr<const std::string>;  // a message, shared by all subscribers
    struct event {
        key name;
        text message;  // null: read the value
    };

    void addValue(const key& name, const text& message) {
        const auto isNoted = [&](const event& one) { return !one.message && one.name == name; };
        if (std::ranges::any_of(waiting, isNoted)) return;
        waiting.push_back({name, isFull() ? nullptr : message});
    }

    // A button's press can't be read later. False when there is no room.
    bool addPress(const key& name, const text& message) {
        if (isFull()) return false;
        waiting.push_back({name, message});
        return true;
    }

    std::optional<event> take() {
        if (waiting.empty()) return std::nullopt;
        const auto first = std::move(waiting.front());
        waiting.pop_front();
        return first;
    }

private:
    bool isFull() const { return waiting.size() >= maxMessages; }

    std::deque<event> waiting;
};

}  // namespace tarnwel::hap
