// Reads and writes of characteristics by controllers.

#include <utility>

#include "base/text.h"
#include "homekit/hap/connection.h"
#include "homekit/hap/wire.h"
#include "platform/crypto/secret.h"
#include "platform/json/record.h"

namespace tarnwel::hap {

struct connection::written {
    uint64_t aid = 0;
    uint64_t iid = 0;
    json::Value value;  // null when the write only subscribes
    // Has three states: true subscribes, false unsubscribes, and an empty one leaves the
    // subscription as it is.
    std::optional<bool> ev;
    bool r = false;  // the controller asks for the resulting value

    friend void Describe(json::Fields& fields, written& item) {
        fields("aid", item.aid);
        fields("iid", item.iid);
        fields("value", item.value);
        fields("ev", item.ev);
        fields("r", item.r);
    }
};

// What a read asks for besides the value.
struct connection::details {
    // Only the exact text "1" turns a detail on; "true" does not.
    explicit details(const http::Request& request)
        : type(request.QueryValue("type") == "1"),
          perms(request.QueryValue("perms") == "1"),
          meta(request.QueryValue("meta") == "1"),
          ev(request.QueryValue("ev") == "1") {}

    const bool type;
    const bool perms;
    const bool meta;
    const bool ev;
};

struct connection::outcome {
    hap::Status Status = hap::Status::Ok;
    // Stays empty unless a driver's handler supplied a value that the controller may get back.
    std::optional<hap::Value> Value = {};  // to answer with
};

namespace {

template <class Item>
struct itemList {
    std::vector<Item> characteristics;

