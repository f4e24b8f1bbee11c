#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/clock.h"
#include "base/mutex.h"
#include "platform/html/html.h"

// A page that redraws itself gets only the elements that have changed: the server remembers what it
// has sent, as a hash for each.
namespace tarnwel::ui::pages {

// The elements of a growing page that can be redrawn separately. They may be nested.
class Elements {
public:
    explicit Elements(html::Markup& page) : Page(page) {}

    html::Markup& Page;

    // Appends its start tag, and at the end of its lifetime its end tag. What is appended between
    // them is its content.
    class Element {
    public:
        Element(Elements& all, html::Literal tag, std::string_view id,
                std::string_view classes = "");
        ~Element();
        Element(const Element&) = delete;
        Element& operator=(const Element&) = delete;

    private:
        Elements& all;
        const size_t place;
        const std::string_view tag;
    };

    void Append(html::Literal tag, std::string_view id, std::string_view classes,
                const html::Markup& content) {
        const Element element(*this, tag, id, classes);
        Page += content;
    }

    using Hashes = std::unordered_set<uint64_t>;
    Hashes HashAll() const;

    // The elements that are new or have changed; look/static/app.js puts them into their places.
    html::Markup Since(const Hashes& before) const;

private:
    struct span {
        std::string ID;
        size_t Begin = 0;
        size_t End = 0;
    };

    uint64_t hashOf(size_t place) const;  // without the content of inner elements

    std::vector<span> spans;  // in the order of Begin, so the outermost is first
};

// Remembers what the open browsers have of a page. Any thread may call it.
class Drawings {
public:
    struct Drawing {
        std::string Token;  // names it
        std::string First;  // names the drawing of the whole page, with which the browser began
        WallTime Opened;    // when that was drawn
        Elements::Hashes Sent;
    };

    static std::string NewToken();
    // Drops the browser's other drawings, except `before`: the browser still has that one if the
    // answer gets lost. Drops the oldest drawings if there are too many.
    void Keep(Drawing drawing, std::string_view before);
    std::optional<Drawing> Find(std::string_view token) const;

    std::atomic<size_t> PageSize = 0;  // of the last one, in octets

private:
    mutable Mutex mutex;
    std::deque<Drawing> drawings GUARDED_BY(mutex);  // the oldest first
};

}  // namespace tarnwel::ui::pages
