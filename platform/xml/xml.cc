#include "platform/xml/xml.h"

#include <algorithm>
#include <pugixml.hpp>

#include "base/text.h"

namespace tarnwel::xml {
namespace {

constexpr int maxDepth = 64;
constexpr size_t maxTags = 100'000;  // each takes thirty times the memory of the text "<a/>"

std::string localName(std::string_view name) {
    return std::string(name.substr(name.find(':') + 1));
}

Result<Element> convert(const pugi::xml_node& node, int depth) {
    if (depth > maxDepth) return Error("xml: nested too deeply", ErrMalformed);
    Element element{.Name = localName(node.name())};
    for (const auto& attribute : node.attributes()) {
        if (std::string_view(attribute.name()).starts_with("xmlns:")) continue;
        element.Attributes.emplace_back(localName(attribute.name()), ToUtf8(attribute.value()));
    }
    for (const auto& child : node.children()) {
        if (child.type() == pugi::node_element) {
            TRY(auto converted, convert(child, depth + 1));
            element.Children.push_back(std::move(converted));
        } else {
            element.Text += ToUtf8(child.value());
        }
    }
    return element;
}

}  // namespace

std::string Element::Attribute(std::string_view name) const {
    for (const auto& [own, value] : Attributes) {
        if (own == name) return value;
    }
    return "";
}

std::vector<const Element*> Element::All(std::string_view path) const {
    std::vector<const Element*> found = {this};
    for (const auto name : Split(path, '/')) {
        for (const auto* parent : std::exchange(found, {})) {
            for (const auto& child : parent->Children) {
                if (child.Name == name) found.push_back(&child);
            }
        }
    }
    return found;
}

const Element* Element::Find(std::string_view path) const {
    const auto all = All(path);
    return all.empty() ? nullptr : all.front();
}

std::string Element::TextOf(std::string_view path) const {
    const auto* found = Find(path);
    return found != nullptr ? found->Text : "";
}

Result<Element> Parse(std::string_view document) {
    if (static_cast<size_t>(std::ranges::count(document, '<')) > maxTags) {
        return Error("xml: too many elements", ErrMalformed);
    }
    pugi::xml_document tree;
    const auto parsed =
        tree.load_buffer(document.data(), document.size(),
                         pugi::parse_default | pugi::parse_ws_pcdata, pugi::encoding_utf8);
    if (!parsed) return Error("xml: " + LowerCase(parsed.description()), ErrMalformed);
    return convert(tree.document_element(), 1);
}

std::string Escape(std::string_view text) {
    std::string escaped;
    for (const char c : ToUtf8(text)) {
        switch (c) {
            case '&': escaped += "&amp;"; break;
            case '<': escaped += "&lt;"; break;
            case '>': escaped += "&gt;"; break;
            case '"': escaped += "&#34;"; break;
            case '\'': escaped += "&#39;"; break;
            case '\t': escaped += "&#x9;"; break;
            case '\n': escaped += "&#xA;"; break;
            case '\r': escaped += "&#xD;"; break;
            default:  // other control characters are not allowed in XML
                escaped += static_cast<uint8_t>(c) < ' ' ? "\uFFFD" : std::string(1, c);
        }
    }
    return escaped;
}

}  // namespace tarnwel::xml
