/*
 * Walks the name=value pairs of a header's list from the front and returns a view into that list.
 */
#include "platform/http/parameter.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::http {

std::string_view Parameter(std::string_view list, std::string_view wanted, char separator) {
    for (;;) {
        const auto equals = list.find('=');
        if (equals == list.npos) return "";
        const auto name = Trim(list.substr(0, equals));
        list.remove_prefix(equals + 1);
        const bool isQuoted = list.starts_with('"');
        if (isQuoted) list.remove_prefix(1);
        // A value without a closing quote or separator runs to the end of the list.
        const auto end = std::min(list.find(isQuoted ? '"' : separator), list.size());
        const auto value = list.substr(0, end);
        if (SameIgnoringCase(name, wanted)) return isQuoted ? value : Trim(value);
        // Starting at the closing quote skips separators within the quotes, as in "a;b".
        const auto next = list.find(separator, end);
        if (next == list.npos) return "";
        list.remove_prefix(next + 1);
    }
}

}  // namespace tarnwel::http