    friend void Describe(json::Fields& fields, itemList& list) {
        fields("characteristics", list.characteristics);
    }
};

// "2.10"
std::optional<key> parseID(std::string_view text) {
    // Cuts at the first dot, so "2.10" gives the aid 2 and the iid 10. A text without a dot is no
    // key.
    const size_t dot = text.find('.');
    key name;
    if (dot == text.npos || !ParseNumber(text.substr(0, dot), name.aid) ||
        !ParseNumber(text.substr(dot + 1), name.iid)) {
        return {};
    }
    return name;
}

json::Value itemOf(const key& name) {
    auto item = json::Value::Object();
    if (name.aid != 0) item.Set("aid", name.aid);
    item.Set("iid", name.iid);
    return item;
}

// Sorts out empty texts, which a write answer doesn't report as a result.
bool isEmptyText(const Value& value) { return value.Text() != nullptr && value.Text()->empty(); }

std::string bodyOf(std::vector<json::Value> items) {
    auto body = json::Value::Object();
    body.Set("characteristics", json::Value::List(std::move(items)));
    return json::Encode(body);
}

}  // namespace

// All names are parsed before the first read, so one malformed id refuses the request before a
// driver is asked. After that each name gets its own item in the order of the request, and a
// failed one doesn't stop the others.
bool connection::readCharacteristics(const http::Request& request) {
    const std::string ids = request.QueryValue("id");
    std::vector<key> names;
    for (const auto text : Split(ids, ',')) {
        const auto name = parseID(text);
        if (!name) return sendStatus(400, Status::InvalidValue);
        names.push_back(*name);
    }
    const details wanted(request);
    std::vector<json::Value> items;
    bool good = true;
    for (const auto& name : names) {
        auto& item = items.emplace_back(itemOf(name));
        const Status status = readOne(name, wanted, item);
        // Whether the answer needs states is known only after the last read. So each item gets one
        // here, and they are taken out again if all reads went well. After one failure the good
        // items keep theirs too.
        item.Set("status", static_cast<int>(status));
        good = good && status == Status::Ok;
    }
    if (good) {
        for (auto& item : items) item.Remove("status");
    }
    return send(good ? 200 : 207, hapJson, bodyOf(std::move(items)));
}

// Adds to the item only when all went well.
Status connection::readOne(const key& name, const details& wanted, json::Value& item) {
    // The order of the checks decides which status a controller sees: a characteristic that can't
    // be read reports that even while its device is away.
    const auto found = server.published()->find(name);
    const auto& characteristic = found.characteristic;
    if (!characteristic) return Status::NoSuchResource;
    if ((characteristic->Perms & Read) == 0) return Status::WriteOnly;
    if (!found.reachable()) return Status::Unreachable;
    const auto value = characteristic->read();
    if (!value) return StatusOf(value.error());
    // An earlier write on this connection may have left an answer meant for its controller. It
    // takes the place of the common value, but the read above must still succeed.
    const auto own = answers.find(name);

    if (wanted.type) item.Set("type", characteristic->Type);
    if (wanted.perms) addPermissions(item, *characteristic);
    if (wanted.meta) addFormat(item, *characteristic);
    addValue(item, own != answers.end() ? own->second : *value);
    if (wanted.meta) addUnit(item, *characteristic);
    if (wanted.ev) item.Set("ev", events.contains(name));
    return Status::Ok;
}

// Writes run one after the other in the order of the request, and a refused one doesn't undo or
// stop the rest.
bool connection::writeCharacteristics(const std::string& body) {
    const auto request = json::Decode<itemList<written>>(body);
    if (!request || request->characteristics.empty()) return sendStatus(400, Status::InvalidValue);
    std::vector<json::Value> items;
    bool silent = true;  // nothing to tell but that all went well
    for (const auto& item : request->characteristics) {
        const auto result = writeOne(item);
        auto& answer = items.emplace_back(itemOf({item.aid, item.iid}));
        // A value is told only if the controller asked for it, the write produced one, and it
        // isn't an empty text.
        const bool tells = item.r && result.Value && !isEmptyText(*result.Value);
        if (tells) addValue(answer, *result.Value);
        answer.Set("status", static_cast<int>(result.Status));
        silent = silent && !tells && result.Status == Status::Ok;
    }
    // With a value to tell, the answer is 207 even if each write succeeded, because 204 has no
    // body.
    return silent ? send(204) : send(207, hapJson, bodyOf(std::move(items)));
}

connection::outcome connection::writeOne(const written& item) {
    const key name{item.aid, item.iid};
    const auto found = server.published()->find(name);
    const auto& characteristic = found.characteristic;
    if (!characteristic) return {Status::NoSuchResource};
    if (item.ev) {
        if ((characteristic->Perms & Notify) == 0) return {Status::NoEvents};
        subscribe(name, *item.ev);  // whatever becomes of the value
    }
    // Reached also by an item that only subscribes: it is done, and no handler runs.
    if (item.value.IsNull()) return {};
    const auto value = characteristic->checkWrite(fromJson(item.value), found.reachable());
    return value ? writeValue(name, *characteristic, *value) : outcome{StatusOf(value.error())};
}

void connection::subscribe(const key& name, bool wanted) {
    // The lock is the one under which the event thread takes its unsent events. Subscribing twice,
    // or ending a subscription that isn't there, changes nothing.
    const MutexLock lock(server.mutex);
    if (wanted) {
        events.insert(name);
    } else {
        events.erase(name);
    }
}

connection::outcome connection::writeValue(const key& name, Characteristic& characteristic,
                                           const Value& value) {
    // The handler gets a copy of the shared secret, which the wiper erases on each way out of this
    // function, also when the write fails.
    Session writer{controller->ID, Copy(shared), link->Peer()};
    const crypto::Wiper wiper(writer.Shared);
    const auto done = characteristic.write(value, writer);
    if (!done) {
        server.log(Format("hap: write {}.{}: {}", name.aid, name.iid, done.error()));
        return {StatusOf(done.error())};
    }
    if (done->changed) server.sendEvent(characteristic, {}, this);
    // Kept per connection, for readOne: the driver's answer may depend on who wrote, so it must
    // not become what other controllers read.
    if (characteristic.OnWriteFrom) answers[name] = done->value;
    // A plain OnWrite returns no value, so without one of these two handlers there is nothing to
    // answer with.
    const bool fromDriver = characteristic.OnWriteFrom || characteristic.OnWriteValue;
    if (!fromDriver || (characteristic.Perms & WriteResponse) == 0) return {};
    return {Status::Ok, done->value};
}

}  // namespace tarnwel::hap
