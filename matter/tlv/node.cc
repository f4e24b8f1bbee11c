/*
 * Turns encoded octets into a flat, read-only tree and walks it. Decode copies the octets, runs a
 * Reader over the copy and stores one item per element, with ends folded into their containers. An
 * item's count tells how far to jump to its next sibling. Nodes, lists and iterators point at one
 * item but share ownership of the whole message, so each keeps it alive by itself.
 */
#include "matter/tlv/node.h"

#include <array>
#include <vector>

namespace tarnwel::tlv {

namespace {

constexpr size_t deepest = 16;

Error malformed(std::string_view detail) { return Detailed(ErrMalformed, detail); }

}  // namespace

struct Node::item {
    Element element;
    ByteView raw;
    uint32_t count = 1;  // this item and all inside it
};

// Stores the elements in the order read, each followed by those inside it. So reading and
// destroying a message need no recursion.
struct Node::message {
    tarnwel::Bytes octets;
    std::vector<item> items;
};

Node::Node() {
    static const item zero;
    // Points at the static item without owning anything, so no message is needed.
    at = {std::shared_ptr<void>(), &zero};
}

const Element* Node::operator->() const { return &at->element; }

Node::List Node::Kids() const { return List(*this); }

ByteView Node::Raw() const { return at->raw; }

// Looks at direct children only: a child array with one member has count 2, so one step passes
// both. An item without children has count 1, which makes the range empty.
const Node::item* Node::find(uint8_t number) const {
    const auto* end = at.get() + at->count;
    for (const auto* kid = at.get() + 1; kid != end; kid += kid->count) {
        if (kid->element.Tag == Context(number)) return kid;
    }
    return nullptr;
}

std::optional<Node> Node::Field(uint8_t number) const {
    const auto* kid = find(number);
    if (kid == nullptr) return std::nullopt;
    return Node({at, kid});
}

const Element* Node::Find(uint8_t number) const {
    const auto* kid = find(number);
    return kid == nullptr ? nullptr : &kid->element;
}

void Node::Write(Writer& to, Tag tag) const {
    Element own = at->element;
    own.Tag = tag;
    to.Put(own);
    if (!IsContainer(own.Type)) return;
    for (const Node& kid : Kids()) kid.Write(to, kid->Tag);  // no deeper than Decode allows
    to.End();
}

Node::List::Iterator Node::List::begin() const {
    return Iterator({parent.at, parent.at.get() + 1});
}

Node::List::Iterator Node::List::end() const {
    return Iterator({parent.at, parent.at.get() + parent.at->count});
}

size_t Node::List::size() const { return static_cast<size_t>(std::distance(begin(), end())); }

Node Node::List::Iterator::operator*() const { return Node(at); }

Node::List::Iterator& Node::List::Iterator::operator++() {
    // Worked out first, because the next line moves from at.
    const item* const next = at.get() + at->count;
    at = {std::move(at), next};
    return *this;
}

Result<Node> Decode(ByteView octets) {
    auto message = std::make_shared<Node::message>();
    message->octets = Copy(octets);
    auto& items = message->items;
    // A guess that saves reallocations, not a limit. As the items may move when the vector grows,
    // open holds indexes instead of pointers.
    items.reserve(octets.size() / 4 + 1);

    // Reads the copy, so that the Data of each element points into octets that the message owns.
    Reader reader(message->octets);
    std::array<size_t, deepest> open;  // the open containers, the innermost last
    size_t depth = 0;
    do {
        const ByteView from = reader.Rest();
        const auto element = reader.Next();
        if (!element) {
            const bool empty = Is(element.error(), ErrEnd);
            return malformed(empty ? ErrCutShort.Text : element.error().Text());
        }
        if (element->Type == Type::End) {
            // Can't go below zero: the reader refuses an end when no container is open.
            auto& container = items[open[--depth]];
            const auto* end = reader.Rest().data();
            // Stretches raw from the container's start to its end octet. For 16 04 01 18 it grows
            // from one octet to four, and count becomes 2.
            container.raw = {container.raw.data(), static_cast<size_t>(end - container.raw.data())};
            container.count = static_cast<uint32_t>(items.size() - open[depth]);
            continue;
        }
        const ByteView raw = from.first(from.size() - reader.Rest().size());
        if (IsContainer(element->Type)) {
            // Must come before the write to open, which has room for 16 indexes. It also bounds
            // the recursion in Write.
            if (depth == deepest) return malformed("nested too deeply");
            open[depth++] = items.size();
        }
        items.push_back({*element, raw});
    } while (depth > 0);
    if (!reader.AtEnd()) return malformed("data after the element");
    return Node({message, items.data()});
}

Result<Node> DecodeStruct(ByteView octets) {
    TRY(auto node, Decode(octets));
    if (node->Type != Type::Struct || node->Tag != Anonymous) {
        return malformed("not an anonymous structure");
    }
    return node;
}

}  // namespace tarnwel::tlv
