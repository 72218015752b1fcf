#include "rezaz/drivers/sensors/multisensor/sensor_mode_setting.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr Duration kSiblingModeTimeout = Seconds(1);

void LogMissingRates(std::string_view clock, const CameraId& camera, const Status& status) {
  if (status.code() == StatusCode::kNotFound) {  // nobody has chosen any
    LOG(INFO) << "No preferred " << clock << " clock rates for camera " << CameraIdToString(camera);
  } else {
    LOG(WARNING) << "Failed to get preferred " << clock << " clock rates for camera " << CameraIdToString(camera)
                 << ": " << status;
  }
}

std::vector<uint32_t> GetPreferredMipiRates(const CameraSensorDrivers& drivers, PreferredFrequencyProvider& provider) {
  const CameraId& camera = drivers.physical_camera;
  StatusOr<PreferredFrequencies> preferred = provider.GetPreferredFrequencies(camera, ClockType::kMipi);
  if (!preferred.ok()) {
    LogMissingRates("MIPI", camera, preferred.status());
    return {};
  }
  if (preferred->unit == PreferredFrequencyUnit::kUnknown) {
    LOG(WARNING) << "Get unknown type unit of preferred MIPI rates for camera " << CameraIdToString(camera)
                 << ", use_cphy in ModuleDescriptor: " << drivers.physical_driver->GetModuleInfo().use_cphy
                 << ". Won't do any conversion.";
  } else if (preferred->unit == PreferredFrequencyUnit::kMipiCphyHalf) {
    for (uint32_t& rate : preferred->frequencies) rate *= 2;
  }
  return std::move(preferred->frequencies);
}

std::vector<uint32_t> GetPreferredDbrRates(const CameraId& camera, PreferredFrequencyProvider& provider) {
  StatusOr<PreferredFrequencies> preferred = provider.GetPreferredFrequencies(camera, ClockType::kDbr);
  if (preferred.ok()) return std::move(preferred->frequencies);
  LogMissingRates("DBR", camera, preferred.status());
  return {};
}

SensorModeRequirement ToModeRequirement(const CameraSensorDrivers& drivers, const SensorOpenRequirements& open) {
  const Size array = drivers.physical_driver->GetProperties().pixel_array_size;
  const bool exceeds_array = open.size.width > array.width && open.size.height > array.height;
  return {
      .size = open.size,
      .frame_rate_range = open.frame_rate_range,
      .request_binning_mode = open.request_binning_mode,
      .request_pd_stream = open.request_pd_stream,
      .only_config_logical_cam_stream = open.only_config_logical_cam_stream,
      .camera_id = open.camera_id,
      .require_full_fov = open.require_full_fov,
      .is_high_frame_rate = open.is_high_frame_rate,
      .crop_margin = open.crop_margin,
      .is_sibling_camera_participating = open.is_sibling_camera_participating,
      .sub_image_count = open.sub_image_count,
      .is_face_auth = open.is_face_auth,
      .is_video_mode = open.is_video_mode,
      .is_high_resolution_mode = open.is_high_resolution_mode,
      .is_vavuzad_enabled = open.is_vavuzad_enabled,
      .is_dodud_enabled = open.is_dodud_enabled,
      .is_specific_aspect_ratio_video = open.is_specific_aspect_ratio_video,
      .require_exact_size = open.require_exact_size,
      .is_multi_cam_usecase = open.is_multi_cam_usecase,
      .raw_stream_usecase = open.raw_stream_usecase,
      .is_high_resolution_standalone_mode =
          exceeds_array && !drivers.is_virtual() && !open.is_sibling_camera_participating,
  };
}

