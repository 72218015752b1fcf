#include "rezaz/products/bench/bench_lens_entries.h"

#include "platform/imaging_driver/lens_registers.h"
#include "rezaz/controllers/ltc/ltc_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller_options.h"
#include "rezaz/drivers/lens/lens_drivers.h"
#include "rezaz/products/bench/bench_modules.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"

namespace rezaz::bench {
namespace {

constexpr Duration kAlignmentInterval = Microseconds(16'500);  // half a frame
constexpr Duration kApertureSettlingTime = Milliseconds(30);

// Neither compensates at the usual temperatures: 30 degrees in a sensor, 35 in a coil.
constexpr LtcLinearParams kWideCompensation = {0.5F, -15, std::nullopt, std::nullopt};
constexpr LtcTemporalParams kTeleCompensation = {.anchor_slope = 1,
                                                 .anchor_temperature = 35,
                                                 .bucket_size = 1000,
                                                 .fill_rate = 1,
                                                 .drain_rate = 0.5F,
                                                 .linear_slope = 0.5F,
                                                 .dt_threshold_ms = 500,
                                                 .golden_af_sensitivity = 1};

ActuatorEntry ActuatorOf(const Module& module) {
  const ModuleSpec real = module.spec.RealCounterpart();
  const ActuatorStandbyKind standby = real == kTele ? ActuatorStandbyKind::kNeedsFacing : ActuatorStandbyKind::kPlain;
  return {.device_node = module.Node("actuator"),
          .module_spec = module.spec,
          .constructor = [standby](auto client,
                                   const ModuleSpec&) { return MakeActuatorDriver(std::move(client), standby); },
          .ltc_mode = real == kUltraWide ? LtcMode::kFirmware : LtcMode::kSoftware,
          .ltc_configuration =
              std::make_shared<LtcParams>(real == kTele ? LtcParams{kTeleCompensation} : LtcParams{kWideCompensation}),
          .power_flag = true,
          .alignment_interval = kAlignmentInterval};
}

OisEntry OisOf(const Module& module) {
  const bool is_tele = module.spec == kTele;
  const OisTraits traits = {.uses_system_imu = true,
                            .uses_lens_position = !is_tele,
                            .switches_mode_on_stream_on = true,
                            .switches_mode_on_stream_off = true,
                            .requires_movie_angle_limit = is_tele,
                            .requires_device_orientation = is_tele};
  return {.device_node = module.Node("ois"),
          .module_spec = module.spec,
          .constructor = [traits](auto client, const ModuleSpec&) { return MakeOisDriver(std::move(client), traits); },
          .power_flag = true,
          .alignment_interval = kAlignmentInterval,
          .stream_on_delay = is_tele ? std::optional(Milliseconds(20)) : std::nullopt,
          .async_stream_on = is_tele};
}

AmberlynEntry ApertureOf(const Module& module) {
  using imaging_driver::aperture_registers::kStops;
  AmberlynEntry entry;
  entry.device_node = module.Node("aperture");
  entry.name = "bench-wide-aperture";
  entry.module_spec = module.spec;
  entry.constructor = [](auto client, auto mapper) { return MakeApertureDriver(std::move(client), std::move(mapper)); };
  entry.mapper_type = AmberlynValueMapperType::kDirectionalLookUpTable;
  entry.default_value = kStops[0].f_number;
  for (const auto& stop : kStops) {
    for (const auto& [wider, code] : entry.fixed_values) {
      entry.transitions.push_back({wider, stop.f_number, kApertureSettlingTime});
    }
    entry.fixed_values.emplace_back(stop.f_number, stop.opening_code);
  }
  return entry;
}

}  // namespace

void AddLensEntries(GenericDeviceContextOptions& options) {
  for (const Module& module : kModules) {
    if (module.can_focus()) options.actuator_entries.push_back(ActuatorOf(module));
    if (module.has_ois()) options.ois_entries.push_back(OisOf(module));
    if (module.has_aperture()) options.amberlyn_entries.push_back(ApertureOf(module));
  }
  options.tof_entries = {{"/dev/qmis-ranging-bench-rear", MakeTofDriver}};
  options.actuator_option = true;
  options.system_imu_present = true;

  // The tele's stabiliser needs the orientation, and the aperture parks in a fall.
  auto motion = std::make_shared<MotionSensorControllerOptions>();
  motion->accelerometer_supported = motion->environment_supported = motion->freefall_supported = true;
  options.motion_sensor_settings = std::move(motion);
}

}  // namespace rezaz::bench
