#pragma once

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

    // Everything appended during its lifetime is one element. Its start tag has this id.
    class Element {
    public:
        Element(Elements& all, std::string_view id);
        ~Element() { all.spans[place].End = all.Page.Text().size(); }
        Element(const Element&) = delete;
        Element& operator=(const Element&) = delete;

    private:
        Elements& all;
        const size_t place;
    };

    void Append(std::string_view id, const html::Markup& whole) {
        const Element element(*this, id);
        Page += whole;
    }

    using Hashes = std::unordered_set<uint64_t>;
    Hashes HashAll() const;

    // The elements that are new or have changed; look/static/app.js puts them into their places.
    // None if the outermost element itself has changed.
    std::optional<html::Markup> Since(const Hashes& before) const;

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
        WallTime Opened;    // when the whole page was drawn
        Elements::Hashes Sent;
    };

    static std::string NewToken();
    void Keep(Drawing drawing);  // drops the oldest if there are too many
    std::optional<Drawing> Find(std::string_view token) const;

private:
    mutable Mutex mutex;
    std::deque<Drawing> drawings GUARDED_BY(mutex);  // the oldest first
};

}  // namespace tarnwel::ui::pages
