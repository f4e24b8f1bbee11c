#include "homekit/hap/connection.h"

#include <algorithm>
#include <system_error>
#include <utility>

#include "base/text.h"
#include "homekit/hap/database.h"
#include "platform/json/record.h"

namespace tarnwel::hap {

namespace {

constexpr std::string_view pairingTlv = "application/pairing+tlv8";

constexpr size_t longestBody = 1 << 20;
constexpr size_t longestPairing = 64 << 10;  // of those who haven't shown who they are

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

std::string message(std::string_view protocol, int status, std::string_view type,
                    std::string body) {
    http::Response response;
    response.Status = status;
    if (status == 470) response.Reason = "Connection Authorization Required";
    if (!body.empty()) response.Headers.Add("Content-Type", std::string(type));
    response.Headers.Add("Content-Length", Format("{}", body.size()));
    response.Body = std::move(body);
    return http::MessageText(response, protocol);
}

connection::connection(Server& server, std::unique_ptr<Stream> link)
    : server(server), link(std::move(link)), reader(this->link), writer(this->link) {}

Result<void> connection::start(std::shared_ptr<connection> self) {
    try {
        eventWriter = Thread("hap events", [this] { writeEvents(); });
        requests = Thread("hap", [this, self = std::move(self)] {
            serve();
            close();
            server.retire(self);
        });
        return {};
    } catch (const std::system_error& error) {
        close();  // also for the first thread, if there is one
        return Error(Format("hap: no thread for a connection: {}", error.what()));
    }
}

void connection::close() {
    out.Close();
    link->Close();
}

void connection::join() {
    requests.Join();
    eventWriter.Join();
}

void connection::serve() {
    // A longer body is cut and the request goes on: what was cut doesn't decode.
    http::Limits limits{.Head = 64 << 10, .CutBody = true};
    limits.BodyOf = [this](const http::Request&) {
        return isVerified() ? longestBody : longestPairing;
    };
    for (;;) {
        const auto request = http::ReadRequest(server.life, *reader, buffer, limits);
        if (!request || !answer(*request)) return;
    }
}

void connection::writeEvents() {
    while (const auto event = out.Pop(server.life)) {
        if (!write(**event)) {
            link->Close();
            return;
        }
    }
}

Result<void> connection::write(const std::string& message) {
    const MutexLock lock(writing);
    return writer->Write(server.life, AsBytes(message));
}

bool connection::send(int status, std::string_view type, std::string body) {
    return write(message("HTTP/1.1", status, type, std::move(body))).has_value();
}

bool connection::sendStatus(int status, Status code) {
    return send(status, hapJson, Format("{{\"status\":{}}}", static_cast<int>(code)));
}

bool connection::sendPairing(const Bytes& body) {
    return send(200, pairingTlv, std::string(AsText(body)));
}

bool connection::isVerified() const {
    const MutexLock lock(server.mutex);
    return controller.has_value();
}

bool connection::answer(const http::Request& request) {
    const auto path = request.Path();
    if (path == "/pair-setup") return pairSetup(request.Body);
    if (path == "/pair-verify") return pairVerify(request.Body);
    if (path == "/identify") {
        if (server.Paired()) return sendStatus(400, Status::InsufficientPrivileges);
        server.identify();
        return send(204);
    }
    if (!isVerified()) return sendStatus(470, Status::InsufficientPrivileges);
    return answerVerified(request);
}

bool connection::answerVerified(const http::Request& request) {
    const auto path = request.Path();
    const auto is = [&](std::string_view method, std::string_view wanted) {
        return request.Method == method && path == wanted;
    };
    if (is("GET", "/accessories")) return send(200, hapJson, server.databaseText());
    if (is("GET", "/characteristics")) return readCharacteristics(request);
    if (is("PUT", "/characteristics")) return writeCharacteristics(request.Body);
    if (is("PUT", "/prepare")) return sendStatus(200, Status::Ok);
    if (is("POST", "/pairings")) return administer(request.Body);
    if (is("POST", "/resource")) return resource(request.Body);
    return send(404);
}

bool connection::pairSetup(const std::string& body) {
    if (!server.holdsSetup(*this)) setup.reset();  // somebody else has taken the place meanwhile
    if (const auto refusal = server.enterSetup(*this)) {
        return sendPairing(pair::Reply(2, *refusal));
    }
    if (!setup) setup = std::make_unique<pair::Setup>(*server.Store, server.Code);
    const auto step = setup->Handle(AsBytes(body));
    if (!step.Finished) return sendPairing(step.Answer);

    const auto ended = std::exchange(setup, nullptr);
    server.leaveSetup(*this, ended->Failed());
    if (ended->Failed()) server.log("hap: pair setup with a wrong code");
    const bool sent = sendPairing(step.Answer);
    if (!ended->Paired()) return sent;
    const auto& controllerID = ended->Paired()->ID;
    if (sent) {
        server.log("hap: paired with controller " + controllerID);
    } else {
        // The controller doesn't know that it is paired, and nobody else could pair any more.
        static_cast<void>(server.Store->RemovePairing(controllerID));  // the store tries again
    }
    server.changed();
    return sent;
}

bool connection::pairVerify(const std::string& body) {
    if (isVerified()) return send(400);
    if (!verify) verify = std::make_unique<pair::Verify>(*server.Store);
    auto step = verify->Handle(AsBytes(body));
    if (step.Finished) verify.reset();
    if (!sendPairing(step.Answer)) return false;  // still in clear
    if (!step.Keys) return true;

    const auto session = std::make_shared<secure::Conn>(link, step.Keys->Read, step.Keys->Write);
    const std::string id = step.Keys->Controller.ID;
    {
        const MutexLock lock(writing);
        writer = session;
    }
    reader = session;
    buffer.Clear();
    {
        const MutexLock lock(server.mutex);
        controller = std::move(step.Keys->Controller);
        shared = step.Keys->Shared;
    }
    // Who removed it a moment ago didn't see this connection among the controller's.
    if (!server.Store->Pairing(id)) return false;
    server.log("hap: controller " + id + " connected");
    return true;
}

bool connection::administer(const std::string& body) {
    std::string own;
    {
        const MutexLock lock(server.mutex);
        own = controller->ID;
    }
    // As the store has it now: its rights may have changed since the connection began.
    const auto result = pair::Pairings(*server.Store, server.Store->Pairing(own), AsBytes(body));
    if (!result.Removed.empty()) {
        server.closeConnectionsOf(result.Removed, this);
        if (!server.Paired()) {
            server.log("hap: unpaired");
            server.changed();
        }
    }
    const auto& removed = result.Removed;
    return sendPairing(result.Answer) &&
           std::find(removed.begin(), removed.end(), own) == removed.end();
}

bool connection::resource(const std::string& body) {
    auto request = json::Decode<resourceRequest>(body);
    if (!request) return sendStatus(400, Status::InvalidValue);
    if (request->type != "image" || !server.Snapshot) {
        return sendStatus(404, Status::OutOfResources);
    }
    if (request->aid == 0) request->aid = 1;
    const auto picture = server.Snapshot(request->aid, request->width, request->height);
    if (picture && !picture->empty()) {
        return send(200, "image/jpeg", std::string(AsText(*picture)));
    }
    server.log(Format("hap: snapshot for {}: {}", request->aid,
                      picture ? "no picture" : picture.error().Text()));
    return sendStatus(500, Status::Unreachable);
}

}  // namespace tarnwel::hap
