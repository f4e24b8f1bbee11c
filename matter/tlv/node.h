#pragma once

#include <iterator>
#include <memory>
#include <optional>
#include <string>

#include "matter/tlv/encoding.h"

namespace tarnwel::tlv {

class Writer;

// One element of a decoded message, including everything inside it. `->` gives the element itself:
//
//     TRY(const auto message, DecodeStruct(octets));
//     if (const auto list = message.Field(1)) {
//         for (const Node& entry : list->Kids()) sum += entry->Uint;
//     }
//
// Fields (fields.h) reads numbers, texts and octets. Copies are cheap: they share the message's
// octets and keep them alive. Any thread may read.
class Node {
    struct item;
    struct message;

public:
    class List;

    Node();  // the signed number 0

    const Element* operator->() const;
    const Element& operator*() const { return *operator->(); }

    List Kids() const;     // in order; empty unless it is a container
    ByteView Raw() const;  // the complete encoding; owned by the message

    // The first child with this context tag.
    std::optional<Node> Field(uint8_t number) const;
    const Element* Find(uint8_t number) const;  // the same, owned by the message; null if none

    // Writes it under another tag, with everything inside it encoded again in the fewest octets.
    // Fails when a peer has used tags that aren't allowed there.
    void Write(Writer& to, Tag tag) const;

private:
    friend Result<Node> Decode(ByteView octets);

    explicit Node(std::shared_ptr<const item> at) : at(std::move(at)) {}
    const item* find(uint8_t number) const;

    std::shared_ptr<const item> at;  // keeps the whole message alive
};

class Node::List {
public:
    class Iterator {
    public:
        using value_type = Node;
        using difference_type = std::ptrdiff_t;
        using iterator_category = std::input_iterator_tag;
        using reference = Node;
        using pointer = void;

        Node operator*() const;
        Iterator& operator++();
        bool operator==(const Iterator& other) const { return at == other.at; }

    private:
        friend class List;
        explicit Iterator(std::shared_ptr<const item> at) : at(std::move(at)) {}

        std::shared_ptr<const item> at;  // keeps the message alive, even without the list
    };

    Iterator begin() const;
    Iterator end() const;
    bool empty() const { return begin() == end(); }
    size_t size() const;  // counts them one by one

private:
    friend class Node;
    explicit List(Node parent) : parent(std::move(parent)) {}

    Node parent;
};

// Decodes exactly one element, with containers nested at most 16 deep. The octets are copied.
Result<Node> Decode(ByteView octets);

// The same for a structure without a tag, as every message is.
Result<Node> DecodeStruct(ByteView octets);

}  // namespace tarnwel::tlv
