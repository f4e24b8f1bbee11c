/*
 * Keeps an error as a tree of nodes that never change, so copies can share them. A node has a text
 * and, as needed, a kind, fields and one or two causes. Is and findFields search that tree depth
 * first, the node itself before `cause` and `cause` before `other`. Text looks only at the top
 * node, which is why Wrap and Detailed put the whole text together beforehand.
 */
#include "base/error.h"

#include <optional>

namespace tarnwel {

struct Error::node {
    std::string text;
    const ErrorKind* kind = nullptr;
    std::shared_ptr<const ErrorFields> fields;
    std::optional<Error> cause;
    std::optional<Error> other;
};

Error::Error(const ErrorKind& kind)
    : what(std::make_shared<node>(node{std::string(kind.Text), &kind, {}, {}, {}})) {}

Error::Error(std::string text)
    : what(std::make_shared<node>(node{std::move(text), nullptr, {}, {}, {}})) {}

Error::Error(std::string text, const ErrorKind& kind)
    : what(std::make_shared<node>(node{std::move(text), &kind, {}, {}, {}})) {}

Error::Error(std::string text, Error cause)
    : what(std::make_shared<node>(node{std::move(text), nullptr, {}, std::move(cause), {}})) {}

Error::Error(std::string text, Error cause, Error other)
    : what(std::make_shared<node>(
          node{std::move(text), nullptr, {}, std::move(cause), std::move(other)})) {}

Error::Error(std::string text, std::shared_ptr<const ErrorFields> fields)
    : what(std::make_shared<node>(node{std::move(text), nullptr, std::move(fields), {}, {}})) {}

Error::Error(std::string text, std::shared_ptr<const ErrorFields> fields, Error cause)
    : what(std::make_shared<node>(
          node{std::move(text), nullptr, std::move(fields), std::move(cause), {}})) {}

const std::string& Error::Text() const { return what->text; }

// Compares addresses, so two kinds with equal texts are still different.
bool Is(const Error& error, const ErrorKind& kind) {
    const auto& node = *error.what;
    return node.kind == &kind || (node.cause && Is(*node.cause, kind)) ||
           (node.other && Is(*node.other, kind));
}

// Searches all that is below `cause` before `other`, even if `other` has a match fewer steps away.
// The result belongs to its node, so it is valid only while some Error keeps that node.
const ErrorFields* findFields(const Error& error, bool (*wanted)(const ErrorFields&)) {
    const auto& node = *error.what;
    if (node.fields && wanted(*node.fields)) return node.fields.get();
    if (node.cause) {
        if (const auto* found = findFields(*node.cause, wanted)) return found;
    }
    return node.other ? findFields(*node.other, wanted) : nullptr;
}

Error Wrap(std::string_view context, Error cause) {
    // Must come before the next line, which moves the cause away.
    auto text = std::string(context) + ": " + cause.Text();
    return {std::move(text), std::move(cause)};
}

Error Detailed(const ErrorKind& kind, std::string_view detail) {
    return {std::string(kind.Text) + ": " + std::string(detail), kind};
}

}  // namespace tarnwel
