/*
 * Drives the web page's server directly, without a socket, and reads its answers as a browser's
 * user would. The constructor opens a store in the temporary folder and fills Config; the server
 * is made from that Config when the first request needs it. Get and Post build a request with a
 * new session cookie and pass it to Send, which hands it to the server. TextOf and PollOf then
 * reduce the HTML of an answer to what a test compares.
 */
#include "tests/kit/page/page.h"

#include <stdexcept>

#include "base/text.h"
#include "platform/files/files.h"

namespace tarnwel::kit {
namespace {

constexpr uint32_t quickIterations = 1;

void require(const Result<void>& step) {
    if (!step) throw std::runtime_error(step.error().Text());
}

void replaceAll(std::string& text, std::string_view from, std::string_view to) {
    // The search resumes behind the inserted text, so a replacement is not replaced again:
    // "&amp;amp;" becomes "&amp;", not "&".
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size()) {
        text.replace(at, from.size(), to);
    }
}

// The view starts just behind the "<" and may run on to the end of the page. The name ends at a
// blank or ">", so "br>" gives "br" and is not taken for "b", while "/code>" counts like "code".
bool isInline(std::string_view tag) {
    if (tag.starts_with('/')) tag.remove_prefix(1);
    const auto name = tag.substr(0, tag.find_first_of(" >"));
    return name == "b" || name == "code" || name == "time";
}

}  // namespace

WebPage::WebPage(State state)
    : Store(ui::Store::Open(Folder / ui::StoreFile, quickIterations).value()),
      Config{.Clock = Clock, .Store = *Store, .Logs = Logs} {
    // The function keeps a pointer to this page, as does Config.Status below, so the page must
    // stay where it was built.
    Config.Logf = [this](const std::string& line) { Logs.Write(line + "\n"); };
    Config.Name = "Tarnwel Helper";
    Config.Version = "1.0.0";
    Config.Dir = Folder.Path();
    Config.BridgeDir = Folder / "bridge";
    Config.Running = ui::DefaultValues();
    Config.Running.Timers = 8;
    Config.Running.Alerts = 4;
    Config.Running.Dates = 2;
    // Reads the member at each call, so a test can change Status between two requests.
    Config.Status = [this] { return Status; };
    require(files::MakeFolders(Config.BridgeDir));
    // A new page stops here, with neither a password nor a finished wizard in the store.
    if (state == State::New) return;
    require(Store->SetPassword(Password));
    require(Store->SetWizardDone());
}

http::Response WebPage::Get(std::string_view target, const http::HeaderList& headers) {
    http::Request request{.Target = std::string(target), .Headers = headers};
    request.Headers.Add("Cookie", Cookie().Value);
    return Send(std::move(request));
}

http::Response WebPage::Post(std::string_view target, const http::Form& form,
                             const http::HeaderList& headers) {
    http::Request request{.Method = "POST", .Target = std::string(target), .Headers = headers};
    request.Headers.Add("Cookie", Cookie().Value);
    request.Headers.Add("Content-Type", std::string(http::FormContentType));
    request.Body = form.Encode();
    return Send(std::move(request));
}

http::Response WebPage::Send(http::Request request) {
    // Only an empty peer is filled in, so a test can pose as another address by setting it.
    if (request.Peer.empty()) request.Peer = "192.168.1.50:50000";
    return Server().Handle(Context::Root(Clock), std::move(request));
}

http::Header WebPage::Cookie() {
    return {"Cookie", "tarnwel_session=" + Store->NewSession(Config.Now())};
}

std::string WebPage::Logged() const {
    std::string all;
    for (const auto& line : Logs.Since(0).Lines) all += line.Text + "\n";
    return all;
}

ui::server::Server& WebPage::Server() {
    if (!server) server = std::make_unique<ui::server::Server>(Config, Home);
    return *server;
}

std::string TextOf(const http::Response& answer) {
    std::string bare;
    std::string_view rest = answer.Body;
    for (size_t open; (open = rest.find('<')) != rest.npos;) {
        bare += rest.substr(0, open);
        // Other tags separate words, inline ones don't: "a<br>b" gives "a b", but "<b>5</b>s"
        // gives "5s".
        if (!isInline(rest.substr(open + 1))) bare += ' ';
        const auto close = rest.find('>', open);
        // A tag without its ">" swallows the rest of the page.
        rest = close == rest.npos ? "" : rest.substr(close + 1);
    }
    bare += rest;

    std::string text;
    for (const auto word : Words(bare)) text += Format("{}{}", text.empty() ? "" : " ", word);
    // Escapes are resolved after the tags are gone, so an escaped "<" isn't mistaken for one. The
    // ampersand comes last: "&amp;lt;" must end as "&lt;", not as "<".
    const std::pair<const char*, const char*> escapes[] = {
        {"&lt;", "<"}, {"&gt;", ">"}, {"&#34;", "\""}, {"&#39;", "'"}, {"&amp;", "&"}};
    for (const auto& [escape, character] : escapes) replaceAll(text, escape, character);
    return text;
}

std::string PollOf(const http::Response& answer) {
    constexpr std::string_view attribute = "hx-get=\"";
    const auto at = answer.Body.find(attribute);
    if (at == std::string::npos) return "";
    const auto begin = at + attribute.size();
    // The address runs up to the closing quote, so hx-get="/a?x=1&amp;y=2" gives "/a?x=1&y=2".
    auto address = answer.Body.substr(begin, answer.Body.find('"', begin) - begin);
    replaceAll(address, "&amp;", "&");
    return address;
}

}  // namespace tarnwel::kit
