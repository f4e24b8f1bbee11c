/*
 * Checks a list of accessories and turns it into an index by aid and iid, plus JSON text that is
 * cut wherever a value belongs. `of` checks first, because the later steps rely on unique ids and
 * on a first service; then `add` and `describe` append to the last piece through `write`. A
 * `document` copies the values of one moment into a single string, derives the message's length
 * from it, and then gives out each piece with its value behind it. Documents share the database's
 * pieces, so these must stay as they are once `of` has returned.
 */
#include "homekit/hap/database.h"

#include <algorithm>
#include <set>
#include <tuple>
#include <utility>

#include "base/text.h"
#include "homekit/hap/wire.h"
#include "platform/crypto/hash.h"

namespace tarnwel::hap {

namespace {

constexpr size_t maxAccessories = 150;
constexpr std::string_view valueName = ",\"value\":";

// Takes the id if it is valid and free.
bool take(std::set<uint64_t>& taken, uint64_t id) { return id != 0 && taken.insert(id).second; }

// Services and characteristics of one accessory take their ids from the same set, so a
// characteristic with IID 1 fails beside the first service.
Result<void> checkServices(const std::vector<ServicePtr>& services) {
    if (services.empty() || services[0]->Type != service::AccessoryInformation ||
        services[0]->IID != 1) {
        return Error("the first service must be accessory information, IID 1");
    }
    std::set<uint64_t> iids;
    for (const auto& service : services) {
        if (!take(iids, service->IID)) {
            return Errorf("service IID {} is zero or repeated", service->IID);
        }
        for (const auto& linked : service->Linked) {
            // Compares pointers over the whole list, so a link may also lead to a service that
            // comes later.
            if (std::find(services.begin(), services.end(), linked) != services.end()) continue;
            return Errorf("service {} links a service of another accessory", service->IID);
        }
        for (const auto& characteristic : service->Chars) {
            if (take(iids, characteristic->IID)) continue;
            return Errorf("characteristic IID {} is zero or repeated", characteristic->IID);
        }
    }
    return {};
}

Result<void> check(const std::vector<AccessoryPtr>& accessories) {
    if (accessories.empty() || accessories.size() > maxAccessories) {
        return Errorf("hap: {} accessories", accessories.size());
    }
    std::set<uint64_t> aids;
    for (const auto& accessory : accessories) {
        if (!take(aids, accessory->AID)) {
            return Errorf("hap: accessory ID {} is zero or repeated", accessory->AID);
        }
        if (const auto checked = checkServices(accessory->Services); !checked) {
            return Wrap(Format("hap: accessory {}", accessory->AID), checked.error());
        }
    }
    return {};
}

// An object's members without its braces.
std::string members(const json::Value& object) {
    // Relies on the braces being the first and last octets. An empty object gives an empty text.
    const std::string text = json::Encode(object);
    return text.substr(1, text.size() - 2);
}

// Leaves the object and its list of characteristics open; `add` closes both.
std::string openService(const Service& service) {
    auto item = json::Value::Object();
    item.Set("iid", service.IID);
    item.Set("type", service.Type);
    if (service.Primary) item.Set("primary", true);
    if (service.Hidden) item.Set("hidden", true);
    if (!service.Linked.empty()) {
        auto linked = json::Value::List();
        for (const auto& other : service.Linked) linked.Add(other->IID);
        item.Set("linked", std::move(linked));
    }
    return "{" + members(item) + ",\"characteristics\":[";
}

}  // namespace

database::database() : pieces{{"{\"accessories\":[]}"}} {}

Result<std::shared_ptr<const database>> database::of(const std::vector<AccessoryPtr>& accessories) {
    TRY(check(accessories));
    const auto made = std::make_shared<database>();
    // Replaces the constructor's text, whose list is already closed.
    made->pieces = {{"{\"accessories\":["}};
    for (const auto& accessory : accessories) made->add(*accessory);
    made->write("]}");
    made->identifyFirst = accessories[0]->Services[0]->Char(characteristic::Identify);
    return std::shared_ptr<const database>(made);
}

void database::add(const Accessory& accessory) {
    write(Format("{{\"aid\":{},\"services\":[", accessory.AID));
    for (const auto& service : accessory.Services) {
        write(openService(*service));
        for (const auto& characteristic : service->Chars) {
            // This shared pointer also keeps the characteristic alive for the plain pointer in its
            // piece.
            index[{accessory.AID, characteristic->IID}] = characteristic;
            describe(*characteristic);
        }
        write("]}");
    }
    write("]}");
}

void database::describe(Characteristic& characteristic) {
    auto before = json::Value::Object();
    before.Set("iid", characteristic.IID);
    before.Set("type", characteristic.Type);
    addPermissions(before, characteristic);
    addFormat(before, characteristic);
    write("{" + members(before));
    if ((characteristic.Perms & Read) != 0) {
        // The value belongs here, so this piece ends and a new one takes the rest. At least a
        // closing brace follows, so no piece stays empty, and an empty part from `document::next`
        // can only mean the end.
        pieces.back().value = &characteristic;
        pieces.emplace_back();
    }
    auto after = json::Value::Object();
    addUnit(after, characteristic);
    if (!after.Members().empty()) write("," + members(after));
    write("}");
}

// Appends to the text, with a comma between two objects.
void database::write(std::string_view text) {
    auto& last = pieces.back().text;
    // Two characteristics in a row meet as } and {, and get a comma. The first one follows [ and
    // gets none.
    if (last.ends_with('}') && text.starts_with('{')) last += ',';
    last += text;
}

CharacteristicPtr database::find(const key& name) const {
    const auto found = index.find(name);
    return found == index.end() ? nullptr : found->second;
}

void database::publish(const std::weak_ptr<Publisher>& by) const {
    for (const auto& [name, one] : index) one->publish(by, name.aid);
}

std::string database::hash() const {
    std::string structure;
    // Order counts too: the same accessories in another order give another hash.
    for (const auto& piece : pieces) structure += piece.text;
    return Hex(crypto::Sha256(AsBytes(structure)));
}

std::vector<std::function<void()>> database::reads() const {
    std::vector<std::function<void()>> calls;
    for (const auto& piece : pieces) {
        if (piece.value == nullptr || !piece.value->OnRead) continue;
        // Holds a reference to the characteristic itself, so the call must not outlive its owners,
        // such as this database.
        calls.emplace_back([&asked = *piece.value] { std::ignore = asked.read(); });
    }
    return calls;
}

document::document(std::shared_ptr<const database> given) : of(std::move(given)) {
    values.reserve(of->pieces.size() * 10);
    size_t length = 0;
    // The head states the length before any part is sent, so the values are fixed here. A value
    // `true` adds 13 octets: 9 for the name with its punctuation and 4 of its own. A piece without
    // a value still gets its line, which keeps lines and pieces in step.
    for (const auto& piece : of->pieces) {
        const size_t before = values.size();
        if (piece.value != nullptr) appendValue(values, piece.value->Value());
        const size_t added = values.size() - before;
        length += piece.text.size() + (added > 0 ? valueName.size() + added : 0);
        values += '\n';
    }
    part = head("HTTP/1.1", 200, hapJson, length);
}

// The view points into `part`, so it is valid only until the next call. The first part is the head
// together with the first piece.
std::string_view document::next() {
    if (piecesGiven == of->pieces.size()) return {};
    if (piecesGiven > 0) part.clear();
    part += of->pieces[piecesGiven++].text;
    const auto rest = std::string_view(values).substr(valuesGiven);
    const auto value = rest.substr(0, rest.find('\n'));
    // Skips the line's end as well. With the lines `true`, an empty one and `21.5`, the offset
    // goes from 0 to 5, 6 and 11.
    valuesGiven += value.size() + 1;
    if (!value.empty()) part.append(valueName).append(value);
    return part;
}

}  // namespace tarnwel::hap
