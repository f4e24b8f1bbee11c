#pragma once

#include <set>
#include <string>

#include "base/context.h"
#include "internal/drivers/rainbird/sip.h"

namespace tarnwel::rainbird {

// Carries commands to a controller: a Tunnel, or a test. Any thread may call it.
class Link {
public:
    virtual ~Link() = default;

    // Returns the reply. A command that fails may still have been carried out; see MayRepeat.
    virtual Result<Bytes> Sip(const Context& context, ByteView command) = 0;
    virtual std::string Address() const = 0;
    virtual void SetAddress(const std::string& address) = 0;
};

// The commands of a controller, for calls under one context. It has no state and never retries.
// Minutes are from 1 to 255.
class Client {
public:
    // Both must outlive it.
    Client(Link& link, const Context& context) : link(link), context(context) {}

    Result<Info> ReadInfo() const;
    Result<Model> ReadModel() const;
    Result<std::string> ReadSerial() const;
    Result<std::vector<int>> ReadZones() const;
    Result<State> ReadState(const std::set<uint8_t>& supports) const;
    Result<int> ReadActiveZone() const;
    Result<int> ReadRainDelay() const;

    Result<void> RunZone(int zone, int minutes) const;                   // now
    Result<void> StackZone(int zone, int minutes) const;                 // after all other runs
    Result<void> Advance() const { return Command({sip::Advance, 0}); }  // to the next waiting run
    Result<void> Stop() const { return Command({sip::Stop}); }           // all zones

    Result<Bytes> Ask(const Bytes& command) const;     // returns the whole reply, checked
    Result<void> Command(const Bytes& command) const;  // expects the acknowledgement

private:
    template <class T>
    Result<T> ask(const Bytes& command, Result<T> (*decode)(ByteView)) const;
    Result<std::set<uint8_t>> readSupports() const;
    Result<int> readRemaining(int zone) const;

    Link& link;
    const Context& context;
};

}  // namespace tarnwel::rainbird
