#pragma once

#include <iterator>
#include <memory>
#include <optional>
#include <string>

#include "matter/tlv/element.h"

namespace tarnwel::tlv {

class Writer;

// One element of a decoded message with everything inside it. `->` gives the element itself:
//
//     TRY(const auto fields, DecodeStruct(octets));
//     TRY(const auto level, fields.Uint(0, 254));       // std::optional: the field may be absent
//     if (const auto list = fields.Field(1)) {
//         for (const Node& entry : list->Kids()) sum += entry->Uint;
//     }
//
// Copies are cheap, share the message's octets and keep them alive. Any thread may read.
class Node {
    struct item;
    struct message;

public:
    class List;

    Node();  // the signed number 0

    const Element* operator->() const;
    const Element& operator*() const { return *operator->(); }

    List Kids() const;     // in order; empty unless it is a container
    ByteView Raw() const;  // its whole encoding; lives as long as a node of the same message

    // The first child with this context tag.
    std::optional<Node> Field(uint8_t number) const;

    // The value of such a child, nothing when there is none, or ErrMalformed when it has another
    // type, is larger than `max` or has a length out of bounds.
    Result<std::optional<uint64_t>> Uint(uint8_t field, uint64_t max) const;
    Result<std::optional<int64_t>> Int(uint8_t field) const;  // unsigned ones too, when they fit
    Result<std::optional<bool>> Bool(uint8_t field) const;
    Result<std::optional<ByteView>> Bytes(uint8_t field, size_t min, size_t max) const;  // as Raw
    Result<std::optional<std::string>> Str(uint8_t field, size_t max) const;  // any octets

    // Writes it under another tag, and all inside it by the writer's rules: in the fewest octets,
    // and failing where a peer has put tags that don't belong.
    void Write(Writer& to, Tag tag) const;

private:
    friend Result<Node> Decode(ByteView octets);

    explicit Node(std::shared_ptr<const item> at) : at(std::move(at)) {}
    const item* find(uint8_t number) const;

    std::shared_ptr<const item> at;  // holds the whole message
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

        std::shared_ptr<const item> at;  // holds the message, so it may outlive the list
    };

    Iterator begin() const;
    Iterator end() const;
    bool empty() const { return begin() == end(); }
    size_t size() const;  // walks them

private:
    friend class Node;
    explicit List(Node parent) : parent(std::move(parent)) {}

    Node parent;
};

// Exactly one element, with at most 16 containers inside one another. The octets are copied.
Result<Node> Decode(ByteView octets);

// The same; it must be a structure without a tag, as every message is.
Result<Node> DecodeStruct(ByteView octets);

}  // namespace tarnwel::tlv
