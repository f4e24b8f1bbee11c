// Answers reads and writes of characteristics. makers.h makes the characteristics.

#include <algorithm>
#include <atomic>
#include <utility>

#include "base/text.h"
#include "base/threads.h"
#include "homekit/hap/connection.h"
#include "homekit/hap/wire.h"
#include "platform/crypto/secret.h"
#include "platform/json/record.h"

namespace tarnwel::hap {

struct connection::written {
    uint64_t aid = 0;
    uint64_t iid = 0;
    json::Value value;  // null when the write only subscribes
    std::optional<bool> ev;
    bool r = false;  // the controller wants the resulting value

    friend void Describe(json::Fields& fields, written& item) {
        fields("aid", item.aid);
        fields("iid", item.iid);
        fields("value", item.value);
        fields("ev", item.ev);
        fields("r", item.r);
    }
};

// The attributes that a read asks for besides the value.
struct connection::details {
    bool type, perms, meta, ev;
};

// One item of a write request while it is processed.
struct connection::step {
    key name;
    Status status = Status::Ok;
    bool wantsAnswer = false;
    CharacteristicPtr to = {};  // none when there is nothing to write
    Value value = {};           // checked, then as the driver accepted it
};

namespace {

// "2.10"
std::optional<key> parseID(std::string_view text) {
    const size_t dot = text.find('.');
    if (dot == text.npos) return {};
    const auto aid = ParseNumber<uint64_t>(text.substr(0, dot));
    const auto iid = ParseNumber<uint64_t>(text.substr(dot + 1));
    return aid && iid ? std::optional(key{*aid, *iid}) : std::nullopt;
}

// The threads that make the calls of one request.
//
// Each thread that takes a call starts one more thread for the next. So a slow driver delays no
// other, and quick calls are done before a second thread has started. If no thread can be started,
// the caller does the work alone.
struct crew {
    void work() {
        for (size_t mine = next++; mine < calls.size(); mine = next++) {
            const bool callsHelp = next < calls.size() && !helpComes.exchange(true);
            if (callsHelp && !callHelp()) helpComes = false;
            calls[mine]();
        }
    }

    bool callHelp() {
        const auto help = [this] {
            helpComes = false;
            work();
            free++;
        };
        if (free-- > 0 && threads.Start("hap write", help)) return true;
        free++;
        return false;
    }

    const std::vector<std::function<void()>>& calls;
    std::atomic<int>& free;  // how many threads may still be started, for all connections

    std::atomic<size_t> next = 0;
    std::atomic<bool> helpComes = false;

