/*
 * Hears of motion in two ways, by HTTP posts to a camera's own path and by mail to its own
 * mailbox, and pushes the event to the accessory concerned. The constructor fills a table for each
 * way before it starts the servers, and the handlers just read them. If one server can't start,
 * this is logged and the other one is still tried.
 */
#include "internal/drivers/reolink/listeners.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/drivers/reolink/alerts.h"

namespace tarnwel::reolink {
namespace {

constexpr size_t maxPostSize = 64 << 10;

}  // namespace

Listeners::Listeners(const Context& context, driver::World world,
                     const std::vector<Accessory*>& cameras)
    : world(std::move(world)),
      byHook(tableOf(cameras, &Account::Hook)),
      byMailbox(tableOf(cameras, &Account::Mail)) {
    // Reads the member, because the parameter of the same name has been moved from.
    const auto& logf = this->world.Logf;
    if (const auto served = serveHooks(context); !served) {
        logf("reolink: can't hear cameras waking for motion: {}", served.error());
    }
    if (const auto served = serveMail(context); !served) {
        logf("reolink: can't take cameras' motion mails: {}", served.error());
    }
}

Listeners::table Listeners::tableOf(const std::vector<Accessory*>& cameras,
                                    std::string Account::*key) {
    table made;
    for (auto* camera : cameras) made[camera->Saved.*key] = camera;
    // Cameras without a key all end up under the empty one. Left in, a post to the bare path would
    // reach whichever came last.
    made.erase("");
    return made;
}

Result<void> Listeners::serveHooks(const Context& context) {
    // With no hooks to serve, the port isn't opened and this counts as success.
    if (byHook.empty()) return {};
    TRY(auto listener, net::TcpListener::Listen({net::Address::Any6(), HookPort}));
    world.Logf("reolink: listening on TCP port {} for {} camera(s) waking for motion", HookPort,
               byHook.size());
    hookServer.emplace(context, [this](const Context&, http::Request request) {
        return answerHook(std::move(request));
    });
    hookServer->Listen(std::move(listener));
    return {};
}

http::Response Listeners::answerHook(http::Request request) const {
    const auto path = http::Unescape(request.Path());
    if (!path.starts_with(HookPath)) return http::NotFound();
    // The rest of the path has to equal a key exactly: "k/" and "x/../k" don't find "k".
    const auto found = byHook.find(path.substr(HookPath.size()));
    if (found == byHook.end()) return http::NotFound();
    // Checked after the key, so a wrong path gets 404 whatever the method.
    if (request.Method != "POST") return http::PlainText(405, "POST only");
    if (!request.ReadBody(maxPostSize)) return http::PlainText(413, "too long");

    auto& camera = *found->second;
    const auto event = protocol::ParseWebhook(request.Body, camera.Saved.UID);
    if (!event) {
        // The error may quote a text of several lines, which would split the log entry.
        world.Logf("{}: {}", camera.String(), OneLine(event.error().Text()));
        return http::PlainText(400, "bad post");
    }
    if (event->Motion || event->Doorbell) world.Logf(camera.String() + ": woke for motion");
    // Pushes events without motion too; they just aren't logged as waking.
    camera.Push(*event);
    return {.Headers = {{"Content-Type", "text/plain; charset=utf-8"}}, .Body = "OK"};
}

Result<void> Listeners::serveMail(const Context& context) {
    // Kept in a member, because the thread started below goes on using the listener after this
    // returns.
    TRY(mailListener, net::TcpListener::Listen({net::Address::Any6(), MailPort}));
    world.Logf("reolink: taking mail on TCP port {} for {} camera(s) that mail of motion", MailPort,
               byMailbox.size());
    std::set<std::string> addresses;
    for (const auto& [mailbox, camera] : byMailbox) addresses.insert(camera->Saved.Address);
    const mailin::Config config{
        .Domain = std::string(MailDomain),
        .Password = MailPassword.Get(),
        .Known = [this](const std::string& mailbox) { return known(mailbox); },
        .Deliver = [this](const mailin::Mail& mail) { deliver(mail); },
        .Log = world.Logf,
        .Addresses = std::move(addresses),
    };
    mailServer.emplace(context, "reolink mail", [this, config](const Context& life) {
        const auto served = mailin::Serve(life, *mailListener, config);
        // An error after `life` has ended is just the server being stopped.
        if (!served && !life.Ended()) world.Logf("reolink: {}", served.error());
    });
    return {};
}

// Also looks in the file, because `byMailbox` lacks cameras that were set up since the start.
bool Listeners::known(const std::string& mailbox) const {
    // Accounts without a mailbox have an empty one in the file, so an empty name would match them.
    if (mailbox.empty()) return false;
    if (byMailbox.contains(mailbox)) return true;
    const auto saved = Accounts.Load(world);
    // If the file can't be read, the mailbox counts as unknown.
    return saved && std::ranges::count(*saved, mailbox, &Account::Mail) > 0;
}

void Listeners::deliver(const mailin::Mail& mail) const {
    for (const auto& mailbox : mail.To) {
        const auto found = byMailbox.find(mailbox);
        // Such a mailbox was accepted because of the file, but has no running accessory to push
        // to. The other recipients still get theirs.
        if (found == byMailbox.end()) {
            world.Logf(
                "reolink: a camera set up since the start mailed the helper; restart the helper so "
                "Home hears of its motion");
            continue;
        }
        world.Logf(found->second->String() + ": mailed of motion");
        found->second->Push({.Motion = true});
    }
}

}  // namespace tarnwel::reolink
