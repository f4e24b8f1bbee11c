#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "base/stream.h"
#include "base/turns.h"
#include "platform/http/client.h"

namespace tarnwel::denon {

// The main zone's state, as far as it was reported.
struct State {
    std::optional<bool> Power;
    std::optional<std::string> Input;  // the source's code: "SAT/CBL"
    std::optional<int> Volume;         // on the receiver's own scale
    std::optional<bool> Mute;
};

// What differs between models in the commands and status lines.
struct Dialect {
    // Those with several zones turn the main one on and off with "ZM", and all with "PW". Those
    // with one may know only "PW".
    std::optional<bool> KnowsZone;
    // Volumes up to 100 have three digits: "MV030". Others have two, and a third one for a half.
    int MaxVolume = 98;

    void Learn(std::string_view line);
    std::string_view PowerCommand(bool on) const;
    std::string VolumeCommand(int64_t volume) const;
};

// Parses a status line such as "MV505". Nothing if it reports nothing of the state.
std::optional<State> ParseLine(std::string_view line, const Dialect& dialect);

struct DeviceInfo {
    std::string Brand;
    std::string Model;
    std::string MAC;    // in the form of net::MAC; may be empty
    int Zones = 0;      // 0 if it doesn't say
    int MaxVolume = 0;  // the same
};

// Receivers since 2016 answer a list of questions; older ones serve a status document.
Result<State> ParseAnswers(std::string_view document);
Result<State> ParseStatus(std::string_view document);
Result<DeviceInfo> ParseDeviceInfo(std::string_view document);

// The two connections to one receiver: its control port, which takes commands and reports every
// change in a status line, and its web server, which also works while another client has that port.
//
// It neither reconnects nor reads by itself. Any thread may call it.
class Client {
public:
    using Connection = std::shared_ptr<Stream>;

    static http::ClientOptions WebOptions();  // options for creating `web`
    Client(std::string host, std::unique_ptr<http::Client> web);

    // Opens the control port, which may be busy with another client.
    Result<Connection> Connect(const Context& context);
    Result<void> Ask(const Context& context, const Connection& connection,
                     std::string_view question);
    // What a line from the control port reports, if anything.
    std::optional<State> Understand(const Context& context, std::string_view line);
    // The connection has sent a line: from now on commands go there, and the last one has arrived.
    void Heard(const Connection& connection);
    void Drop(const Connection& connection);
    // Sends the commands again that were probably lost with the connection.
    Result<void> Repeat(const Context& context);

    // Sends a command such as "ZMON". Uses the web server when there is no connection, or when that
    // fails.
    Result<void> Send(const Context& context, std::string_view command);

    Result<State> Status(const Context& context);
    Result<DeviceInfo> Probe(const Context& context);
    // As far as the receiver has shown it.
    denon::Dialect Dialect() const;

private:
    // The caller has the turn. Without a connection, the line goes to the web server.
    Result<void> pass(const Context& context, const Connection& to, std::string_view line);
    Result<void> awaitReady(const Context& context);
    Result<void> repeat(const Context& context);
    // Sends a POST request if there is a body.
    Result<std::string> ask(const Context& context, const std::string& path, std::string body = "");

    const std::string host;
    const std::unique_ptr<http::Client> web;
    std::atomic<bool> isNew = false;  // from 2016 or later, as its web server has shown

    Turns sending;  // whatever goes out, so that it keeps its order

    mutable Mutex mutex;  // also held while a line is written: its answer comes after that
    Connection control GUARDED_BY(mutex);
    std::vector<std::string> unheard GUARDED_BY(mutex);  // repeatable, sent since its last line
    MonoTime repeatUntil GUARDED_BY(mutex);              // afterwards they are outdated
    MonoTime readyAt GUARDED_BY(mutex);  // until then the receiver loses what it is sent
    bool asleep GUARDED_BY(mutex) = false;
    denon::Dialect dialect GUARDED_BY(mutex);
};

// Calls the function for every status line, and returns why the connection ended.
Error Lines(const Context& context, Stream& connection,
            const std::function<void(std::string_view line)>& handle);

}  // namespace tarnwel::denon
