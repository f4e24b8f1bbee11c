#include "internal/drivers/rainbird/client.h"

namespace tarnwel::rainbird {

template <class T>
Result<T> Client::ask(const Bytes& command, Result<T> (*decode)(ByteView)) const {
    TRY(const auto reply, link.Sip(context, command));
    return decode(reply);
}

Result<Bytes> Client::Ask(const Bytes& command) const {
    TRY(auto reply, link.Sip(context, command));
    TRY(CheckReply(reply, command[0]));
    return reply;
}

Result<void> Client::Command(const Bytes& command) const {
    TRY(const auto reply, link.Sip(context, command));
    return CheckAck(reply, command[0]);
}

Result<Model> Client::ReadModel() const { return ask({sip::Model}, DecodeModel); }

Result<std::string> Client::ReadSerial() const { return ask({sip::Serial}, DecodeSerial); }

Result<std::vector<int>> Client::ReadZones() const { return ask({sip::Zones, 0}, DecodeZones); }

Result<int> Client::ReadActiveZone() const { return ask({sip::ActiveZones, 0}, DecodeActive); }

Result<int> Client::ReadRainDelay() const {
    TRY(const auto reply, Ask({sip::RainDelay}));
    return ReadBig<uint16_t>(ByteView(reply).subspan(1));
}

Result<Info> Client::ReadInfo() const {
    Info info;
    TRY(info.Model, ReadModel());
    TRY(info.Serial, ReadSerial());
    TRY(info.Zones, ReadZones());
    TRY(info.Supports, readSupports());
    if (info.Supports.contains(sip::Firmware)) {
        info.Firmware = ask({sip::Firmware}, DecodeFirmware).value_or("");
    }
    return info;
}

// Older controllers refuse the question itself. That means "not supported".
Result<std::set<uint8_t>> Client::readSupports() const {
    std::set<uint8_t> supports;
    for (const uint8_t code : OptionalCommands) {
        TRY(const auto reply, link.Sip(context, Bytes{sip::Supports, code}));
        if (DecodeSupport(reply, code).value_or(false)) supports.insert(code);
    }
    return supports;
}

Result<State> Client::ReadState(const std::set<uint8_t>& supports) const {
    if (supports.contains(sip::CombinedState)) {
        return ask({sip::CombinedState}, DecodeState);
    }
    State state;
    TRY(state.ActiveZone, ReadActiveZone());
    TRY(const auto sensor, Ask({sip::RainSensor}));
    state.RainSensor = sensor[1] != 0;
    TRY(const auto mainSwitch, Ask({sip::Switch}));
    state.IrrigationOn = mainSwitch[1] != 0;
    if (state.ActiveZone != 0 && supports.contains(sip::Queue)) {
        TRY(state.Remaining, readRemaining(state.ActiveZone));
    }
    return state;
}

Result<int> Client::readRemaining(int zone) const {
    TRY(const auto reply, link.Sip(context, Bytes{sip::Queue, 0}));
    const auto queued = DecodeQueue(reply).value_or(Queued());
    return queued.Zone == zone ? queued.Seconds : 0;
}

Result<void> Client::RunZone(int zone, int minutes) const {
    Bytes command{sip::RunZone};
    AppendBig(command, static_cast<uint16_t>(zone));
    command.push_back(static_cast<uint8_t>(minutes));
    return Command(command);
}

Result<void> Client::StackZone(int zone, int minutes) const {
    return Command({sip::StackZone, 0, static_cast<uint8_t>(zone), static_cast<uint8_t>(minutes)});
}

}  // namespace tarnwel::rainbird
