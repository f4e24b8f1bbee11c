#include "homekit/hap/connection.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "homekit/hap/wire.h"
#include "platform/json/record.h"

namespace tarnwel::hap {

namespace {

constexpr std::string_view pairingTlv = "application/pairing+tlv8";

constexpr auto unverifiedTimeout = std::chrono::minutes(1);
constexpr auto pairSetupTimeout = std::chrono::minutes(10);  // somebody types the code
// While the network is down, a hub keeps its connection, and so do we: otherwise it would wait for
// events in vain. Usually it checks an idle connection every two hours.
constexpr auto maxOutage = std::chrono::hours(3);

// A longer body is cut and the request continues; the cut body then fails to decode. No message of
// pair-setup or pair-verify has more than 500 octets.
http::Limits limitsOf(bool verified) {
    if (verified) return {.Head = 64 << 10, .Body = 1 << 20, .CutBody = true};
    return {.Head = 4 << 10, .Body = 2 << 10, .CutBody = true};
}

struct resourceRequest {
    uint64_t aid = 0;
    std::string type;
    int width = 0;
    int height = 0;
};

void Describe(json::Fields& fields, resourceRequest& request) {
    fields("aid", request.aid);
    fields("resource-type", request.type);
    fields("image-width", request.width);
    fields("image-height", request.height);
}

}  // namespace

connection::connection(Server& server, std::unique_ptr<Stream> link)
    : server(server),
      link(std::move(link)),
      address(this->link->PeerHost()),
      life(server.life, unverifiedTimeout) {
    net::LimitSilence(*this->link, unverifiedTimeout);
}

void connection::close() {
    life.Cancel(ErrClosed);
    link->Close();
}

void connection::answerRequests() {
    for (;;) {
        const auto limits = limitsOf(session != nullptr);
        const auto request = http::ReadRequest(life, session ? *session : *link, buffer, limits);
        if (!request || !answer(*request)) return;
    }
}

void connection::writeEvents() {
    while (const auto message = nextEvent()) {
        if (!write(*message)) return;
    }
}

eventQueue::text connection::nextEvent() {
    do {
        const MutexLock lock(server.mutex);
        while (const auto next = unsent.take()) {
            if (next->message) return next->message;
            const auto offered = server.offered->find(next->name);
            if (!offered) continue;
            return std::make_shared<const std::string>(eventMessage(next->name, offered->Value()));
        }
    } while (hasUnsent.Wait(life));
    return nullptr;
}

// A session sends one message after the other, so an event never splits an answer.
bool connection::write(const std::string& message) {
    return (session ? *session : *link).Write(life, AsBytes(message)).has_value();
}

bool connection::send(int status, std::string_view type, std::string_view body) {
    return write(head("HTTP/1.1", status, type, body.size()).append(body));
}

// Sends it in parts: otherwise the allocator would keep a buffer for the whole document as long as
// this thread lives.
bool connection::sendAccessories() {
    const auto offered = server.published();
    if (!callDrivers(offered->reads())) return false;
    document answer(offered);
    return session->WriteParts(life, [&] { return AsBytes(answer.next()); }).has_value();
}

bool connection::sendStatus(int status, Status code) {
    return send(status, hapJson, Format("{{\"status\":{}}}", static_cast<int>(code)));
}

bool connection::sendPairing(const Bytes& body) { return send(200, pairingTlv, AsText(body)); }

void connection::logUnsaved(const std::optional<Error>& error) const {
    if (error) server.log("hap: saving the pairings: {}", *error);
}

bool connection::answer(const http::Request& request) {
    // Only browsers send this. A stranger's page that is open at home must not begin to pair.
    if (request.Headers.Has("Origin")) return send(403);
    const auto path = request.Path();
    if (path == "/pair-setup") return pairSetup(request.Body);
    if (path == "/pair-verify") return pairVerify(request.Body);
    if (path == "/identify") {
        if (server.Paired()) return sendStatus(400, Status::InsufficientPrivileges);
        server.identify();
        return send(204);
    }
    if (!controller) return sendStatus(470, Status::InsufficientPrivileges);

    const auto wanted = Format("{} {}", request.Method, path);
    if (wanted == "GET /accessories") return sendAccessories();
    if (wanted == "GET /characteristics") return readCharacteristics(request);
    if (wanted == "PUT /characteristics") return writeCharacteristics(request.Body);
    if (wanted == "PUT /prepare") return sendStatus(200, Status::Ok);
    if (wanted == "POST /pairings") return administer(request.Body);
    if (wanted == "POST /resource") return resource(request.Body);
    return send(404);
}

bool connection::pairSetup(const std::string& body) {
    if (const auto refusal = server.enterSetup(*this)) {
        return sendPairing(pair::Reply(2, *refusal));
    }
    life.SetLimit(pairSetupTimeout);
    const bool begins = setup == nullptr;
    if (begins) setup = std::make_unique<pair::Setup>(*server.Store, server.Code);
    const auto step = setup->Handle(AsBytes(body));
    if (step.Finished) return endSetup(*std::exchange(setup, nullptr), step);
    if (!begins) server.prolongSetup();  // the code was right
    return sendPairing(step.Answer);
}

bool connection::endSetup(const pair::Setup& ended, const pair::Step& last) {
    server.leaveSetup(*this, ended.Failed());
    life.SetLimit(unverifiedTimeout);
    if (ended.Failed()) server.Trace("hap: pair setup with a wrong code");
    logUnsaved(last.StoreError);
    const bool sent = sendPairing(last.Answer);
    if (!ended.Paired()) return sent;
    const auto& id = ended.Paired()->ID;
    if (sent) {
        server.Trace("hap: paired with controller " + Quote(id));
    } else {
        // The controller doesn't know that it is paired, and nobody else could pair any more.
        if (const auto gone = server.Store->RemovePairings({id}); !gone) logUnsaved(gone.error());
    }
    server.Changed();
    return sent;
}

bool connection::pairVerify(const std::string& body) {
    if (controller) return send(400);
    if (!verify) verify = std::make_unique<pair::Verify>(*server.Store);
    const auto step = verify->Handle(AsBytes(body));
    if (step.Finished) verify.reset();
    if (!sendPairing(step.Answer)) return false;  // not encrypted yet
    return !step.Keys || beginSession(*step.Keys);
}

bool connection::beginSession(const pair::Keys& keys) {
    session = std::make_unique<secure::Conn>(link, keys.Read, keys.Write);
    shared = keys.Shared;
    buffer.Clear();  // octets that arrived before encryption must not pass for the controller's
    {
        const MutexLock lock(server.mutex);
        controller = keys.Controller;
        pairing = server.pairingOf(controller->ID);
    }
    // If this controller was removed just before these lines, that has not closed this connection.
    const auto stored = server.Store->Pairing(controller->ID);
    if (!stored || stored->PublicKey != controller->PublicKey) return false;
    if (!server.startThread("hap events", shared_from_this(), &connection::writeEvents)) {
        return false;
    }
    life.ClearLimit();
    net::LimitSilence(*link, maxOutage);
    server.Trace("hap: controller " + Quote(controller->ID) + " connected");
    return true;
}

bool connection::administer(const std::string& body) {
    const auto result = server.administer(*this, controller->ID, AsBytes(body));
    logUnsaved(result.StoreError);
    const auto& removed = result.Removed;
    return sendPairing(result.Answer) &&
           std::find(removed.begin(), removed.end(), controller->ID) == removed.end();
}

bool connection::resource(const std::string& body) {
    auto request = json::Decode<resourceRequest>(body, bodyRules);
    if (!request) return sendStatus(400, Status::InvalidValue);
    if (request->type != "image" || !server.Snapshot) {
        return sendStatus(404, Status::OutOfResources);
    }
    if (request->aid == 0) request->aid = 1;
    const auto picture = server.Snapshot(request->aid, request->width, request->height);
    if (picture && !picture->empty()) {
        return send(200, "image/jpeg", AsText(*picture));
    }
    server.Trace("hap: snapshot for {}: {}", request->aid,
                 picture ? "no picture" : picture.error().Text());
    return sendStatus(500, Status::Unreachable);
}

}  // namespace tarnwel::hap
