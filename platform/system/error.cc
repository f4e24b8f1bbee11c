#include "platform/system/error.h"

#include <cerrno>
#include <cstring>
#include <string>

namespace tarnwel::system {

namespace {

const ErrorKind* kindOf(int number) {
    switch (number) {
        case ENOENT: return &ErrNotFound;
        case EEXIST: return &ErrExists;
        case EACCES:
        case EPERM: return &ErrNotAllowed;
        case EADDRINUSE: return &ErrAddressInUse;
        default: return nullptr;
    }
}

// The system's text begins with a capital letter; ours continues a sentence.
std::string sentence(int number) {
    const char* known = strerrordesc_np(number);
    if (known == nullptr) return "error " + std::to_string(number);
    std::string text = known;
    const bool word = text.size() > 1 && text[1] >= 'a' && text[1] <= 'z';
    if (word && text[0] >= 'A' && text[0] <= 'Z') text[0] = static_cast<char>(text[0] + 32);
    return text;
}

}  // namespace

Error Failed(std::string_view what, int number) {
    std::string text(what);
    text += ": " + sentence(number);
    auto fields = std::make_shared<Failure>(number);
    if (const auto* kind = kindOf(number)) return {std::move(text), std::move(fields), *kind};
    return {std::move(text), std::move(fields)};
}

}  // namespace tarnwel::system
