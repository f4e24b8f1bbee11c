#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"
#include "matter/im/status.h"
#include "matter/tlv/encoding.h"
#include "matter/tlv/node.h"

namespace tarnwel::dm {

enum class Privilege : uint8_t { None, View, ProxyView, Operate, Manage, Administer };

std::string String(Privilege privilege);

// Whether the privilege `held` includes `needed`. That isn't just "greater or equal": only
// Administer includes ProxyView.
bool Grants(Privilege held, Privilege needed);

enum class AuthMode : uint8_t { PASE = 1, CASE, Group };

// The one who makes a request.
struct Subject {
    dm::AuthMode AuthMode = dm::AuthMode::PASE;
    uint8_t FabricIndex = 0;     // 0: not on a fabric yet
    uint64_t NodeID = 0;         // in a group message the group's number; 0 with PASE
    std::vector<uint32_t> CATs;  // authenticated tags, with CASE
};

class AccessControl {
public:
    virtual ~AccessControl() = default;
    virtual bool Allowed(const Subject& subject, uint16_t endpoint, uint32_t cluster,
                         Privilege needed) const = 0;
};

class tree;

// Writes one element with this tag.
using Encoder = std::function<void(tlv::Writer& to, tlv::Tag tag)>;

enum class Priority : uint8_t { Debug, Info, Critical };

// A cluster's handle for telling the node, and so the subscribers, about changes. Copies are equal.
// It does nothing before it is bound and after the node is gone. Any thread may call it, but with
// no lock held: the subscribers are told within the call.
class Notifier {
public:
    Notifier() = default;

    // Reports new values of attributes. Raises the cluster's data version by one.
    void Changed(std::initializer_list<uint32_t> attributes) const;
    void Changed(std::span<const uint32_t> attributes) const;

    // Records an event and returns its number. `fabric` 0: all fabrics may read it.
    uint64_t Emit(uint32_t event, Priority priority, const Encoder& data = nullptr,
                  uint8_t fabric = 0) const;

private:
    friend class Node;
    Notifier(std::weak_ptr<tree> node, uint16_t endpoint, uint32_t cluster);

    std::weak_ptr<tree> node;
    uint16_t endpoint = 0;
    uint32_t cluster = 0;
};

// The description of a cluster. Attributes that all clusters have (lists, FeatureMap and
// ClusterRevision) are added automatically and never listed.
struct Attr {
    uint32_t ID = 0;
    Privilege Read = Privilege::View;   // None: can't be read
    Privilege Write = Privilege::None;  // None: read-only
    bool Timed = false;                 // a write needs a timed interaction
    bool FabricScoped = false;          // only subjects on a fabric may write it
    bool List = false;
};

bool IsGlobal(uint32_t attribute);  // whether all clusters have it

struct Cmd {
    uint32_t ID = 0;
    dm::Privilege Privilege = dm::Privilege::Operate;
    bool Timed = false;
    bool FabricScoped = false;
};

struct Ev {
    uint32_t ID = 0;
    Privilege Read = Privilege::View;
};

struct Info {
    uint32_t ID = 0;
    uint16_t Revision = 1;
    uint32_t FeatureMap = 0;
    std::vector<dm::Attr> Attributes;
    std::vector<dm::Cmd> Commands;
    std::vector<uint32_t> Generated;  // the answers to its commands
    std::vector<Ev> Events;

    std::optional<dm::Attr> Attr(uint32_t id) const;  // includes those that all clusters have
    std::vector<uint32_t> AttrIDs() const;            // likewise; its own come first
    std::optional<dm::Cmd> Cmd(uint32_t id) const;
    std::optional<Ev> Event(uint32_t id) const;
};

// The session of a command, as far as the command may use it.
class Session {
public:
    virtual ~Session() = default;
    virtual Bytes AttestationChallenge() const = 0;  // 16 octets
    virtual void BindFabric(uint8_t fabric) = 0;     // PASE sessions only; others stay as they are
};

// Called at the end of a request, after its answer was sent. `whole` is false when the rest of a
// write in several messages never came.
using RequestEnd = std::function<void(bool whole)>;

// The context of one read, write or command.
struct Ctx {
    dm::Subject Subject;
    uint16_t Endpoint = 0;
    bool FabricFiltered = false;  // lists only show the entries of the subject's fabric
    bool Timed = false;
    dm::Session* Session = nullptr;  // lives as long as the call
    std::function<void(RequestEnd)> After;
    bool* Unsaved = nullptr;  // see AnswerWhenSaved; lives as long as the call

    // Runs `work` at the end of the request, or at once when there is none.
    void Defer(RequestEnd work) const;
    // Whoever changes something that must outlive a power cut calls this. The answer then waits
    // until everything that was changed so far is on the disk.
    void AnswerWhenSaved() const;
};

struct Response {
    uint32_t Command = 0;
    Encoder Fields;  // none: the answer is Success alone
};

struct WriteValue {
    tlv::Node Data;
    bool Append = false;  // Data is one more entry of the list, not the whole list
};

// A failure with the cluster's own code: `return dm::ClusterStatus{im::Status::Failure, 2};`
struct ClusterStatus {
    im::Status Status;
    uint8_t Code;
};
Error AsError(const ClusterStatus& status);

// One cluster on one endpoint. Before a call, the caller has checked access, and that Info lists
// the attribute or command. Failures reach the controller as im::StatusOf translates them.
//
// Several threads call at the same time. A cluster guards its state with a mutex of its own and
// calls its notifier and its owner's callbacks with the mutex released.
class Cluster {
public:
    virtual ~Cluster() = default;

    virtual const dm::Info& Info() const = 0;  // never changes

    // `fields` is a structure. Answers UnsupportedCommand unless overridden.
    virtual Result<Response> Invoke(const Ctx& ctx, uint32_t command, const tlv::Node& fields);
    // Writes the value as one element with this tag.
    virtual Result<void> Read(const Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                              tlv::Tag tag) = 0;
    // Answers UnsupportedWrite unless overridden.
    virtual Result<void> Write(const Ctx& ctx, uint32_t attribute, const WriteValue& value);

    // Called once, after its endpoint has joined the node. Changes are reported through the
    // notifier.
    virtual void Bind(const Notifier& notifier);
};

// Reads any attribute of the cluster, including those that all clusters have.
Result<void> ReadAttribute(Cluster& cluster, const Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                           tlv::Tag tag);

}  // namespace tarnwel::dm
