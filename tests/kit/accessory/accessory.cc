#include "tests/kit/accessory/accessory.h"

#include <utility>

#include "base/text.h"
#include "tests/kit/eventually.h"

namespace tarnwel::kit {

namespace {

void addWord(std::string& text, std::string_view word, char separator = ' ') {
    if (!text.empty()) text += separator;
    text += word;
}

std::string permissionsText(hap::Permissions permissions) {
    constexpr std::pair<hap::Permissions, const char*> words[] = {{hap::Read, "pr"},
                                                                  {hap::Write, "pw"},
                                                                  {hap::Notify, "ev"},
                                                                  {hap::WriteResponse, "wr"},
                                                                  {hap::TimedWrite, "tw"}};
    std::string text;
    for (const auto& [permission, word] : words) {
        if ((permissions & permission) != 0) addWord(text, word, ',');
    }
    return text;
}

std::string line(const hap::Characteristic& c) {
    const auto bound = [](std::optional<double> at) { return at ? ShortestNumber(*at) : ""; };
    std::string text =
        Format("  {} {} {} {}", c.IID, c.Type, FormatWord(c.Format), permissionsText(c.Perms));
    if (!c.Unit.empty()) addWord(text, c.Unit);
    if (c.Min || c.Max) addWord(text, bound(c.Min) + ".." + bound(c.Max));
    if (c.Step) addWord(text, "step " + bound(c.Step));
    if (c.MaxLen > 0) addWord(text, Format("maxLen {}", c.MaxLen));
    std::string valid;
    for (const auto value : c.ValidValues) addWord(valid, std::to_string(value));
    if (!valid.empty()) addWord(text, "valid [" + valid + "]");
    if ((c.Perms & hap::Read) != 0) addWord(text, "= " + ValueText(c.Value()));
    return text + "\n";
}

std::string line(const hap::Service& service) {
    std::string text = Format("{} {}", service.IID, service.Type);
    if (service.Primary) addWord(text, "primary");
    if (service.Hidden) addWord(text, "hidden");
    std::string linked;
    for (const auto& other : service.Linked) addWord(linked, std::to_string(other->IID));
    if (!linked.empty()) addWord(text, "linked [" + linked + "]");
    return text + "\n";
}

std::string informationText(const hap::Service& information) {
    namespace type = hap::characteristic;
    std::string text;
    for (const auto one : {type::Name, type::Manufacturer, type::Model, type::SerialNumber,
                           type::FirmwareRevision}) {
        text += (one == type::Name ? "" : ", ") + information.Char(one)->Value().TextOr();
    }
    return text + "\n";
}

hap::CharacteristicPtr find(const hap::Accessory& accessory, uint64_t iid) {
    for (const auto& service : accessory.Services) {
        for (const auto& characteristic : service->Chars) {
            if (characteristic->IID == iid) return characteristic;
        }
    }
    return nullptr;
}

std::string statusText(hap::Status status) { return std::to_string(static_cast<int>(status)); }

}  // namespace

uint64_t MemoryIDs::AID(const std::string& device) {
    const MutexLock lock(mutex);
    return aids.try_emplace(device, aids.size() + 2).first->second;
}

uint64_t MemoryIDs::Block(const std::string& device, const std::string& part) {
    const MutexLock lock(mutex);
    auto& parts = blocks[device];
    return parts.try_emplace(part, parts.size() + 1).first->second;
}

Result<void> MemoryIDs::SetSetting(const std::string& name, int64_t value) {
    const MutexLock lock(mutex);
    settings[name] = value;
    return {};
}

int64_t MemoryIDs::Setting(const std::string& name, int64_t otherwise) {
    const MutexLock lock(mutex);
    const auto found = settings.find(name);
    return found == settings.end() ? otherwise : found->second;
}

std::string ValueText(const hap::Value& value) {
    if (value.Truth()) return *value.Truth() ? "true" : "false";
    if (value.Whole()) return std::to_string(*value.Whole());
    if (value.Real()) return ShortestNumber(*value.Real());
    if (value.Text()) return Quote(*value.Text());
    return "null";
}

std::string AccessoryText(const hap::Accessory& accessory) {
    std::string text = Format("{}: ", accessory.AID);
    for (const auto& service : accessory.Services) {
        if (service->Type == hap::service::AccessoryInformation) {
            text += informationText(*service);
            continue;
        }
        text += line(*service);
        for (const auto& characteristic : service->Chars) text += line(*characteristic);
    }
    return text;
}

std::string ValuesText(const hap::Accessory& accessory) {
    std::string text = accessory.Reachable() ? "" : "unreachable";
    for (const auto& service : accessory.Services) {
        if (service->Type == hap::service::AccessoryInformation) continue;
        for (const auto& c : service->Chars) {
            if ((c->Perms & hap::Read) == 0 || c->Type == hap::characteristic::Name) continue;
            addWord(text, Format("{}={}", c->IID, ValueText(c->Value())));
        }
    }
    return text;
}

std::string ReadCharacteristic(const hap::Accessory& accessory, uint64_t iid) {
    const auto characteristic = find(accessory, iid);
    if (!characteristic) return statusText(hap::Status::NoSuchResource);
    if ((characteristic->Perms & hap::Read) == 0) return statusText(hap::Status::WriteOnly);
    if (!characteristic->IsTold()) return statusText(hap::Status::Unreachable);
    const auto value = characteristic->read();
    return value ? ValueText(*value) : statusText(hap::StatusOf(value.error()));
}

std::string WriteCharacteristic(const hap::Accessory& accessory, uint64_t iid,
                                const hap::Value& value) {
    const auto characteristic = find(accessory, iid);
    if (!characteristic) return statusText(hap::Status::NoSuchResource);
    const auto written = hap::WriteAsController(accessory, *characteristic, value);
    return written ? "ok" : statusText(hap::StatusOf(written.error()));
}

struct Events::recorder : hap::Publisher {
    void SendEvent(const hap::Characteristic& from,
                   const std::optional<hap::Value>& value) override {
        if ((from.Perms & hap::Notify) == 0) return;
        const MutexLock lock(mutex);
        addWord(text, Format("{}={}", from.IID, ValueText(value.value_or(from.Value()))));
    }

    Mutex mutex;
    std::string text GUARDED_BY(mutex);
};

Events::Events(const hap::Accessory& accessory) : recorded(std::make_shared<recorder>()) {
    for (const auto& service : accessory.Services) {
        for (const auto& characteristic : service->Chars) {
            characteristic->publish(recorded, accessory.AID);
        }
    }
}

std::string Events::Take() {
    const MutexLock lock(recorded->mutex);
    return std::exchange(recorded->text, "");
}

bool Events::Await(std::string_view event) const {
    return Eventually([&] {
        const MutexLock lock(recorded->mutex);
        return recorded->text.ends_with(event);
    });
}

}  // namespace tarnwel::kit
