/*
 * Reads a TZif file into a list of changes and the periods they begin, and finds the period for a
 * time. Parse skips the file's first block, with 32-bit times, and takes the second, with 64-bit
 * times; takeHead checks each header and moves the view past it. The lookup in at relies on what
 * Parse has checked: sorted changes, valid period indexes and at least one period.
 */
#include <algorithm>

#include "platform/zone/rules.h"

namespace tarnwel::zone {

const period& history::at(int64_t time) const {
    // Finds the first change later than the time, so a change counts from its own second on: with
    // changes at 100 and 200, time 100 gives next[0].
    const auto after = std::upper_bound(changes.begin(), changes.end(), time);
    // Comes before the test for begin(), so that a file without changes still uses its rule.
    if (after == changes.end() && afterwards) return afterwards->at(time);
    if (after == changes.begin()) return periods[0];
    return periods[next[static_cast<size_t>(after - changes.begin()) - 1]];
}

namespace {

// The counts in the header of each of a file's two blocks, in the file's order.
struct head {
    uint32_t utcMarks, standardMarks, leaps, changes, periods, letters;

    // The length of the block's data; `size` is that of a time.
    size_t length(size_t size) const {
        return changes * (size + 1) + periods * size_t{6} + letters + leaps * (size + 4) +
               standardMarks + utcMarks;
    }
};

constexpr size_t headLength = 44;

std::optional<head> takeHead(ByteView& file) {
    if (file.size() < headLength || AsText(file.first(4)) != "TZif") return std::nullopt;
    // Holds its own view, so the counts stay readable after file has moved on.
    const auto count = [counts = file.subspan(20)](size_t i) {
        return ReadBig<uint32_t>(counts.subspan(4 * i));
    };
    const head numbers{count(0), count(1), count(2), count(3), count(4), count(5)};
    file = file.subspan(headLength);
    constexpr uint32_t max = 1 << 16;  // real files stay far below
    for (size_t i = 0; i < 6; i++) {
        if (count(i) > max) return std::nullopt;
    }
    return numbers;
}

}  // namespace

std::optional<history> history::Parse(ByteView file) {
    // Must be read before takeHead moves the view past this octet.
    const bool isOld = file.size() < 5 || file[4] < '2';  // has only 32-bit times, until 2038
    auto numbers = takeHead(file);
    if (!numbers || isOld || file.size() < numbers->length(4)) return std::nullopt;
    file = file.subspan(numbers->length(4));
    numbers = takeHead(file);
    if (!numbers || numbers->periods == 0 || file.size() < numbers->length(8)) return std::nullopt;
    const auto block = file.first(numbers->length(8));
    const auto times = block.first(numbers->changes * size_t{8});
    const auto kinds = block.subspan(times.size(), numbers->changes);
    const auto periods = block.subspan(times.size() + kinds.size(), numbers->periods * size_t{6});
    const auto letters =
        AsText(block.subspan(times.size() + kinds.size() + periods.size(), numbers->letters));

    history read;
    // The default UTC period would shift the indexes that next holds.
    read.periods.clear();
    for (size_t i = 0; i < periods.size(); i += 6) {
        const auto offset = static_cast<int32_t>(ReadBig<uint32_t>(periods.subspan(i)));
        const size_t name = periods[i + 5];
        if (std::abs(int64_t{offset}) > 26 * 3600 || name >= letters.size()) return std::nullopt;
        const auto from = letters.substr(name);
        read.periods.push_back({offset, std::string(from.substr(0, from.find('\0')))});
    }
    for (size_t i = 0; i < numbers->changes; i++) {
        read.changes.push_back(static_cast<int64_t>(ReadBig<uint64_t>(times.subspan(i * 8))));
        read.next.push_back(kinds[i]);
        if (kinds[i] >= numbers->periods) return std::nullopt;
    }
    if (!std::is_sorted(read.changes.begin(), read.changes.end())) return std::nullopt;

    auto footer = AsText(file.subspan(block.size()));
    // A lone line break would be both first and last, hence the test of the length. Two of them
    // enclose an empty footer, which means no rule.
    if (footer.size() < 2 || footer.front() != '\n' || footer.back() != '\n') return std::nullopt;
    footer = footer.substr(1, footer.size() - 2);
    if (!footer.empty()) {
        read.afterwards = rule::Parse(footer);
        if (!read.afterwards) return std::nullopt;
    }
    return read;
}

}  // namespace tarnwel::zone
