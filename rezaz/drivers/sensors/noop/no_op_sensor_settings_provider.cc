#include "rezaz/drivers/sensors/noop/no_op_sensor_settings_provider.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/sensor_module_properties.h"

namespace rezaz::no_op {
namespace {

using rezaz_api::CsiDataType;
using rezaz_api::SensorImage;
using rezaz_api::SensorMode;

constexpr Size kSize = {4080, 3064};

// The two modes are the two states of one sensor, each with a transition from the other.
SensorMode MakeMode(bool virtual_state) {
  const SensorImage image = {kSize, CsiDataType::kRaw10};
  const SensorImage embedded_data = {{kSize.width, 4}, CsiDataType::kEmbedded8};
  return {
      .output = {.image = image, .pd = SensorImage{{4080, 766}, CsiDataType::kRaw10}, .embedded_data = embedded_data},
      .alternative_output = {{.image = image,
                              .pd = SensorImage{{2032, 382}, CsiDataType::kRaw10},
                              .embedded_data = embedded_data}},
      .frame_rate_range = {15, 30},
      .transition_info = {{.source_mode_index = virtual_state ? 0 : 1}},
      .virtual_state = virtual_state,
      .horizontal_blanking = 6288,
      .vertical_blanking = 8160,
      .frame_length_lines = 11224,
      .line_length_pixels = 10368,
      .pixel_rate_vt = 3'506'180'000,
      .pixel_rate_output = 1'870'560'000,
      .pipeline_delay = 2,
      .timestamp_offset = 600'000,
  };
}

}  // namespace

SensorSettingsV1Provider::SensorSettingsV1Provider() { LOG(INFO) << "no_op::SensorSettingsV1Provider"; }

void SensorSettingsV1Provider::Initialize(const SensorModuleInfo& module) {
  LOG(INFO) << "Initialize: " << module.name;
  module_ = module;
}

std::vector<SensorMode> SensorSettingsV1Provider::GetModes() const {
  std::vector<SensorMode> modes = {MakeMode(false), MakeMode(true)};
  // An ultra-wide camera's channel of the phase-detection processor passes no phase detection on.
  if (module().module_spec.lens_type == LensType::kWide) {
    for (SensorMode& mode : modes) mode.output.pd = mode.alternative_output->pd = std::nullopt;
  }
  return modes;
}

bool SensorSettingsV1Provider::IsPhotoDodudEnabled() const { return kEnablePhotoDodud.Find().value_or(true); }

}  // namespace rezaz::no_op
