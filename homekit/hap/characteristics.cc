// Reads and writes of characteristics by controllers.

#include <utility>

#include "base/text.h"
#include "homekit/hap/connection.h"
#include "homekit/hap/database.h"
#include "platform/crypto/secret.h"
#include "platform/json/record.h"

namespace tarnwel::hap {

struct connection::written {
    uint64_t aid = 0;
    uint64_t iid = 0;
    json::Value value;  // null when the write only subscribes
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
    std::optional<hap::Value> Value;  // to answer with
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

std::string bodyOf(std::vector<json::Value> items) {
    auto body = json::Value::Object();
    body.Set("characteristics", json::Value::List(std::move(items)));
    return json::Encode(body);
}

}  // namespace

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
    std::vector<Status> statuses;
    bool good = true;
    for (const auto& name : names) {
        auto& status = statuses.emplace_back(Status::Ok);
        items.push_back(readOne(name, wanted, status));
        good = good && status == Status::Ok;
    }
    if (good) return send(200, hapJson, bodyOf(std::move(items)));
    for (size_t i = 0; i < items.size(); i++) items[i].Set("status", static_cast<int>(statuses[i]));
    return send(207, hapJson, bodyOf(std::move(items)));
}

json::Value connection::readOne(const key& name, const details& wanted, Status& status) {
    auto item = itemOf(name);
    const auto found = server.find(name);
    const auto& characteristic = found.characteristic;
    if (!characteristic) {
        status = Status::NoSuchResource;
    } else if ((characteristic->Perms & Read) == 0) {
        status = Status::WriteOnly;
    } else if (!found.Reachable()) {
        status = Status::Unreachable;
    }
    if (status != Status::Ok) return item;
    const auto value = characteristic->read();
    if (!value) {
        status = StatusOf(value.error());
        return item;
    }
    if (wanted.type) item.Set("type", characteristic->Type);
    if (wanted.perms) addPermissions(item, *characteristic);
    if (wanted.meta) addFormat(item, *characteristic);
    item.Set("value", toJson(*value));
    if (wanted.meta) addUnit(item, *characteristic);
    if (wanted.ev) {
        const MutexLock lock(server.mutex);
        item.Set("ev", events.contains(name));
    }
    return item;
}

bool connection::writeCharacteristics(const std::string& body) {
    const auto request = json::Decode<itemList<written>>(body);
    if (!request || request->characteristics.empty()) return sendStatus(400, Status::InvalidValue);
    std::vector<json::Value> items;
    bool silent = true;  // nothing to tell but that all went well
    for (const auto& item : request->characteristics) {
        const auto result = writeOne(item);
        auto answer = itemOf({item.aid, item.iid});
        const auto* text = result.Value ? result.Value->Text() : nullptr;
        const bool tells = result.Value && (text == nullptr || !text->empty());
        if (result.Status == Status::Ok && item.r && tells) {
            answer.Set("value", toJson(*result.Value));
            silent = false;
        }
        answer.Set("status", static_cast<int>(result.Status));
        silent = silent && result.Status == Status::Ok;
        items.push_back(std::move(answer));
    }
    return silent ? send(204) : send(207, hapJson, bodyOf(std::move(items)));
}

connection::outcome connection::writeOne(const written& item) {
    const key name{item.aid, item.iid};
    const auto found = server.find(name);
    const auto& characteristic = found.characteristic;
    if (!characteristic) return {Status::NoSuchResource, {}};
    if (item.ev) {
        if ((characteristic->Perms & Notify) == 0) return {Status::NoEvents, {}};
        const MutexLock lock(server.mutex);
        if (*item.ev) {
            events.insert(name);
        } else {
            events.erase(name);
        }
    }
    if (item.value.IsNull()) return {};
    if ((characteristic->Perms & Write) == 0) return {Status::ReadOnly, {}};
    if (!found.Reachable()) return {Status::Unreachable, {}};
    const auto value = characteristic->coerce(fromJson(item.value));
    if (!value) return {Status::InvalidValue, {}};

    // Taken before the driver is called: what it stores meanwhile is newer than this write.
    const uint64_t since = characteristic->generation();
    bool answers = false;
    const auto result = callDriver(*characteristic, *value, answers);
    if (!result) {
        server.log(Format("hap: write {}.{}: {}", item.aid, item.iid, result.error()));
        return {StatusOf(result.error()), {}};
    }
    if ((characteristic->Perms & Read) != 0 && characteristic->storeWritten(*result, since)) {
        server.sendEvent(*characteristic, {}, this);
    }
    const bool shown = answers && (characteristic->Perms & WriteResponse) != 0;
    return {Status::Ok, shown ? std::optional(*result) : std::nullopt};
}

// The value to store; `answers` tells whether the driver gave it.
Result<Value> connection::callDriver(Characteristic& characteristic, const Value& value,
                                     bool& answers) {
    answers = characteristic.OnWriteFrom || characteristic.OnWriteValue;
    if (characteristic.OnWriteFrom) {
        Session session;
        const crypto::Wiper wiper(session.Shared);
        {
            const MutexLock lock(server.mutex);
            session = {controller->ID, Copy(shared)};
        }
        TRY(const auto stored, characteristic.OnWriteFrom(value, session));
        return Normalize(characteristic.Format, stored);
    }
    if (characteristic.OnWriteValue) {
        TRY(const auto stored, characteristic.OnWriteValue(value));
        return Normalize(characteristic.Format, stored);
    }
    if (characteristic.OnWrite) TRY(characteristic.OnWrite(value));
    return value;
}

}  // namespace tarnwel::hap
