#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "internal/ui/server/server.h"
#include "platform/http/form.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"

namespace tarnwel::kit {

// The web page with a temporary state folder, and a browser at 192.168.1.50 that is signed in.
// Requests pass the program's own routes and checks, but no socket.
//
//     kit::WebPage page;
//     page.Config.Restart = …;  // before the first request
//     const auto answer = page.Post("/restart", {{"next", "/"}});
//     EXPECT_THAT(kit::TextOf(answer), HasSubstr("Restarting…"));
class WebPage {
public:
    static constexpr std::string_view Password = "correct horse";

    enum class State { SetUp, New };  // with a password and a finished wizard, or never visited
    explicit WebPage(State state = State::SetUp);

    TemporaryFolder Folder{TemporaryFolder::Place::Memory};
    FakeClock Clock;
    const std::unique_ptr<ui::Store> Store;
    ui::Logs Logs{2000, Clock};  // gets what the page logs
    ui::Status Status;           // returned by Config.Status
    ui::Config Config;
    home::State Home;

    http::Response Get(std::string_view target, const http::HeaderList& headers = {});
    http::Response Post(std::string_view target, const http::Form& form = {},
                        const http::HeaderList& headers = {});
    // Sends a request unchanged. It only has a session if it contains the Cookie.
    http::Response Send(http::Request request);
    http::Header Cookie();

    std::string Logged() const;    // all lines, each followed by a line end
    ui::server::Server& Server();  // made at the first call, with the Config of that time

private:
    std::unique_ptr<ui::server::Server> server;
};

// The text that a reader sees: no tags, no escapes, one blank between words.
std::string TextOf(const http::Response& answer);
// The address in the first hx-get, or "".
std::string PollOf(const http::Response& answer);

}  // namespace tarnwel::kit
