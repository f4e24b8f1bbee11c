/*
 * Answers an administrator's pairing requests. Pairings decodes the request, checks its number and
 * the caller's rights, and then hands it to add, remove or list, whose answers carry State 2 like
 * the refusals. The functions keep nothing between calls: what they change is in the store.
 */
#include <algorithm>
#include <utility>

#include "homekit/pair/items.h"

namespace tarnwel::pair {

namespace {

constexpr int addMethod = 3;
constexpr int removeMethod = 4;
constexpr int listMethod = 5;

Administered refuse(Code code) { return {Reply(2, code), {}}; }

Bytes done() { return tlv8::Encode({tlv8::Byte(State, 2)}); }

Administered add(Store& store, const tlv8::Items& request) {
    const std::string id = identifierOf(request);
    const auto key = keyOf(request);
    const int rights = request.Byte(Rights);
    if (!isValidID(id) || !key || rights < 0) return refuse(Code::Generic);
    const auto known = store.Pairing(id);
    // A known ID keeps its key. With the same key, the stored pairing is replaced, so this is also
    // how rights change: 1 makes an administrator, 0 an ordinary controller.
    if (known && known->PublicKey != *key) return refuse(Code::Generic);
    if (const auto stored = store.AddPairing({id, *key, rights == 1}); !stored) {
        return {Reply(2, Code::MaxPeers), {}, stored.error()};
    }
    return {done(), {}};
}

// Without an administrator nobody could change anything again. So all pairings go with the last
// administrator.
Administered remove(Store& store, const tlv8::Items& request, const auto& cutOff) {
    const std::string id = identifierOf(request);
    auto others = store.Pairings();
    std::erase_if(others, [&](const Pairing& one) { return one.ID == id; });
    std::vector<std::string> removed;
    // With administrator A and ordinary B and C, removing A gives {B, C, A}, but removing B gives
    // just {B}.
    if (std::none_of(others.begin(), others.end(), [](const Pairing& one) { return one.Admin; })) {
        for (const auto& one : others) removed.push_back(one.ID);
    }
    removed.push_back(id);

    // Comes before the store, so that a slow or failing save can't keep these controllers
    // connected.
    cutOff(removed);
    const auto saved = store.RemovePairings(removed);
    // Removed is filled even here, because the pairings are gone although the save failed.
    if (!saved) return {Reply(2, Code::Generic), std::move(removed), saved.error()};
    return {done(), std::move(removed)};
}

Administered list(const Store& store) {
    tlv8::Items answer = {tlv8::Byte(State, 2)};
    for (const auto& pairing : store.Pairings()) {
        // The State item is always there, so a size above 1 means that a pairing precedes this
        // one.
        if (answer.size() > 1) answer.push_back({Separator, {}});
        answer.push_back({Identifier, AsBytes(pairing.ID)});
        answer.push_back({PublicKey, pairing.PublicKey});
        answer.push_back(tlv8::Byte(Rights, pairing.Admin ? 1 : 0));
    }
    return {tlv8::Encode(answer), {}};
}

}  // namespace

Administered Pairings(Store& store, const std::optional<Pairing>& caller, ByteView request,
                      const std::function<void(const std::vector<std::string>& ids)>& cutOff) {
    const auto decoded = tlv8::Decode(request);
    if (!decoded || decoded->Byte(State) != 1) return refuse(Code::Generic);
    if (!caller || !caller->Admin) return refuse(Code::Authentication);
    switch (decoded->Byte(Method)) {
        case addMethod: return add(store, *decoded);
        case removeMethod: return remove(store, *decoded, cutOff);
        case listMethod: return list(store);
        default: return refuse(Code::Generic);
    }
}

bool IsListing(ByteView request) {
    const auto decoded = tlv8::Decode(request);
    // A request that can't be decoded is no listing; Pairings then refuses it.
    return decoded && decoded->Byte(Method) == listMethod;
}

}  // namespace tarnwel::pair
