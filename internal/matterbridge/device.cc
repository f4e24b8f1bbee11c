// Decides which HomeKit services are mirrored, and mirrors the sensors.

#include "internal/matterbridge/device.h"

#include <utility>

#include "matter/cluster/sensors.h"

namespace tarnwel::matterbridge {
namespace {

namespace characteristic = hap::characteristic;

constexpr dm::DeviceType contactSensor{0x0015, 2};
constexpr dm::DeviceType waterLeakDetector{0x0043, 1};
constexpr dm::DeviceType occupancySensor{0x0107, 4};
constexpr dm::DeviceType temperatureSensor{0x0302, 2};
constexpr dm::DeviceType humiditySensor{0x0307, 2};

// A characteristic and the cluster that shows it.
template <class Cluster>
class sensor final : public device {
public:
    using shower = void (*)(Cluster&, const hap::Value&);

    sensor(dm::DeviceType kind, hap::CharacteristicPtr source, std::shared_ptr<Cluster> cluster,
           shower show)
        : kind(kind), source(std::move(source)), cluster(std::move(cluster)), show(show) {}

    dm::DeviceType type() const override { return kind; }
    // A sensor takes no commands, so it ignores the sink. The cluster is shared because it may
    // outlive this device.
    clusterList connect(const wishSink&) override { return {cluster}; }
    void copy() override {
        // While HomeKit has no known value, the cluster keeps its starting value or the last one
        // shown.
        if (source->IsKnown()) show(*cluster, source->Value());
    }

private:
    const dm::DeviceType kind;
    const hap::CharacteristicPtr source;
    const std::shared_ptr<Cluster> cluster;
    const shower show;
};

template <class Cluster>
std::unique_ptr<device> newSensor(dm::DeviceType kind, const hap::CharacteristicPtr& source,
                                  const std::shared_ptr<Cluster>& cluster,
                                  typename sensor<Cluster>::shower show) {
    // Without its characteristic the service gets no device, and the cluster made for it is
    // dropped. `copy` relies on this: it uses `source` without a null check.
    if (!source) return nullptr;
    return std::make_unique<sensor<Cluster>>(kind, source, cluster, show);
}

// The two sides count in opposite ways: HomeKit's 0 means contact, which is true in Matter, so 0
// becomes true and 1 becomes false.
std::unique_ptr<device> newContact(const hap::Service& service, Clock&) {
    return newSensor(
        contactSensor, service.Char(characteristic::ContactState),
        std::make_shared<cluster::BooleanState>(true, false),  // closed, as far as anybody knows
        [](auto& contact, const hap::Value& open) { contact.Set(open.WholeOr() == 0); });
}

// Here the senses agree: 1 is a leak and becomes true, and other numbers become false.
std::unique_ptr<device> newLeak(const hap::Service& service, Clock&) {
    return newSensor(waterLeakDetector, service.Char(characteristic::LeakDetected),
                     std::make_shared<cluster::BooleanState>(false, false),
                     [](auto& leak, const hap::Value& wet) { leak.Set(wet.WholeOr() == 1); });
}

// The cluster starts with an empty value instead of a claim that nobody is there.
std::unique_ptr<device> newMotion(const hap::Service& service, Clock&) {
    return newSensor(
        occupancySensor, service.Char(characteristic::MotionDetected),
        std::make_shared<cluster::OccupancySensing>(std::nullopt),
        [](auto& occupancy, const hap::Value& moves) { occupancy.Set(moves.TruthOr()); });
}

std::unique_ptr<device> newTemperature(const hap::Service& service, Clock&) {
    return newSensor(temperatureSensor, service.Char(characteristic::CurrentTemperature),
                     std::make_shared<cluster::TemperatureMeasurement>(),
                     [](auto& measured, const hap::Value& celsius) {
                         // A value that isn't a real number is skipped, so the last measured
                         // temperature stays.
                         if (celsius.Real()) measured.SetCelsius(*celsius.Real());
                     });
}

std::unique_ptr<device> newHumidity(const hap::Service& service, Clock&) {
    return newSensor(humiditySensor, service.Char(characteristic::CurrentHumidity),
                     std::make_shared<cluster::RelativeHumidityMeasurement>(),
                     [](auto& measured, const hap::Value& percent) {
                         // Nothing must stop here, since the conversion below would turn it into a
                         // reading of 0 percent.
                         if (percent.IsNothing()) return;
                         // Converted to a float first, so that a humidity held as a whole number
                         // counts as well.
                         measured.SetPercent(Normalize(hap::ValueFormat::Float, percent).RealOr());
                     });
}

// The service type picks the maker. All makers share one signature, which is why the sensors take
// a clock they don't use. A type without a row isn't mirrored, and plugs, switches and lamps share
// `newSwitched`.
constexpr struct {
    hap::TypeCode service;
    std::unique_ptr<device> (*make)(const hap::Service&, Clock&);
} mirrored[] = {
    {hap::service::ContactSensor, newContact},   {hap::service::LeakSensor, newLeak},
    {hap::service::MotionSensor, newMotion},     {hap::service::TemperatureSensor, newTemperature},
    {hap::service::HumiditySensor, newHumidity}, {hap::service::Valve, newValve},
    {hap::service::LockMechanism, newLock},      {hap::service::Thermostat, newThermostat},
    {hap::service::Outlet, newSwitched},         {hap::service::Switch, newSwitched},
    {hap::service::Lightbulb, newSwitched},
};

}  // namespace

// Null has three causes: the service is hidden, its type has no row, or its maker missed a
// characteristic. Callers can't tell them apart.
std::unique_ptr<device> newDevice(const hap::Service& service, Clock& clock) {
    if (service.Hidden) return nullptr;
    for (const auto& row : mirrored) {
        if (row.service == service.Type) return row.make(service, clock);
    }
    return nullptr;
}

// The value is fetched once, so the test and the conversion see the same one. Only a real number
// needs converting to the whole format; others are read directly.
int64_t whole(const hap::Characteristic& characteristic) {
    const auto value = characteristic.Value();
    return value.Real() ? Normalize(hap::ValueFormat::Int, value).WholeOr() : value.WholeOr();
}

// Converts every value to a float first, so that whole numbers count too. Colours depend on this
// for hue and saturation.
double real(const hap::Characteristic& characteristic) {
    return Normalize(hap::ValueFormat::Float, characteristic.Value()).RealOr();
}

}  // namespace tarnwel::matterbridge
