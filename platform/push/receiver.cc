#include "platform/push/receiver.h"

#include <algorithm>
#include <deque>

#include "platform/net/host_port.h"
#include "platform/push/link.h"
#include "platform/tls/connection.h"

namespace tarnwel::push {
namespace {

constexpr auto connectTimeout = std::chrono::seconds(30);
constexpr size_t maxRemembered = 100;

template <class Handler, class... Arguments>
void tell(const Handler& handler, const Arguments&... arguments) {
    if (handler) handler(arguments...);
}

bool usable(const Credentials& saved) {
    return saved.AndroidID != 0 && !saved.Token.empty() && Keys::Of(saved);
}

class receiver {
public:
    receiver(http::Client& web, Outage& outage, const Options& options, const Handlers& handlers)
        : registrar(web, options.App, options.Hosts),
          outage(outage),
          options(options),
          handlers(handlers),
          pauses(options.Pauses) {
        if (options.Saved && usable(*options.Saved)) credentials = options.Saved;
    }

    Error Run(const Context& context) {
        const bool canRegister = !options.App.APIKey.empty();
        if (!credentials && !canRegister) return ErrNoKey;
        for (;;) {
            const auto began = context.Time().Now().Mono;
            const auto why = session(context);
            if (context.Ended()) return context.Cause();
            if (Is(why, ErrRefused)) {
                if (!canRegister) return ErrNoKey;
                credentials.reset();
                tell(handlers.Refused);
                // Otherwise we would register without end.
                if (!std::exchange(fresh, false)) continue;
            }
            tell(handlers.Failed, why);
            TRY(outage.Pause(context, pauses, began));
        }
    }

private:
    Error session(const Context& context) {
        TRY(signIn(context));
        TRY(const auto keys, Keys::Of(*credentials));
        TRY(auto stream, dial(Scope(context, connectTimeout)));
        Link link(std::move(stream));
        TRY(link.LogIn(Scope(context, connectTimeout), *credentials, received));
        pauses.Reset();
        tell(handlers.Connected);
        for (;;) {
            TRY(const auto notification, link.Next(context));
            if (isNew(notification.ID)) {
                // A notification that our keys can't open would fail the next time too.
                if (const auto data = keys.Decipher(notification)) tell(handlers.Message, *data);
            }
            TRY(link.Acknowledge(context, notification.ID));
        }
    }

    Result<void> signIn(const Context& context) {
        if (credentials) return registrar.CheckIn(context, *credentials);
        TRY(credentials, registrar.Register(context));
        fresh = true;
        tell(handlers.Registered, *credentials);
        return {};
    }

    Result<std::unique_ptr<Stream>> dial(const Context& context) const {
        if (options.Dial) return options.Dial(context);
        const auto& address = options.Hosts.Link;
        TRY(auto plain, net::ConnectHostPort(context, address));
        const std::string host(net::SplitHostPort(address)->Host);
        TRY(auto secure, tls::Connect(context, std::move(plain), {.Host = host}));
        return std::unique_ptr<Stream>(std::move(secure));
    }

    bool isNew(const std::string& id) {
        if (id.empty()) return true;
        if (std::ranges::find(received, id) != received.end()) return false;
        if (received.size() == maxRemembered) received.pop_front();
        received.push_back(id);
        return true;
    }

    const Registrar registrar;
    Outage& outage;
    const Options& options;
    const Handlers& handlers;

    Backoff pauses;
    std::optional<Credentials> credentials;
    bool fresh = false;  // registered in this run
    // An acknowledgement may be lost with its link, so each login names the latest ids again.
    std::deque<std::string> received;
};

}  // namespace

Error Receive(const Context& context, http::Client& web, Outage& outage, const Options& options,
              const Handlers& handlers) {
    return receiver(web, outage, options, handlers).Run(context);
}

}  // namespace tarnwel::push
