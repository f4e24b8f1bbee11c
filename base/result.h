#pragma once

#include <concepts>
#include <tl/expected.hpp>
#include <type_traits>

#include "base/error.h"

namespace tarnwel {

// A value or the reason why there is none. A function that only succeeds or fails returns
// Result<void>, and `return {};` for success.
//
//     Result<Frame> Decode(ByteView octets);
//
//     TRY(const auto frame, Decode(octets));  // returns the error, or declares the value
//     TRY(Send(frame));
template <class T>
class [[nodiscard]] Result : public tl::expected<T, Error> {
public:
    using tl::expected<T, Error>::expected;
    Result(Error error) : tl::expected<T, Error>(tl::unexpect, std::move(error)) {}       // NOLINT
    Result(const ErrorKind& kind) : tl::expected<T, Error>(tl::unexpect, Error(kind)) {}  // NOLINT

    // A protocol's own status code can be returned as it is if an AsError beside its type converts
    // it.
    template <class Status>
    requires(!std::is_convertible_v<const Status&, T>) && requires(const Status& status) {
        { AsError(status) } -> std::same_as<Error>;
    }
    Result(const Status& status)
        : tl::expected<T, Error>(tl::unexpect, AsError(status)) {}  // NOLINT
};

}  // namespace tarnwel

#define TARNWEL_JOIN2(a, b) a##b
#define TARNWEL_JOIN(a, b) TARNWEL_JOIN2(a, b)
#define TARNWEL_TRY1(result, expression)                                 \
    do {                                                                 \
        auto result = (expression);                                      \
        if (!result) return ::tarnwel::Error(std::move(result).error()); \
    } while (false)
#define TARNWEL_TRY2(result, declaration, expression)                \
    auto result = (expression);                                      \
    if (!result) return ::tarnwel::Error(std::move(result).error()); \
    declaration = *std::move(result)
#define TARNWEL_PICK(one, two, chosen, ...) chosen
#define TARNWEL_ONLY(expression) TARNWEL_TRY1(TARNWEL_JOIN(tried, __LINE__), expression)
#define TARNWEL_DECLARE(declaration, expression) \
    TARNWEL_TRY2(TARNWEL_JOIN(tried, __LINE__), declaration, expression)

// A statement: `TRY(expression);` or `TRY(declaration, expression);`. A comma outside parentheses
// (template arguments, a structured binding) needs a `using` or a name of its own first.
#define TRY(...) TARNWEL_PICK(__VA_ARGS__, TARNWEL_DECLARE, TARNWEL_ONLY, )(__VA_ARGS__)
