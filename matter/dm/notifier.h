#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <span>

#include "matter/tlv/element.h"

namespace tarnwel::tlv {
class Writer;
}

namespace tarnwel::dm {

class tree;

// Writes one element with this tag.
using Encoder = std::function<void(tlv::Writer& to, tlv::Tag tag)>;

enum class Priority : uint8_t { Debug, Info, Critical };

// A cluster's handle for telling the node, and so the subscribers, about changes. Copies are equal.
// It does nothing before it is bound and after the node is gone. Any thread may call it, but with
// no lock held: the subscribers are told within the call.
class Notifier {
public:
    Notifier() = default;

    // Reports new values of attributes. Raises the cluster's data version by one.
    void Changed(std::initializer_list<uint32_t> attributes) const;
    void Changed(std::span<const uint32_t> attributes) const;

    // Records an event and returns its number. `fabric` 0: all fabrics may read it.
    uint64_t Emit(uint32_t event, Priority priority, const Encoder& data = nullptr,
                  uint8_t fabric = 0) const;

private:
    friend class Node;
    Notifier(std::weak_ptr<tree> node, uint16_t endpoint, uint32_t cluster);

    std::weak_ptr<tree> node;
    uint16_t endpoint = 0;
    uint32_t cluster = 0;
};

}  // namespace tarnwel::dm
