/*
 * Builds a generic sensor driver out of the Gorlan tables and a product that computes the
 * blanking. Both constructors end in the one that takes finished tables, which moves the client
 * into the bus and the tables into the product.
 */
#include "rezaz/drivers/sensors/gorlan/gorlan_sensor_driver.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/drivers/sensors/common/sensor_bus.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"

namespace rezaz {
namespace {

class GorlanProduct : public SensorProduct {
 public:
  using SensorProduct::SensorProduct;

  int32_t ComputeVerticalBlanking(const rezaz_api::SensorMode& mode, int32_t frame_length_lines) const override {
    return frame_length_lines - mode.output.image.size.height - 1;
  }

  // A mode whose link has a clock of its own sends its lines faster than it reads them.
  int32_t ComputeHorizontalBlanking(const rezaz_api::SensorMode& mode) const override {
    constexpr uint64_t kLinkMultiplier = 0x030E;
    constexpr float kLinkClockStepHz = 1.2288e6f;
    const auto find = [&](uint64_t at) {
      return std::ranges::find(mode.settings, at, &SensorRegisterSetting::address);
    };
    const auto high = find(kLinkMultiplier);
    const auto low = find(kLinkMultiplier + 1);
    // Without both multiplier bytes, or with a divisor of zero, the ratio below cannot be formed,
    // so the mode's own figure is used.
    if (mode.clock_divider == 0 || high == mode.settings.end() || low == mode.settings.end()) {
      return mode.horizontal_blanking;
    }
    // The byte at the lower address is the high one: 0x01 and 0x2C give 300.
    const float multiplier = high->value << 8 | low->value;
    // The line length is scaled by the ratio of the clocks, and the picture's width is taken off.
    // With a ratio of 1.5, 4000 pixels become 6000, and a width of 3280 leaves 2720.
    return SaturatingRound<int32_t>(kLinkClockStepHz / mode.clock_divider * multiplier * mode.line_length_pixels -
                                    mode.output.image.size.width);
  }
};

}  // namespace

GorlanSensorDriver::GorlanSensorDriver(std::unique_ptr<QmisClient> client, const SensorModuleInfo& module,
                                       const SensorDriverOptions& options)
    : GorlanSensorDriver(std::move(client), MakeGorlanTables(module), module, options) {}

GorlanSensorDriver::GorlanSensorDriver(std::unique_ptr<QmisClient> client, SensorTables tables,
                                       const SensorModuleInfo& module, const SensorDriverOptions& options)
    : SensorGenericDriver(std::make_unique<SensorBus>(std::move(client)),
                          std::make_unique<GorlanProduct>(std::move(tables)), module, options) {}

}  // namespace rezaz
