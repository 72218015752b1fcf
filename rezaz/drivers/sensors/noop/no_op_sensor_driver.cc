#include "rezaz/drivers/sensors/noop/no_op_sensor_driver.h"

#include <utility>

#include "rezaz/drivers/sensors/common/sensor_bus.h"
#include "rezaz/drivers/sensors/common/sensor_limits.h"
#include "rezaz/drivers/sensors/noop/no_op_sensor_settings_provider.h"

namespace rezaz {
namespace {

constexpr std::string_view kName = "NoOpSensor";

SensorTables MakeTables(const no_op::SensorSettingsV1Provider& provider) {
  const bool dodud = provider.IsPhotoDodudEnabled();
  const double black = dodud ? 256 : 64;
  SensorTables tables = {.modes = provider.GetModes(),
                         .analog_gain_constants = {.m0 = 1, .c1 = 32},
                         .digital_gain_constants = {.m0 = 1, .c1 = 256}};
  const Size size = tables.modes[0].output.image.size;
  const auto [width, height] = size;
  tables.properties = {
      .pixel_array_size = size,
      .active_array_size = size,
      .uses_first_sof_fence = true,
      .wide_size = {width, 3 * height / 4},
      .binned_size = {width / 2, height / 2},
      .settings_range = ComputeSensorSettingsRange(kName, provider.module().module_spec.position, tables.modes,
                                                   {.analog_gain = {1, 32},
                                                    .digital_gain = {1, 16},
                                                    .max_linecount_normal = 65535,
                                                    .minimum_exposure_linecount = 8}),
      .physical_size_mm = PixelArrayToPhysicalSize(size, /*pixel_pitch_um=*/1.2),
      .white_level = dodud ? 4095.0 : 1023.0,
      .black_levels = {black, black, black, black},
      .pd_pipeline_kind = 0,
      .name = std::string(kName),
  };
  return tables;
}

class NoOpProduct : public SensorProduct {
 public:
  explicit NoOpProduct(no_op::SensorSettingsV1Provider provider)
      : SensorProduct(MakeTables(provider)), settings_provider_(std::move(provider)) {}

  bool Bypasses(std::string_view step) const override {
    LOG(INFO) << kName << " (" << settings_provider_.module().name << "): Bypassing " << step;
    return true;
  }

 private:
  const no_op::SensorSettingsV1Provider settings_provider_;
};

std::unique_ptr<SensorProduct> MakeProduct(const SensorModuleInfo& module) {
  no_op::SensorSettingsV1Provider provider;
  provider.Initialize(module);
  return std::make_unique<NoOpProduct>(std::move(provider));
}

// Only the start of a stream reaches the kernel, as a wait of no time, so that its fence and its event work.
class NoOpBus : public SensorBus {
 public:
  using SensorBus::SensorBus;

  TransactionSubmitResult SubmitTransactionLocked(SensorTransaction, SensorProgram&) override { return {}; }
  TransactionSubmitResult SubmitAtFrame(SensorTransaction, SensorProgram&, const FrameTrigger& trigger) override {
    return {.trigger_event_counter = trigger.count};
  }
};

}  // namespace

NoOpSensor::NoOpSensor(std::unique_ptr<QmisClient> client, const SensorModuleInfo& module,
                       const SensorDriverOptions& options)
    : SensorGenericDriver(std::make_unique<NoOpBus>(std::move(client)), MakeProduct(module), module, options) {}

std::vector<SensorModuleDescription> RegisterNoOpSensorFactory(std::span<const SensorModuleDescription> modules) {
  const auto factory = [](std::unique_ptr<QmisClient> client, const SensorModuleInfo& module,
                          const SensorDriverOptions& options,
                          std::optional<uint8_t>) -> StatusOr<std::unique_ptr<SensorDriver>> {
    return std::make_unique<NoOpSensor>(std::move(client), module, options);
  };
  std::vector<SensorModuleDescription> result;
  for (const SensorModuleDescription& module : modules) {
    result.push_back({"/dev/qmis-test", std::string(kName), factory, module.description});
    result.back().description.supports_suspend = false;  // they share the device, which is suspended only once
  }
  return result;
}

}  // namespace rezaz
