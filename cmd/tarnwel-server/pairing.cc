/*
 * Shows a person how to pair the helper: text and a QR code in the terminal and, where there is a
 * desktop, a page in the browser. showSetup derives both codes from the setup and prints them.
 * With fabrics it then says so and stops; without, it prints the next steps and may have writePage
 * put a page into the state folder. Output and browser are reached through the screen that the
 * caller passes, so a caller can replace both.
 */
#include "cmd/tarnwel-server/pairing.h"

#include <cstdlib>

#include "base/base64.h"
#include "base/text.h"
#include "cmd/tarnwel-server/page_command.h"
#include "internal/qr/qr.h"
#include "platform/files/files.h"
#include "platform/html/html.h"
#include "platform/process/child.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

constexpr int quietModules = 4;  // around the code, or cameras don't find it
constexpr int pixelsOfModule = 10;

// A variable that is set but empty counts as unset: "DISPLAY=" means no display.
bool isSet(const char* variable) {
    const char* value = std::getenv(variable);
    return value != nullptr && *value != '\0';
}

bool hasBrowser() {
    // Over SSH the person sits at another machine, where a window opened here wouldn't appear.
    if (isSet("SSH_CONNECTION") || isSet("SSH_TTY") || process::EffectiveUser() == 0) return false;
    return (isSet("DISPLAY") || isSet("WAYLAND_DISPLAY")) && process::Find("xdg-open");
}

Result<void> writePage(const std::string& path, const std::string& name,
                       const std::string& manualCode, const qr::Code& code) {
    // The picture travels inside the page as a data URL, so the browser needs no second file.
    const auto picture = EncodeBase64(picture::EncodePng(code.Image(pixelsOfModule, quietModules)));
    // Doubled braces give the single ones of the style sheet. The arguments fill the {} in order,
    // which is why the name comes three times. The name is escaped, the picture's URL goes in as
    // it is. Nothing separates the last {} from "-pin", so a space there has to come from
    // dirArgument.
    const auto page = html::Write(
        R"(<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Add {} to Apple Home</title>
<style>
body {{ max-width: 32rem; margin: 2rem auto; padding: 0 1rem; font: 1rem/1.5 system-ui, sans-serif }}
img {{ display: block; width: min(20rem, 80vw); margin: auto; image-rendering: pixelated }}
.code {{ text-align: center }}
.code b {{ font: 700 1.75rem ui-monospace, monospace }}
</style>
</head>
<body>
<h1>Add {} to Apple Home</h1>
<img src="{}" alt="QR code for Apple Home">
<p class="code">Setup code <b>{}</b></p>
<ol>
<li>On an iPhone or iPad, open the Home app and tap +, then Add Accessory.</li>
<li>Scan the code. Or tap More options, choose {} and type the code.</li>
<li>When the Home app says that the accessory isn't certified, tap Add Anyway.</li>
<li>Put the helper's accessories in any room: the Pendrake app finds them by itself.</li>
</ol>
<p>Keep this code private. <code>tarnwel-server -pin{}</code> shows it again.</p>
</body>
</html>
)",
        name, name, html::Markup::Trusted("data:image/png;base64," + picture), manualCode, name,
        dirArgument(std::string(files::ParentOf(path))));
    // The page holds the setup code, so only its owner may read it.
    return files::Write(path, AsBytes(page.Text()), files::Rights::Private);
}

}  // namespace

screen screen::Own(const Options::Print& print) {
    return {print, process::IsTerminal(process::StandardOutput), hasBrowser(),
            [](const std::string& path) { return process::StartDetached("xdg-open", {path}); }};
}

Result<void> showSetup(const screen& screen, const setupcode::Setup& setup, const std::string& name,
                       const std::string& stateFolder, size_t fabrics, bool open) {
    // Both codes are made before the first print, so a setup that can't be encoded fails without
    // half an output.
    TRY(const auto codes, setup.Codes());
    TRY(const auto code, qr::Encode(codes.QR, qr::Level::M));
    screen.print(Format("Setup code: {}\nQR code text: {}\n\n", codes.Manual, codes.QR));
    screen.print(code.Text(quietModules, screen.colours));
    // This returns before the browser step: with a fabric no page is written, even if `open` is
    // set.
    if (fabrics > 0) {
        const auto on = fabrics == 1 ? "1 Matter fabric" : Format("{} Matter fabrics", fabrics);
        screen.print(
            Format("\nPaired already, on {} (one Apple home usually has two). To add it again, "
                   "remove it in the Home app or run it once with -reset.\n",
                   on));
        return {};
    }
    screen.print(
        "\nIn the Home app, tap + then Add Accessory, and scan this code. Or tap More options and "
        "type the setup code.\n");
    if (!open || !screen.canOpenBrowser) return {};
    const auto page = files::Join(stateFolder, "pair.html");
    // A page that can't be written is an error for the caller. A browser that doesn't start is
    // only a printed line with the path, since the terminal has shown the code already.
    TRY(writePage(page, name, codes.Manual, code));
    if (const auto opened = screen.openBrowser(page); !opened) {
        screen.print(Format("Couldn't open {} in the browser: {}\n", page, opened.error()));
    }
    return {};
}

}  // namespace tarnwel
