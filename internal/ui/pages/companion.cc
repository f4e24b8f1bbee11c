/*
 * Answers the companion app's requests and the calls of hooks. Pairing trades a password or a code
 * for a token, with which the app opens the page signed in, sends a home, changes it or unpairs.
 * AppHome, AppChanges and AppUnpair read visit.Sender, which has to be filled in before they run.
 * Pairings live in the Store and the home in frame.Home, so code that ends a pairing must also see
 * to the home that it sent.
 */
#include <algorithm>

#include "base/plural.h"
#include "internal/ui/pages/pages.h"
#include "platform/http/json_answer.h"

namespace tarnwel::ui::pages {
namespace {

constexpr int documentVersion = 1;  // of the homes and changes that this program reads
constexpr size_t maxNameSize = 64;
constexpr std::string_view defaultAppName = "Pendrake app";

// A field that the app leaves out stays empty, so {} is checked as an empty password.
struct pairingRequest {
    std::string Password;
    std::string Code;  // if it is set, the password is ignored
    std::string Name;
};
void Describe(json::Fields& fields, pairingRequest& request) {
    fields("password", request.Password);
    fields("code", request.Code);
    fields("name", request.Name);
}

struct pairingAnswer {
    std::string ID;
    std::string Token;
    int Version = documentVersion;
};
void Describe(json::Fields& fields, pairingAnswer& answer) {
    fields("id", answer.ID);
    fields("token", answer.Token);
    fields("version", answer.Version);
}

http::Response refuseBody(const Visit& visit, const Error& error) {
    if (!Is(error, http::ErrBodyTooLong)) return http::JsonError(400, "couldn't read the body");
    return http::JsonError(413, Format("over {} bytes", visit.MaxBodySize));
}

http::Response tooManyAttempts(const Limiter::Verdict& verdict) {
    auto refusal = http::JsonError(429, verdict.Busy ? "busy with other attempts; try again"
                                                     : "too many wrong passwords; try again later");
    refusal.Headers.Add("Retry-After", std::to_string(verdict.Seconds()));
    return refusal;
}

// Trims before it measures, so a name of nothing but spaces becomes the default. The result is a
// string of its own, so AppPair can assign it to the field that `given` points into.
Result<std::string> appName(std::string_view given) {
    const auto name = Trim(given);
    if (name.size() > maxNameSize || !IsUtf8(name) || name.find_first_of("\r\n") != name.npos) {
        return Errorf("the name must be 1 to {} bytes on one line", maxNameSize);
    }
    return std::string(name.empty() ? defaultAppName : name);
}

// The size is rounded up to whole KB: 1 byte gives 1, and 1025 bytes give 2.
std::string summary(const home::Snapshot& home, const Visit& visit) {
    return Format("{}, {}, {} KB of {}", Plural(home.Rooms.size(), "room", "rooms"),
                  Plural(home.Accessories.size(), "accessory", "accessories"),
                  (visit.Request.Body.size() + 1023) / 1024, visit.MaxBodySize / 1024);
}

bool proves(const Config& config, const pairingRequest& request) {
    // A wrong code fails even if the right password comes with it. Take uses a code up, so it
    // works once.
    if (request.Code.empty()) return config.Store.CheckPassword(request.Password);
    return config.PairCodes != nullptr &&
           config.PairCodes->Take(request.Code, config.Clock.Now().Mono);
}

// Compares the sender of the held home with the pairings that exist now, so it can follow anything
// that may have ended one. With an empty sender there is nothing to forget.
void forgetHomeOfUnpairedApp(Frame& frame) {
    const auto sender = frame.Home.View(frame.Config.Now()).SenderID;
    const auto paired = frame.Config.Store.Senders();
    if (sender.empty() || std::ranges::count(paired, sender, &Sender::ID) > 0) return;
    frame.ForgetHome(sender);
    frame.Config.Logf("ui: forgot the home an unpaired app had sent");
}

http::Response pair(Frame& frame, const pairingRequest& request, const std::string& client) {
    const auto& config = frame.Config;
    const bool byCode = !request.Code.empty();
    // The proof runs inside Check, so the limiter learns its result. Codes and passwords share
    // this one limiter.
    const auto verdict = frame.Passwords.Check(client, [&] { return proves(config, request); });
    // Asked first, or a blocked client would be told that its password is wrong.
    if (verdict.Blocked()) return tooManyAttempts(verdict);
    if (!verdict.Passed && byCode) {
        config.Logf("ui: wrong or old pairing code from " + client);
        return http::JsonError(
            401, "that isn't the code written over Matter, or it's over two minutes old");
    }
    if (!verdict.Passed) {
        config.Logf("ui: wrong password from {} pairing an app", client);
        return http::JsonError(401, "that isn't the web page's password");
    }

    const auto pairing = config.Store.AddSender(request.Name, config.Now());
    if (!pairing) return http::JsonError(500, "couldn't save");
    forgetHomeOfUnpairedApp(frame);  // the new pairing may have replaced that app's
    config.Logf("ui: paired {} from {} to send the home, with {}", Quote(request.Name), client,
                byCode ? "a code from the home" : "the password");
    return http::JsonAnswer(200, pairingAnswer{pairing->Sender.ID, pairing->Token});
}

}  // namespace

// The refusals that need no body come first. A bad name is refused before the proof is tried, so
// it neither uses up a code nor counts as a wrong attempt.
http::Response AppPair(Frame& frame, Visit& visit) {
    if (frame.Config.Store.NeedsPassword())
        return http::JsonError(409, "set the web page's password first");
    // Makes no attempt; it looks whether the client must wait, so a blocked one is refused before
    // its body is read. pair asks the limiter again, since other attempts may have failed
    // meanwhile.
    if (const auto verdict = frame.Passwords.Wait(visit.Client()); verdict.Blocked()) {
        return tooManyAttempts(verdict);
    }
    if (const auto read = visit.ReadBody(); !read) return refuseBody(visit, read.error());
    auto request = json::Decode<pairingRequest>(visit.Request.Body, {.AnyCase = true});
    if (!request) return http::JsonError(400, request.error().Text());
    const auto name = appName(request->Name);
    if (!name) return http::JsonError(400, name.error().Text());
    request->Name = *name;
    return pair(frame, *request, visit.Client());
}

http::Response AppSignIn(Frame& frame, Visit& visit) {
    auto& store = frame.Config.Store;
    const auto target = LocalPath(visit.Request.QueryValue("next"));
    const auto app = store.SenderFor(visit.BearerToken());
    if (!app || store.NeedsPassword()) {
        return visit.Redirect("/login?next=" + http::EscapeQuery(target));
    }
    frame.Config.Logf("ui: {} opened the web page with its pairing", Quote(app->Name));
    // The app's ID ties the session to the pairing. If the pairing has ended since SenderFor, the
    // browser must not end up signed in.
    return frame.SignedIn(visit, visit.Redirect(target), app->ID);
}

http::Response AppHome(Frame& frame, Visit& visit) {
    if (const auto read = visit.ReadBody(); !read) return refuseBody(visit, read.error());
    auto sent = home::Decode(visit.Request.Body);
    // A home that can't be decoded leaves the held one as it was.
    if (!sent) return http::JsonError(400, sent.error().Text());
    // Taken now, because the next line moves the home out of `sent`.
    const auto what = summary(*sent, visit);
    frame.Home.Put(*std::move(sent), visit.Sender.ID, visit.Sender.Name, frame.Config.Clock.Now());
    // If the app was unpaired just before Put, this home wasn't forgotten with it.
    if (!frame.Config.Store.SenderFor(visit.BearerToken())) {
        // Looks at whose home is held now: if a paired app has sent its own since, that one stays.
        forgetHomeOfUnpairedApp(frame);
        return AppUnauthorized();
    }
    frame.Config.Logf("ui: the home from {}: {}", Quote(visit.Sender.Name), what);
    return {.Status = 204};
}

http::Response AppChanges(Frame& frame, Visit& visit) {
    if (const auto read = visit.ReadBody(); !read) return refuseBody(visit, read.error());
    const auto changes = home::DecodeChanges(visit.Request.Body);
    if (!changes) return http::JsonError(400, changes.error().Text());
    // Fails unless the held home came from this app. The result counts the changes that fitted:
    // one for a known accessory and one for an unknown give 1.
    const auto applied = frame.Home.Apply(*changes, visit.Sender.ID, frame.Config.Clock.Now());
    if (!applied) return http::JsonError(409, applied.error().Text());
    return http::JsonAnswer(200, std::map<std::string, int>{{"applied", *applied}});
}

http::Response AppUnpair(Frame& frame, Visit& visit) {
    // The pairing has ended even if that isn't saved. The app can't delete its home later, so it
    // goes now.
    const auto saved = frame.Config.Store.ForgetSender(visit.Sender.ID);
    frame.ForgetHome(visit.Sender.ID);
    frame.Config.Logf("ui: {} unpaired itself from the Home tab", Quote(visit.Sender.Name));
    return saved ? http::Response{.Status = 204} : http::JsonError(500, "couldn't save");
}

http::Response AppUnauthorized() { return http::JsonError(401, "unauthorized: pair again"); }

http::Response HookPost(Frame& frame, Visit& visit) {
    const auto& config = frame.Config;
    if (!config.CallHook) return http::NotFound();
    // A call whose token finds no hook counts as a failed attempt of this client. Until the client
    // is blocked, it gets the same 404 as when there are no hooks.
    const auto verdict = frame.HookCalls.Check(visit.Client(), [&] {
        return config.CallHook(visit.Request.PathValue("token")).has_value();
    });
    if (verdict.Passed) return {.Status = 204};
    if (!verdict.Blocked()) return http::NotFound();
    auto refusal = http::PlainText(429, "too many wrong addresses; try again later");
    refusal.Headers.Add("Retry-After", std::to_string(verdict.Seconds()));
    return refusal;
}

}  // namespace tarnwel::ui::pages
