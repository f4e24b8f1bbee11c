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

// The elements of a growing page that can be redrawn by themselves. They may stand in each other.
class Elements {
public:
    explicit Elements(html::Markup& page) : Page(page) {}

    html::Markup& Page;

    // All that is appended while it lives is one element. Its start tag begins with this id.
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

    // Those that are new or differ, for look/static/app.js to put into their places; nothing if the
    // outermost one itself differs.
    std::optional<html::Markup> Since(const Hashes& before) const;

private:
    struct span {
        std::string ID;
        size_t Begin = 0;
        size_t End = 0;
    };

    uint64_t hashOf(size_t place) const;  // without what stands in inner elements

    std::vector<span> spans;  // by their beginning, so the outermost is first
};

// What the browsers have that look at a page now. Any thread may call it.
class Drawings {
public:
    struct Drawing {
        std::string Token;  // names it
        WallTime Opened;    // when the whole page was drawn
        Elements::Hashes Sent;
    };

    static std::string NewToken();
    void Keep(Drawing drawing);  // in place of the oldest, if there are many
    std::optional<Drawing> Find(std::string_view token) const;

private:
    mutable Mutex mutex;
    std::deque<Drawing> drawings GUARDED_BY(mutex);  // the oldest first
};

}  // namespace tarnwel::ui::pages
