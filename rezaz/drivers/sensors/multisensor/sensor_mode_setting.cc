/*
 * Turns what a camera is opened with into a sensor mode, also where a physical and a virtual
 * camera share the sensor. The physical driver's mode comes first, because the virtual driver may
 * only take an output to which that mode can switch. When both cameras take part, each calls
 * SetSensorMode, and the pair's fence makes the virtual one wait for the physical one. Without its
 * sibling, a virtual camera sets the mode in both drivers. The link rates are fetched separately
 * and passed in.
 */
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
    // A rate of 500 in this unit becomes 1000; rates in other units pass through as they are.
    for (uint32_t& rate : preferred->frequencies) rate *= 2;
  }
  // A member of a local is not moved on return by itself, so this saves copying the vector.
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
  // Both sides must be larger: for an array of 4000x3000, a request of 8000x6000 counts and one of
  // 8000x3000 does not. The standalone mode is then asked for only by a physical camera without
  // its sibling.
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

// To which the sensor can switch for the virtual camera: one for each of the physical driver's GetTransitionInfo(), or,
// without such, for each alternative output.
StatusOr<std::vector<Size>> GetSwitchSizes(const SensorDriver& physical_driver, const SensorDriver& virtual_driver) {
  // The order matters when transitions fill it, as SetVirtualMode uses a position in this list as
  // the transition index.
  std::vector<Size> sizes;
  for (const rezaz_api::SensorTransition& transition : physical_driver.GetTransitionInfo())
    sizes.push_back(virtual_driver.GetTransitionSourceOutput(transition).image.size);
  if (!sizes.empty()) return sizes;
  // Reached only without transitions; the physical driver must have its mode by now, or this
  // fails.
  ASSIGN_OR_RETURN(const rezaz_api::SensorModeInfo mode, physical_driver.GetModeInfo(),
                   virtual_driver.GetName() << " mode info unavailable.");
  for (const rezaz_api::SensorOutput& output : mode.alternative_outputs) sizes.push_back(output.image.size);
  return sizes;
}

// The physical driver has its mode, and the sensor can only be switched from that. An application's streams may leave
// the virtual camera none.
Status SetVirtualMode(SensorModeRequirement wanted, const SensorLinkRates& rates, const SensorDriver& physical_driver,
                      SensorDriver& virtual_driver) {
  const std::string& name = virtual_driver.GetName();
  // Limits the choice to these sizes; `wanted` is a copy, so the caller's requirement stays
  // unchanged.
  ASSIGN_OR_RETURN(wanted.output_sizes, GetSwitchSizes(physical_driver, virtual_driver));
  RETURN_IF_ERROR(virtual_driver.SetMode(wanted, /*is_virtual=*/true, /*allow_logical_transition=*/true, rates));
  ASSIGN_OR_RETURN(const rezaz_api::SensorModeInfo mode, virtual_driver.GetModeInfo(),
                   name << " mode info unavailable.");
  // The mode that was really chosen is looked up, as its size has to be one of those asked for.
  // The first match gives the position, and an empty list ends in the error below.
  const auto it = std::ranges::find(wanted.output_sizes, mode.output.image.size);
  if (it == wanted.output_sizes.end()) {
    return InvalidArgumentErrorBuilder() << name << " has no mode for " << wanted.size
                                         << " to which the physical camera's mode can switch";
  }
  // With transitions of 4000x3000 and 2000x1500, a mode of 2000x1500 gives index 1. Sizes that
  // came from alternative outputs have no transition to point to, so no index is set.
  if (!physical_driver.GetTransitionInfo().empty()) virtual_driver.SetTransitionIndex(it - wanted.output_sizes.begin());
  ASSIGN_OR_RETURN(const rezaz_api::SensorModeInfo physical_mode, physical_driver.GetModeInfo(),
                   name << " mode info unavailable.");
  RETURN_IF_ERROR(virtual_driver.SetModeOutputs({physical_mode.output}));
  virtual_driver.SetTransitDuringStreaming(physical_mode.transit_during_streaming);
  return OkStatus();
}

}  // namespace

SensorLinkRates GetPreferredLinkRates(const CameraSensorDrivers& drivers, PreferredFrequencyProvider& provider) {
  const Time start = SensorNow();
  const rezaz_api::SensorStaticProperties& sensor = drivers.physical_driver->GetProperties();
  SensorLinkRates rates;
  // A kind that the sensor cannot change stays an empty list, and the provider is not asked for
  // it.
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
  // Serves both paths below: a physical camera sets its own mode with it, and a virtual camera
  // whose sibling stays out sets the physical driver's.
  const auto set_physical_mode = [&](bool pick_transition_mode) {
    return drivers.physical_driver->SetMode(wanted, skip_settings, pair != nullptr, rates, pick_transition_mode);
  };
  SensorDriver& own = *drivers.sensor_driver;

  if (!drivers.is_virtual()) {
    const Status status = set_physical_mode(/*pick_transition_mode=*/with_sibling);
    if (with_sibling && pair != nullptr) {
      // A failure is signalled too, so that the waiting virtual camera need not sit out its
      // timeout.
      pair->SignalSetModeDone(status);
      LOG(INFO) << own.GetName() << " signal set mode fence";
    }
    return status;
  }

  // The physical camera has to run its own SetSensorMode earlier or on another thread, since this
  // one blocks until the signal or the timeout. Any error of the wait is returned as a missed
  // deadline, with the first status only in the text.
  if (with_sibling) {
    LOG(INFO) << own.GetName() << " waiting on set mode fence";
    if (const Status status = pair->WaitForSetModeDone(Stretched(kSiblingModeTimeout)); !status.ok()) {
      return DeadlineExceededErrorBuilder()
             << " physical camera set mode failed for " << own.GetName() << " status " << status;
    }
  } else {
    // The sibling does not set the physical mode in this case, and SetVirtualMode reads the sizes
    // to switch to from that driver.
    RETURN_IF_ERROR(set_physical_mode(/*pick_transition_mode=*/true));
  }
  return SetVirtualMode(wanted, rates, *drivers.physical_driver, own);
}

}  // namespace rezaz
