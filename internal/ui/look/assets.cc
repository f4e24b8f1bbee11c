/*
 * Gives pages their embedded files in two ways: static files are found by name and fetched at an
 * address with a version, while icons go straight into a page as SVG. The version and the icon
 * table are computed on first use and kept for the whole run.
 */
#include "internal/ui/look/assets.h"

#include <map>
#include <span>
#include <stdexcept>

#include "base/embedded.h"
#include "internal/ui/look/blocks.h"
#include "platform/crypto/hash.h"

namespace tarnwel::ui::look {

// From CMakeLists.txt.
std::span<const EmbeddedFile> staticFiles();
std::span<const EmbeddedFile> iconFiles();

namespace {

constexpr size_t versionDigits = 10;

std::string_view contentTypeOf(std::string_view name) {
    if (name.ends_with(".css")) return "text/css; charset=utf-8";
    if (name.ends_with(".js")) return "text/javascript; charset=utf-8";
    if (name.ends_with(".svg")) return "image/svg+xml";
    return "text/plain; charset=utf-8";
}

std::string assetVersion() {
    crypto::Sha256Stream digest;
    for (const auto& file : staticFiles()) {
        // Name and size go in before the content, so that octets moved from one file to the next
        // change the digest too.
        digest.Add(AsBytes(Format("web/static/{} {}\n", file.Name, file.Content.size())));
        digest.Add(AsBytes(file.Content));
    }
    return Hex(digest.Sum()).substr(0, versionDigits);
}

// The shapes of an icon's file, on one line. The style sheet says how they are drawn.
Markup inlined(std::string_view svg) {
    // Drops the file's own svg tag with its viewBox, so an icon must be drawn for a 24 by 24 box.
    svg.remove_prefix(svg.find('>', svg.find("<svg")) + 1);
    std::string shapes;
    for (const auto line : Split(svg.substr(0, svg.rfind("</svg>")), '\n')) {
        const auto text = Trim(line);
        // A line that doesn't start a tag continues one. Without the space its attribute would run
        // into the text before it.
        if (!text.empty() && !text.starts_with('<')) shapes += ' ';
        shapes += text;
    }
    return html::Write(R"(<svg class="icon" viewBox="0 0 24 24" aria-hidden="true">{}</svg>)",
                       Markup::Trusted(shapes));
}

}  // namespace

std::optional<Asset> FindAsset(std::string_view name) {
    for (const auto& file : staticFiles()) {
        if (file.Name == name) return Asset{contentTypeOf(name), file.Content};
    }
    return std::nullopt;
}

std::string AssetAddress(std::string_view name) {
    static const auto version = assetVersion();
    return Format("/static/{}?v={}", name, version);
}

Markup Icon(std::string_view name) {
    static const auto icons = [] {
        // The keys don't own their text, so the embedded names must outlive the map.
        std::map<std::string_view, Markup> all;
        for (const auto& file : iconFiles()) all[file.Name] = inlined(file.Content);
        return all;
    }();
    const auto found = icons.find(name);
    if (found == icons.end()) throw std::logic_error(Format("icons.txt has no {}", name));
    return found->second;
}

}  // namespace tarnwel::ui::look
