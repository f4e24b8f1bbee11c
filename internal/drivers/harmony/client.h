#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/thread.h"
#include "internal/driver/world.h"
#include "platform/http/message.h"
#include "platform/json/record.h"
#include "platform/websocket/conn.h"

// A hub's messages. Its ids and codes are numbers or texts; here all are texts.
namespace tarnwel::harmony {

// The data for opening a session with a hub.
struct Hub {
    std::string RemoteID;
    std::string Domain;
};

struct Activity {
    std::string ID;
    std::string Label;
};

void Describe(json::Fields& fields, Activity& activity);

inline constexpr const char* AllOff = "-1";  // the current activity while none runs

Result<Hub> ParseProvision(std::string_view body);

// Reads the Data of an answer.
Result<std::vector<Activity>> ParseConfig(const json::Value& data);
Result<std::string> ParseCurrentActivity(const json::Value& data);

struct Answer {
    std::string ID;  // the request's id
    Result<json::Value> Data;
};

struct ActivityChanged {
    std::string ID;
};

// monostate stands for malformed and irrelevant messages.
using Message = std::variant<std::monostate, Answer, ActivityChanged>;
Message ParseMessage(std::string_view text);

// Gets each new current activity, on the session's thread.
using OnActivity = std::function<void(const std::string& id)>;

// One WebSocket connection to a hub. After a failure or Close, calls return ws::ErrClosed.
//
// Any thread may make requests, which wait up to 30 s. Only the owner calls KeepUp and Close.
class Session {
public:
    Session(std::unique_ptr<ws::Conn> conn, Hub hub, Clock& clock, OnActivity onActivity);
    ~Session() { Close(); }

    Result<std::vector<Activity>> Activities(const Context& context);  // including AllOff
    Result<std::string> Current(const Context& context);
    Result<void> Start(const Context& context, const std::string& activity);

    // Pings the hub regularly until the connection or the context ends. Returns the reason.
    Error KeepUp(const Context& context);
    void Close();  // after it, `onActivity` isn't called any more

private:
    using reply = std::optional<Result<json::Value>>;  // empty until the answer arrives

    Result<json::Value> call(const Context& context, std::string_view command, json::Value params);
    Error read(const Context& context);  // runs on `reader`
    void deliver(Answer answer);

    const std::unique_ptr<ws::Conn> conn;
    const Hub hub;
    const OnActivity onActivity;

    Mutex mutex;
    Condition changed;
    uint64_t lastID GUARDED_BY(mutex) = 0;
    std::map<std::string, reply> pending GUARDED_BY(mutex);  // each request removes its own
    std::optional<Error> failure GUARDED_BY(mutex);          // why the reader has ended

    Thread reader;
};

// Opens WebSockets. It is one of World's Shared objects, where tests put their own.
struct Network {
    Network();

    std::function<Result<std::unique_ptr<ws::Conn>>(const Context&, const std::string& url,
                                                    const http::HeaderList&)>
        Dial;
};

// Connects to the hub at one address. Any thread may call it.
class Client {
public:
    Client(driver::World world, const std::string& host);

    Result<Hub> Provision(const Context& context) const;
    // The context limits only the connecting. `onActivity` may be missing.
    Result<std::unique_ptr<Session>> Connect(const Context& context, const Hub& hub,
                                             OnActivity onActivity) const;

private:
    const driver::World world;
    const std::string authority;
};

}  // namespace tarnwel::harmony
