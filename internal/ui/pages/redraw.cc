/*
 * Works out which elements of a page differ from what a browser already has. Element records where
 * its text begins and ends, HashAll and Since hash those stretches, and Drawings keeps the hashes
 * under a token for a later request. Hash only when the elements have closed, since `End` stays 0
 * until the destructor runs.
 */
#include "internal/ui/pages/redraw.h"

#include <algorithm>
#include <functional>

#include "base/text.h"
#include "platform/crypto/random.h"

namespace tarnwel::ui::pages {
namespace {

constexpr size_t tokenOctets = 8;
constexpr size_t maxDrawings = 32;  // two for each open page

// The order of the calls matters to the result. std::hash need only agree within one run of the
// program, which is enough for hashes that stay in memory.
uint64_t mix(uint64_t hash, std::string_view text) {
    constexpr uint64_t prime = 1099511628211;
    return (hash ^ std::hash<std::string_view>()(text)) * prime;
}

}  // namespace

Elements::Element::Element(Elements& all, html::Literal tag, std::string_view id,
                           std::string_view classes)
    : all(all), place(all.spans.size()), tag(tag.Text) {
    // Begins before the start tag, so a changed class counts as a change too.
    all.spans.push_back({std::string(id), all.Page.Text().size()});
    auto start = Format(R"(<{} id="{}")", tag.Text, html::Escape(id));
    if (!classes.empty()) start += Format(R"( class="{}")", classes);
    all.Page += html::Markup::Trusted(start + '>');
}

Elements::Element::~Element() {
    all.Page += html::Markup::Trusted(Format("</{}>", tag));
    all.spans[place].End = all.Page.Text().size();
}

// An inner element counts only by its ID. In <div>a<p>b</p>c</div>, a new b changes the hash of
// the p alone, while adding, removing or moving the p changes that of the div.
uint64_t Elements::hashOf(size_t place) const {
    const std::string_view text = Page.Text();
    const auto& own = spans[place];
    auto at = own.Begin;
    uint64_t hash = mix(0, own.ID);
    for (auto inner = place + 1; inner < spans.size() && spans[inner].Begin < own.End; inner++) {
        if (spans[inner].Begin < at) continue;  // nested within an inner one
        hash = mix(mix(hash, text.substr(at, spans[inner].Begin - at)), spans[inner].ID);
        at = spans[inner].End;
    }
    return mix(hash, text.substr(at, own.End - at));
}

Elements::Hashes Elements::HashAll() const {
    Hashes all;
    for (size_t i = 0; i < spans.size(); i++) all.insert(hashOf(i));
    return all;
}

html::Markup Elements::Since(const Hashes& before) const {
    const auto& text = Page.Text();
    std::string changed;
    size_t sent = 0;  // `changed` has all it needs of the page up to here
    for (size_t i = 0; i < spans.size(); i++) {
        const auto& [id, begin, end] = spans[i];
        // An element that begins before `sent` lies within one that is already being sent whole.
        if (begin < sent || before.contains(hashOf(i))) continue;
        changed.append(text, begin, end - begin);
        sent = end;
    }
    return html::Markup::Trusted(std::move(changed));
}

std::string Drawings::NewToken() { return Hex(crypto::SystemRandom().Octets(tokenOctets)); }

void Drawings::Keep(Drawing drawing, std::string_view before) {
    const MutexLock lock(mutex);
    std::erase_if(drawings, [&](const Drawing& other) {
        return other.First == drawing.First && other.Token != before;
    });
    if (drawings.size() == maxDrawings) drawings.pop_front();
    drawings.push_back(std::move(drawing));
}

std::optional<Drawings::Drawing> Drawings::Find(std::string_view token) const {
    const MutexLock lock(mutex);
    const auto found = std::ranges::find(drawings, token, &Drawing::Token);
    // Returns a copy, which stays valid after the lock is released.
    return found == drawings.end() ? std::nullopt : std::optional(*found);
}

}  // namespace tarnwel::ui::pages
