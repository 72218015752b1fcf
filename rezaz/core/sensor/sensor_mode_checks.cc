#include "rezaz/core/sensor/sensor_mode_checks.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

void CheckModeFitsGraph(std::string_view name, const rezaz_api::SensorModeInfo& mode,
                        const SensorOpenRequirements& requirements, const SensorNodeConfig& config) {
  const auto has = [&](uint32_t step) { return (mode.post_process & step) != 0; };
  const bool merges_exposures = config.zavav_enabled || config.secondary_postprocessing_enabled;
  const bool same_processing = config.zavav_enabled == has(rezaz_api::kPostProcessZavav) &&
                               config.secondary_postprocessing_enabled == has(rezaz_api::kPostProcessMultiframeHdr);
  const bool same_exposures = config.exposure_mode == rezaz_api::ExposureMode::kSingleExposure ||
                              config.exposure_mode == mode.GetExposureMode();
  const bool has_exposure_order = mode.frame_timing.exposure_order != rezaz_api::SensorExposureOrder::kUnset;
  const bool dodud = requirements.is_dodud_enabled;
  const struct {
    bool applies;
    std::string_view text;
  } mismatches[] = {
      {merges_exposures && !same_processing, " incompatible postprocessing mode"},
      {merges_exposures && !same_exposures, " incompatible exposure mode"},
      {!merges_exposures && has_exposure_order, " incompatible exposure order"},
      {dodud && !has(rezaz_api::kPostProcessDodud), " incompatible postprocessing mode for Dodud"},
      {dodud && config.zavav_enabled, " Zavav and Dodud cannot be enabled together"},
      {requirements.is_vavuzad_enabled && !has(rezaz_api::kPostProcessVavuzad),
       " incompatible postprocessing mode for Vavuzad"},
  };
  for (const auto& mismatch : mismatches) {
    if (mismatch.applies) LOG(FATAL) << name << mismatch.text;
  }
}

NormalizedCrop GetSensorCrop(const rezaz_api::SensorModeInfo& mode) {
  const Size image = mode.output.image.size;
  Size array = mode.active_array_size;
  if (image.width > array.width || image.height > array.height) {
    CHECK(mode.max_resolution_active_array_size.has_value()) << mode.name << " sends more than its pixel array";
    array = *mode.max_resolution_active_array_size;
  }
  const auto share = [](int32_t part, int32_t whole) { return static_cast<float>(part) / whole; };
  return {share(mode.crop_offset.x, array.width), share(mode.crop_offset.y, array.height),
          share(mode.binning_factor.x * image.width, array.width),
          share(mode.binning_factor.y * image.height, array.height)};
}

}  // namespace rezaz
