#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "matter/dm/node.h"

namespace tarnwel::matter {

// Gives text such as "{0: 1, 1: "on", 2: [null, 0a0b]}".
std::string Show(const tlv::Node& node);

// One element, as a controller writes it to an attribute.
tlv::Node Value(const std::function<void(tlv::Writer& to)>& write);
inline tlv::Node Uint(uint64_t value) {
    return Value([&](tlv::Writer& to) { to.Uint(tlv::Anonymous, value); });
}
inline tlv::Node Int(int64_t value) {
    return Value([&](tlv::Writer& to) { to.Int(tlv::Anonymous, value); });
}
inline tlv::Node Truth(bool value) {
    return Value([&](tlv::Writer& to) { to.Bool(tlv::Anonymous, value); });
}
inline tlv::Node Text(std::string_view value) {
    return Value([&](tlv::Writer& to) { to.String(tlv::Anonymous, value); });
}
inline tlv::Node Null() {
    return Value([&](tlv::Writer& to) { to.Null(tlv::Anonymous); });
}

// A cluster on endpoint 1 of a node, used as by a controller. Answers are texts: the value, "ok",
// or the failure ("im: CONSTRAINT_ERROR").
class ClusterProbe {
public:
    ClusterProbe(std::shared_ptr<dm::Cluster> cluster, Clock& clock);
    ~ClusterProbe();

    std::string Read(uint32_t attribute);
    std::string Write(uint32_t attribute, const tlv::Node& value, bool append = false);
    // `fields` writes the members of the command's structure.
    std::string Invoke(uint32_t command, const std::function<void(tlv::Writer& to)>& fields = {});

    // Everything that subscribers were told since the last call: attributes, and events with their
    // data: "0x0 0x4000 event 0x1 {0: 1}".
    std::string Told();

    // The cluster's Info in hexadecimal: "3 r5 f0: 0=O 1; commands 0/M 40/M". A letter is the
    // privilege to write (=) or, if it isn't the default, to read or invoke (/); [] is a list.
    std::string Table() const;
    // Lists differences between the cluster's answers and its Info. Writes and invokes everything
    // listed there.
    std::string Untruths();

    dm::Ctx Ctx;

private:
    const std::shared_ptr<dm::Cluster> cluster;
    dm::Node node;
    std::function<void()> stopWatching;

    Mutex mutex;
    std::string told GUARDED_BY(mutex);
};

}  // namespace tarnwel::matter
