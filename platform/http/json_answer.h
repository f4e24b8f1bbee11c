#pragma once

#include <map>
#include <string>

#include "platform/http/message.h"
#include "platform/json/record.h"

// Answers of our own APIs: one JSON value and a line feed.
namespace tarnwel::http {

template <class T>
Response JsonAnswer(int status, const T& value) {
    return {.Status = status,
            .Headers = {{"Content-Type", "application/json"}},
            .Body = json::Encode(value) + "\n"};
}

// {"error": why}
inline Response JsonError(int status, const std::string& why) {
    return JsonAnswer(status, std::map<std::string, std::string>{{"error", why}});
}

}  // namespace tarnwel::http