    Threads threads;  // last: it waits for them
};

bool isEmptyText(const Value& value) { return value.Text() != nullptr && value.Text()->empty(); }

}  // namespace

bool connection::readCharacteristics(const http::Request& request) {
    const std::string ids = request.QueryValue("id");
    std::vector<key> names;
    for (const auto text : Split(ids, ',')) {
        const auto name = parseID(text);
        if (!name) return sendStatus(400, Status::InvalidValue);
        names.push_back(*name);
    }
    const auto asks = [&](std::string_view name) { return request.QueryValue(name) == "1"; };
    const details wanted{asks("type"), asks("perms"), asks("meta"), asks("ev")};
    std::vector<json::Value> items(names.size());
    std::vector<Status> statuses(names.size());
    std::vector<std::function<void()>> calls;  // of drivers with an OnRead
    std::vector<std::function<void()>> others;
    for (size_t i = 0; i < names.size(); i++) {
        items[i] = itemOf(names[i]);
        const auto read = [&, i] { statuses[i] = readOne(names[i], wanted, items[i]); };
        const auto characteristic = server.published()->find(names[i]);
        (characteristic && characteristic->OnRead ? calls : others).emplace_back(read);
    }
    if (!callDrivers(std::move(calls))) return false;
    for (const auto& read : others) read();  // last, since events go out during a slow call
    const bool good = std::ranges::count(statuses, Status::Ok) == std::ssize(statuses);
    for (size_t i = 0; !good && i < names.size(); i++) {
        items[i].Set("status", static_cast<int>(statuses[i]));
    }
    return send(good ? 200 : 207, hapJson, bodyOf(std::move(items)));
}

// Adds to the item only on success.
Status connection::readOne(const key& name, const details& wanted, json::Value& item) {
    const auto characteristic = server.published()->find(name);
    if (!characteristic) return Status::NoSuchResource;
    if ((characteristic->Perms & Read) == 0) return Status::WriteOnly;
    MutexLock lock(server.mutex);
    if (!characteristic->IsTold()) {
        refused.insert(name);
        return Status::Unreachable;
    }
    lock.Unlock();
    const auto value = characteristic->read();
    if (!value) return StatusOf(value.error());
    const auto own = answers.find(name);

    if (wanted.type) item.Set("type", characteristic->Type);
    if (wanted.perms) addPermissions(item, *characteristic);
    if (wanted.meta) addFormat(item, *characteristic);
    addValue(item, own != answers.end() ? own->second : *value);
    if (wanted.meta) addUnit(item, *characteristic);
    if (wanted.ev) item.Set("ev", events.contains(name));
    return Status::Ok;
}

bool connection::writeCharacteristics(const std::string& body) {
    std::vector<written> items;
    const auto request = json::Parse(body, bodyRules);
    const bool isValid = request && json::Read((*request)["characteristics"], items);
    if (!isValid || items.empty()) return sendStatus(400, Status::InvalidValue);
    std::vector<step> steps;
    steps.reserve(items.size());
    for (const auto& item : items) steps.push_back(prepare(item));

    std::vector<std::vector<step*>> batches;  // one for each accessory, in the request's order
    for (auto& next : steps) {
        if (!next.to) continue;
        const auto same = [&](const auto& batch) { return batch[0]->name.aid == next.name.aid; };
        const auto found = std::ranges::find_if(batches, same);
        (found != batches.end() ? *found : batches.emplace_back()).push_back(&next);
    }
    std::vector<std::function<void()>> calls;
    for (const auto& batch : batches) calls.emplace_back([&] { writeBatch(batch); });
    return callDrivers(std::move(calls)) && answerWrites(steps);
}

// Does all steps that need no driver.
connection::step connection::prepare(const written& item) {
    const key name{item.aid, item.iid};
    const auto characteristic = server.published()->find(name);
    if (!characteristic) return {name, Status::NoSuchResource};
    if (item.ev) {
        if ((characteristic->Perms & Notify) == 0) return {name, Status::NoEvents};
        subscribe(name, *item.ev);  // whether or not the value is accepted
    }
    if (item.value.IsNull()) return {name};
    const bool isReachable = characteristic->Presence() != Presence::Away;
    auto value = characteristic->checkWrite(fromJson(item.value), isReachable);
    if (!value) return {name, StatusOf(value.error())};
    return {name, Status::Ok, item.r, characteristic, *std::move(value)};
}

void connection::subscribe(const key& name, bool wanted) {
    const MutexLock lock(server.mutex);
    if (wanted) {
        events.insert(name);
    } else {
        events.erase(name);
    }
}

// Makes calls that may block, and returns when all are done. False when one threw: that ends the
// connection.
bool connection::callDrivers(std::vector<std::function<void()>> calls) {
    std::atomic<bool> good = true;
    for (auto& call : calls) {
        call = [&, call = std::move(call)] {
            if (!RunCaught(server.log, "hap", call)) good = false;
        };
    }
    crew{.calls = calls, .free = server.freeDriverThreads}.work();
    return good;
}

void connection::writeBatch(const std::vector<step*>& batch) const {
    Session writer{controller->ID, Copy(shared), link->Peer(), pairing};
    const crypto::Wiper wiper(writer.Shared);
    const auto isOther = [this](const connection& one) { return &one != this; };
    for (const auto* one : batch) writer.Request.push_back({one->to.get(), one->value});
    for (auto* one : batch) {
        const auto done = one->to->write(one->value, writer);
        if (done) {
            one->value = done->value;
            if (done->changed) server.sendEvent(*one->to, {}, isOther);
        } else {
            one->status = StatusOf(done.error());
            server.Trace("hap: write {}.{}: {}", one->name.aid, one->name.iid, done.error());
        }
    }
}

bool connection::answerWrites(const std::vector<step>& steps) {
    std::vector<json::Value> items;
    bool silent = true;  // all went well, and there is nothing to report
    for (const auto& done : steps) {
        auto& answer = items.emplace_back(itemOf(done.name));
        const bool taken = done.to && done.status == Status::Ok;
        if (taken && done.to->AnswersEachWriter) answers[done.name] = done.value;
        const bool tells = taken && done.wantsAnswer && (done.to->Perms & WriteResponse) != 0 &&
                           !isEmptyText(done.value);
        if (tells) addValue(answer, done.value);
        answer.Set("status", static_cast<int>(done.status));
        silent = silent && !tells && done.status == Status::Ok;
    }
    return silent ? send(204) : send(207, hapJson, bodyOf(std::move(items)));
}

}  // namespace tarnwel::hap
