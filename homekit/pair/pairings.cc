#include <algorithm>
#include <utility>

#include "homekit/pair/items.h"

namespace tarnwel::pair {

namespace {

Administered refuse(Code code) { return {Reply(2, code), {}}; }

Bytes done() { return tlv8::Writer().Add(State, uint8_t{2}).Octets(); }

Administered add(Store& store, const items& request) {
    const std::string id = textOf(request, Identifier);
    const auto key = keyOf(request, PublicKey);
    const auto rights = numberOf(request, Rights);
    if (id.empty() || !key || !rights) return refuse(Code::Generic);
    const auto known = store.Pairing(id);
    if (known && known->PublicKey != *key) return refuse(Code::Generic);
    if (!store.AddPairing({id, *key, *rights == 1})) return refuse(Code::MaxPeers);
    return {done(), {}};
}

Administered remove(Store& store, const items& request) {
    Administered result{done(), {textOf(request, Identifier)}};
    bool saved = store.RemovePairing(result.Removed.front()).has_value();
    // Without an administrator nobody could ever change anything again: then all go.
    const auto left = store.Pairings();
    if (std::none_of(left.begin(), left.end(), [](const Pairing& one) { return one.Admin; })) {
        for (const auto& one : left) {
            saved = store.RemovePairing(one.ID).has_value() && saved;
            result.Removed.push_back(one.ID);
        }
    }
    if (!saved) result.Answer = Reply(2, Code::Generic);
    return result;
}

Administered list(const Store& store) {
    tlv8::Writer writer;
    writer.Add(State, uint8_t{2});
    bool first = true;
    for (const auto& pairing : store.Pairings()) {
        if (!std::exchange(first, false)) writer.Add(Separator, ByteView());
        writer.Add(Identifier, AsBytes(pairing.ID))
            .Add(PublicKey, pairing.PublicKey)
            .Add(Rights, static_cast<uint8_t>(pairing.Admin ? 1 : 0));
    }
    return {writer.Octets(), {}};
}

}  // namespace

Administered Pairings(Store& store, const std::optional<Pairing>& caller, ByteView request) {
    const auto decoded = tlv8::Decode(request);
    if (!decoded || numberOf(*decoded, State) != 1) return refuse(Code::Generic);
    if (!caller || !caller->Admin) return refuse(Code::Authentication);
    switch (numberOf(*decoded, Method).value_or(0)) {
        case 3: return add(store, *decoded);
        case 4: return remove(store, *decoded);
        case 5: return list(store);
        default: return refuse(Code::Generic);
    }
}

}  // namespace tarnwel::pair