// Tells the virtual driver by which of the physical mode's transitions the sensor gets to its mode. A sensor's tables
// that have none for it are a fault of this program.
Status ConfigureVirtualTransition(const SensorDriver& physical_driver, SensorDriver& virtual_driver) {
  const std::string& name = virtual_driver.GetName();
  ASSIGN_OR_RETURN(const rezaz_api::SensorModeInfo physical_mode, physical_driver.GetModeInfo(),
                   name << " mode info unavailable.");
  ASSIGN_OR_RETURN(const rezaz_api::SensorModeInfo virtual_mode, virtual_driver.GetModeInfo(),
                   name << " mode info unavailable.");
  CHECK(!physical_mode.alternative_outputs.empty())
      << name << " Incompatible sensor setting of physical driver for virtual camera ";

  const Size size = virtual_mode.output.image.size;
  const std::vector<rezaz_api::SensorTransition> transition_info = physical_driver.GetTransitionInfo();
  if (transition_info.empty()) {
    CHECK(std::ranges::any_of(physical_mode.alternative_outputs,
                              [&](const rezaz_api::SensorOutput& output) { return output.image.size == size; }))
        << name << " no matching transition alternative output for image size " << size;
  } else {
    const auto it = std::ranges::find(transition_info, size, [&](const rezaz_api::SensorTransition& transition) {
      return virtual_driver.GetTransitionSourceOutput(transition).image.size;
    });
    CHECK(it != transition_info.end()) << name << " no matching transition info output for image size " << size;
    virtual_driver.SetTransitionIndex(it - transition_info.begin());
  }
  RETURN_IF_ERROR(virtual_driver.SetModeOutputs({physical_mode.output}));
  virtual_driver.SetTransitDuringStreaming(physical_mode.transit_during_streaming);
  return OkStatus();
}

}  // namespace

SensorLinkRates GetPreferredLinkRates(const CameraSensorDrivers& drivers, PreferredFrequencyProvider& provider) {
  const Time start = SensorNow();
  const rezaz_api::SensorStaticProperties& sensor = drivers.physical_driver->GetProperties();
  SensorLinkRates rates;
  if (sensor.supports_dynamic_mipi_rate) rates.mipi_rates = GetPreferredMipiRates(drivers, provider);
  if (sensor.supports_dynamic_dbr_rate) rates.dbr_rates = GetPreferredDbrRates(drivers.physical_camera, provider);
  LOG(INFO) << CameraIdToString(drivers.camera) << " got " << rates.mipi_rates.size() << " preferred MIPI rates and "
            << rates.dbr_rates.size() << " preferred DBR rates. Data fetching takes " << SensorNow() - start;
  return rates;
}

Status SetSensorMode(const CameraSensorDrivers& drivers, const SensorOpenRequirements& requirements,
                     const SensorLinkRates& rates, bool skip_settings) {
  const SensorModeRequirement wanted = ToModeRequirement(drivers, requirements);
  const bool with_sibling = requirements.is_sibling_camera_participating;
  VirtualPairState* const pair = drivers.virtual_pair.get();
  const auto set_physical_mode = [&](bool pick_transition_mode) {
    return drivers.physical_driver->SetMode(wanted, skip_settings, pair != nullptr, rates, pick_transition_mode);
  };
  SensorDriver& own = *drivers.sensor_driver;

  if (!drivers.is_virtual()) {
    RETURN_IF_ERROR(set_physical_mode(/*pick_transition_mode=*/with_sibling));
    if (with_sibling && pair != nullptr) {
      pair->SignalSetModeDone();
      LOG(INFO) << own.GetName() << " signal set mode fence";
    }
    return OkStatus();
  }

  if (!with_sibling) RETURN_IF_ERROR(set_physical_mode(/*pick_transition_mode=*/true));
  RETURN_IF_ERROR(own.SetMode(wanted, /*is_virtual=*/true, /*allow_logical_transition=*/true, rates));
  if (with_sibling) {
    LOG(INFO) << own.GetName() << " waiting on set mode fence";
    if (const Status status = pair->WaitForSetModeDone(Stretched(kSiblingModeTimeout)); !status.ok()) {
      return DeadlineExceededErrorBuilder()
             << " physical camera set mode failed for " << own.GetName() << " status " << status;
    }
  }
  return ConfigureVirtualTransition(*drivers.physical_driver, own);
}

}  // namespace rezaz
