#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "base/text.h"

namespace tarnwel {

// What an error IS, apart from its text. Each is one object for the whole program, told apart by
// its address:
//
//     inline constexpr ErrorKind ErrClosed{"lamp: closed"};
struct ErrorKind {
    std::string_view Text;

    explicit constexpr ErrorKind(std::string_view text) : Text(text) {}
    ErrorKind(const ErrorKind&) = delete;
    ErrorKind& operator=(const ErrorKind&) = delete;
};

inline constexpr ErrorKind ErrEnd{"end of input"};  // nothing more comes, as expected
inline constexpr ErrorKind ErrCutShort{"unexpected end of input"};  // it ended in the middle
inline constexpr ErrorKind ErrClosed{"closed"};  // this side closed it, before or during the call
inline constexpr ErrorKind ErrTimeout{"time limit exceeded"};
inline constexpr ErrorKind ErrCancelled{"cancelled"};

// The fields of a typed error derive from this; As finds them again.
class ErrorFields {
public:
    virtual ~ErrorFields() = default;
};

// A failure: a text for people, and an identity that survives any number of wraps.
//
// Cheap to copy; never empty.
class Error {
public:
    Error(const ErrorKind& kind);  // NOLINT: `return ErrClosed;` is the point
    explicit Error(std::string text);
    Error(std::string text, const ErrorKind& kind);
    // `text` is the whole text; it must include the causes' texts if they are to be shown.
    Error(std::string text, Error cause);
    Error(std::string text, Error cause, Error other);
    Error(std::string text, std::shared_ptr<const ErrorFields> fields);
    Error(std::string text, std::shared_ptr<const ErrorFields> fields, Error cause);

    const std::string& Text() const;

private:
    struct node;

    friend bool Is(const Error& error, const ErrorKind& kind);
    friend const ErrorFields* findFields(const Error& error, bool (*wanted)(const ErrorFields&));

    std::shared_ptr<const node> what;
};

// Whether the error or one of its causes is of this kind.
bool Is(const Error& error, const ErrorKind& kind);

const ErrorFields* findFields(const Error& error, bool (*wanted)(const ErrorFields&));

// The fields of the error, or of its nearest cause that has some of this type; else nullptr. They
// live as long as the error.
template <class Fields>
const Fields* As(const Error& error) {
    return static_cast<const Fields*>(findFields(error, [](const ErrorFields& fields) {
        return dynamic_cast<const Fields*>(&fields) != nullptr;
    }));
}

// Errorf("port {} is taken", port)
template <class... T>
Error Errorf(FormatPattern<sizeof...(T)> pattern, const T&... values) {
    return Error(Format(pattern, values...));
}

// "context: text of the cause"
Error Wrap(std::string_view context, Error cause);

// "text of the kind: detail"
Error Detailed(const ErrorKind& kind, std::string_view detail);

}  // namespace tarnwel
