/*
 * Runs one driver with a fake clock, web, console and log, and with a temporary folder for its
 * state. Run carries out a subcommand, Start loads the accounts and brings the driver up, and Stop
 * takes it down. They share one World, so a subcommand and a later Start work with the same
 * accounts file.
 */
#include "tests/kit/driver/driver.h"

#include <stdexcept>

#include "platform/files/files.h"
#include "tests/kit/console.h"

namespace tarnwel::kit {
namespace {

constexpr std::string_view accountsFile = "bridge/accounts.json";

// NewClient must give away a client of its own each time, but the test keeps a single `Web` with
// all answers and requests. So this only passes calls on to the lender, which must outlive it.
class borrowedClient final : public http::Client {
public:
    explicit borrowedClient(http::Client& lender) : lender(lender) {}

    Result<http::Response> Do(const Context& context, const http::ClientRequest& request) override {
        return lender.Do(context, request);
    }
    Result<http::StreamedResponse> Open(const Context& context,
                                        const http::ClientRequest& request) override {
        return lender.Open(context, request);
    }

private:
    http::Client& lender;
};

}  // namespace

// World is built from Folder, Clock, Web and Log. Members are built in the order of their
// declaration, so World must stay declared after these.
DriverHome::DriverHome(driver::Driver row)
    : Row(std::move(row)),
      World{
          .Dir = Folder / "bridge",
          .File = accounts::File(Folder / "bridge", Clock),
          .NewClient = [this](const auto&) { return std::make_unique<borrowedClient>(Web); },
          .Logf = Log.Print(),
      } {}

std::string DriverHome::Run(std::vector<std::string> words, std::string input) {
    FakeConsole console(std::move(input));
    const auto ran = Row.Command({
        .Ctx = Context::Root(Clock),
        .Words = std::move(words),
        .Console = console,
        .DefaultDir = Folder.Path(),
        .Open = [this](const std::string&) { return World; },
        .MayWrite = [](const std::string&) { return Result<void>(); },
    });
    return ran ? console.Output : console.Output + "error: " + ran.error().Text();
}

std::string DriverHome::Start() {
    Stop();
    Life.emplace(Context::Root(Clock));
    Health.emplace(*Life, Log.Print());
    // The first step that fails ends the start. Life stays set even then, so the next Stop still
    // clears away what was made.
    const auto started = Health->Adding([this]() -> Result<void> {
        TRY(const auto lists, World.File.Load());
        TRY(Running, Row.Start({World, *Life, lists, IDs, *Health, Settings}));
        for (const auto& camera : Running.Cameras) TRY(camera.Bridge->PublishAccessory());
        return {};
    });
    return started ? "ok" : started.error().Text();
}

void DriverHome::Stop() {
    // Life also tells whether there is anything to stop, so a second Stop does nothing.
    if (!Life) return;
    // The order matters: cancel, close the cameras, stop Health, then destroy what ran. Health and
    // Life go last because the driver was started with them.
    Life->Cancel();
    for (const auto& camera : Running.Cameras) camera.Camera->Close();
    Health->Stop();
    { const auto gone = std::move(Running); }
    Health.reset();
    Life.reset();
}

cards::Integration DriverHome::Card(std::string_view id) const {
    for (auto& card : Row.Integration(World)) {
        if (card.ID == id) return card;
    }
    throw std::logic_error("no card " + std::string(id));
}

accounts::Lists DriverHome::Accounts() const { return World.File.Load().value(); }

std::string DriverHome::AccountsText() const {
    if (!files::Exists(Folder / accountsFile)) return "";
    return json::Encode(json::Parse(Folder.Read(accountsFile)).value());
}

void DriverHome::SetAccounts(std::string_view text) const { Folder.Write(accountsFile, text); }

}  // namespace tarnwel::kit
