#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tarnwel::cards {

// The submitted form, as typed. A name may occur more than once.
//
//     const Submitted form{{"host", "10.0.0.2"}, {"device", "1"}, {"device", "4"}};
class Submitted {
public:
    using Pair = std::pair<std::string, std::string>;

    Submitted() = default;
    Submitted(std::initializer_list<Pair> pairs) : pairs(pairs) {}
    explicit Submitted(std::vector<Pair> pairs) : pairs(std::move(pairs)) {}

    bool Has(std::string_view name) const;
    std::string Get(std::string_view name) const;  // the first value, or ""
    std::vector<std::string> All(std::string_view name) const;

private:
    std::vector<Pair> pairs;
};

}  // namespace tarnwel::cards
