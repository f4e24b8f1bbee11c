#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/mutex.h"
#include "base/stream.h"
#include "internal/drivers/denon/state.h"
#include "platform/http/client.h"

namespace tarnwel::denon {

// The two ways into one receiver: its control port, which takes commands and reports every change
// in a status line, and its web server, which serves while somebody else has that port.
//
// It neither reconnects nor reads by itself. Any thread may call it.
class Client {
public:
    using Connection = std::shared_ptr<Stream>;

    static http::ClientOptions WebOptions();  // that `web` is to be made with
    Client(std::string host, std::unique_ptr<http::Client> web);

    // Opens the control port, which may turn out to serve somebody else.
    Result<Connection> Connect(const Context& context);
    Result<void> Ask(const Context& context, const Connection& connection,
                     std::string_view question);
    // It has said something: commands go there from now on, and the last one has arrived.
    void Heard(const Connection& connection);
    // Gives the command that has just been written and was lost, as far as anybody knows.
    std::optional<std::string> Drop(const Context& context, const Connection& connection);

    // Such as "PWON". Goes to the web server when there is no connection, or when that fails.
    Result<void> Send(const Context& context, std::string_view command);

    Result<State> Status(const Context& context);
    Result<DeviceInfo> Probe(const Context& context);

private:
    Result<void> awaitGap(const Context& context) REQUIRES(mutex);
    Result<void> write(const Context& context, Stream& to, std::string_view line) REQUIRES(mutex);
    Result<std::string> get(const Context& context, const std::string& path);

    const std::string host;
    const std::unique_ptr<http::Client> web;

    Mutex mutex;  // held for a whole write, with the pause before it
    Connection control GUARDED_BY(mutex);
    std::string unheard GUARDED_BY(mutex);  // the last command there, until something is said
    MonoTime nextWrite GUARDED_BY(mutex);   // at the earliest
};

// Hands on every status line, and returns why no more come.
Error Lines(const Context& context, Stream& connection,
            const std::function<void(std::string_view line)>& handle);

}  // namespace tarnwel::denon
