/*
 * Carries out the subcommand that shows the web page's setup code or clears its password, and
 * helps to print commands a person can copy. runUI checks the verb, reads -dir, and hands the
 * folder to showCode or reset, which work on the store file in it. Errors are returned and results
 * go through the print function.
 */
#include "cmd/tarnwel-server/page_command.h"

#include <algorithm>

#include "base/text.h"
#include "cmd/tarnwel-server/network.h"
#include "cmd/tarnwel-server/options.h"
#include "internal/ui/store.h"
#include "platform/files/files.h"

namespace tarnwel {
namespace {

Result<void> showCode(const std::string& dir, const Options::Print& print) {
    const auto code = ui::ReadSetupCode(files::Join(dir, ui::StoreFile));
    // Only a missing file gets this hint; other errors are passed on as they are.
    if (!code && Is(code.error(), system::ErrNotFound)) {
        return Errorf("no {} in {} yet: start the helper (with the web page on) first",
                      ui::StoreFile, dir);
    }
    if (!code) return code.error();
    // An empty code isn't an error: it means that a password has been set.
    if (code->empty()) {
        print(
            "The web page has a password already. tarnwel-server ui reset clears it and makes a "
            "new code.\n");
        return {};
    }
    print(
        Format("Web page setup code: {}\nOpen the helper's page (port {} unless -ui says "
               "otherwise) and type it in to set a password.\n",
               ui::FormatCode(*code), defaultPagePort));
    // The code is already printed, so without a usable interface only this line is left out.
    if (const auto interface = pickInterface("")) {
        // The address that a server really listens on isn't known here, so the default port on all
        // addresses is assumed.
        const net::Endpoint usual{net::Address::Any4(), defaultPagePort};
        print(Format("On this network that is {}\n", pageAddress(usual, *interface)));
    }
    return {};
}

Result<void> reset(const std::string& dir, const Options::Print& print) {
    const auto code = ui::Reset(files::Join(dir, ui::StoreFile));
    // A reset needs an existing file; it doesn't start a new one.
    if (!code && Is(code.error(), system::ErrNotFound)) {
        return Errorf("no {} in {}: nothing to reset", ui::StoreFile, dir);
    }
    if (!code) return code.error();
    print(Format("Password cleared; every browser is signed out.\nWeb page setup code: {}\n",
                 ui::FormatCode(*code)));
    return {};
}

}  // namespace

Result<void> runUI(const std::vector<std::string>& arguments, const Options::Print& print) {
    const auto verb = arguments.empty() ? "" : arguments[0];
    // Also catches an empty list, so there is a first argument to skip below.
    if (verb != "code" && verb != "reset") {
        return Error("usage: tarnwel-server ui code|reset [-dir DIR]");
    }
    auto dir = defaultDir();
    Options options("tarnwel-server ui " + verb, {{"dir", &dir, "state directory"}});
    TRY(parseOnly(options, {arguments.begin() + 1, arguments.end()}, print));
    return verb == "code" ? showCode(dir, print) : reset(dir, print);
}

std::string shellQuote(std::string_view text) {
    const auto isPlain = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               std::string_view("-_./:\\").find(c) != std::string_view::npos;
    };
    if (std::all_of(text.begin(), text.end(), isPlain)) return std::string(text);
    std::string quoted = "'";
    // Nothing can be escaped inside single quotes, so a quote closes them, adds an escaped one and
    // opens them again: it's becomes 'it'\''s'.
    for (const char c : text) quoted += c == '\'' ? R"('\'')" : std::string(1, c);
    return quoted + "'";
}

std::string dirArgument(const std::string& dir) {
    // Starts with a space so that it can be appended to a command directly. The folders are
    // compared as text, so another spelling of the default one is still printed.
    return dir == defaultDir() ? "" : " -dir " + shellQuote(dir);
}

}  // namespace tarnwel
