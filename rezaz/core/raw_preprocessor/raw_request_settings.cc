#include "rezaz/core/raw_preprocessor/raw_request_settings.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>
#include <vector>

#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/core/fe/common_fe.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"

namespace rezaz {
namespace {

constexpr float kUnitBoost = 100;
constexpr int kChannels = 4;

StatusOr<bool> IsManualAe(const CameraMetadata& settings) {
  ASSIGN_OR_RETURN(const uint8_t mode, ReadModeByte(settings, ANDROID_CONTROL_MODE, "CONTROL_MODE is missing"));
  if (mode != ANDROID_CONTROL_MODE_AUTO)
    return mode == ANDROID_CONTROL_MODE_OFF || mode == ANDROID_CONTROL_MODE_OFF_KEEP_STATE;
  ASSIGN_OR_RETURN(const uint8_t ae_mode,
                   ReadModeByte(settings, ANDROID_CONTROL_AE_MODE, "CONTROL_AE_MODE is missing"));
  return ae_mode == ANDROID_CONTROL_AE_MODE_OFF;
}

Status UnmappedValueError(std::string_view prefix, std::string_view enumeration, uint8_t value) {
  return InvalidArgumentError(fmt::format("{}camera_metadata_enum_android_{} unmapped value: {:#x} is not supported",
                                          prefix, enumeration, value));
}

// What stands before the first bad control is read.
Status ReadSettings(const CameraMetadata& settings, RawRequestSettings& read) {
  ASSIGN_OR_RETURN(const uint8_t lock,
                   ReadModeByte(settings, ANDROID_BLACK_LEVEL_LOCK, "Failed to get blackLevel.lock in Rawpp node"));
  read.black_level_lock = lock == ANDROID_BLACK_LEVEL_LOCK_ON;
  ASSIGN_OR_RETURN(const uint8_t shading, ReadModeByte(settings, ANDROID_SHADING_MODE, "shading.mode is missing"));
  if (shading > ANDROID_SHADING_MODE_HIGH_QUALITY) return UnmappedValueError("shading.mode: ", "shading_mode", shading);
  read.shading_mode = static_cast<CorrectionMode>(shading);
  ASSIGN_OR_RETURN(const uint8_t hot_pixel, ReadModeByte(settings, ANDROID_HOT_PIXEL_MODE, "hotPixel.mode is missing"));
  if (hot_pixel > ANDROID_HOT_PIXEL_MODE_HIGH_QUALITY)
    return UnmappedValueError("hotPixel.mode: ", "hot_pixel_mode", hot_pixel);
  read.hot_pixel_mode = static_cast<CorrectionMode>(hot_pixel);
  ASSIGN_OR_RETURN(const uint8_t tonemap,
                   ReadModeByte(settings, ANDROID_TONEMAP_MODE, "android.tonemap.mode does not exist in the request"));
  if (tonemap == ANDROID_TONEMAP_MODE_GAMMA_VALUE || tonemap == ANDROID_TONEMAP_MODE_PRESET_CURVE) {
    return InvalidArgumentErrorBuilder() << "android.tonemap.mode "
                                         << (tonemap == ANDROID_TONEMAP_MODE_GAMMA_VALUE
                                                 ? "ANDROID_TONEMAP_MODE_GAMMA_VALUE"
                                                 : "ANDROID_TONEMAP_MODE_PRESET_CURVE")
                                         << " is not supported";
  }
  if (tonemap > ANDROID_TONEMAP_MODE_HIGH_QUALITY)
    return UnmappedValueError("android.tonemap.mode ", "tonemap_mode", tonemap);
  read.tonemap_mode = static_cast<TonemapMode>(tonemap);
  return OkStatus();
}

// Four gains for each grid point, none below 1. Flat when the tables are not applied, or cannot be right.
std::vector<float> MakeLensShadingMap(const zeruzeve::LscTables& tables, bool applied) {
  constexpr float kSmallestPlausibleGain = 0.1F;
  const int points = std::max(tables.width(), 0) * std::max(tables.height(), 0);
  std::vector<float> map(kChannels * points, 1.0F);
  if (!applied) return map;

  const std::array channels = {&tables.lsc_grid_gain_r(), &tables.lsc_grid_gain_gr(), &tables.lsc_grid_gain_gb(),
                               &tables.lsc_grid_gain_b()};
  float smallest = 1;
  for (const auto* gains : channels) {
    if (gains->size() < points) {
      LOG_EVERY_N_SEC(ERROR, 1) << "A lens-shading table has " << gains->size() << " gains for " << points << " points";
      return map;
    }
    for (int point = 0; point < points; ++point) smallest = std::min(smallest, gains->Get(point));
  }
  if (smallest < 1) {
    LOG_EVERY_N_SEC(ERROR, 1)
        << "Attempting to write wrong data to ANDROID_STATISTICS_LENS_SHADING_MAP tag. Lsc gain is too small: "
        << smallest;
  }
  if (smallest < kSmallestPlausibleGain) return map;

  const float floor = std::nextafter(1.0F, 2.0F);  // tells a measured map from a flat one
  const float factor = 1 / smallest;
  for (int channel = 0; channel < kChannels; ++channel) {
    for (int point = 0; point < points; ++point) {
      map[kChannels * point + channel] = std::max(floor, channels[channel]->Get(point) * factor);
    }
  }
  return map;
}

}  // namespace

Status ApplyRequestSettingsToInputs(const CameraMetadata& settings, rezaz_api::Range<float> gain_range,
                                    std::span<RawPreprocessorInputs> inputs) {
  ASSIGN_OR_RETURN(const bool manual, IsManualAe(settings), "Failed to get is manual AE in Rawpp node");
  std::optional<float> manual_gain;
  if (manual) {
    ASSIGN_OR_RETURN(const auto boost,
                     GetMetadataEntryValue<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, settings),
                     "CONTROL_POST_RAW_SENSITIVITY_BOOST is missing; Failed to get gain in Rawpp node");
    manual_gain = static_cast<float>(boost[0]) / kUnitBoost;
  }
  RawRequestSettings modes;
  const Status status = ReadSettings(settings, modes);
  for (RawPreprocessorInputs& input : inputs) {
    input.isp_gain = std::clamp(manual_gain.value_or(input.isp_gain), gain_range.min, gain_range.max);
    input.settings = modes;
  }
  return status;
}

std::shared_ptr<CameraMetadata> MakeFrontEndMetadata(const CameraMetadata& settings,
                                                     const FrontEndMetadataRecord& record) {
  constexpr size_t kEntries = 8;
  constexpr float kRoundingError = 1e-3F;  // so that a boost of 105 is not reported as 104
  auto metadata = std::make_shared<CameraMetadataImplementation>(kEntries);
  UpdateMetadataOrDie(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST,
                      static_cast<int32_t>(record.gain * kUnitBoost + kRoundingError), metadata.get());

  const auto* const lsc = dynamic_cast<const LscTuningBlock*>(record.lsc_tuning);
  if (const auto map_mode = settings.GetFirst<uint8_t>(ANDROID_STATISTICS_LENS_SHADING_MAP_MODE);
      map_mode && lsc != nullptr) {
    const zeruzeve::LscTables& tables = lsc->GetLscTables();
    UpdateMetadataOrDie(ANDROID_LENS_INFO_SHADING_MAP_SIZE, std::array{tables.width(), tables.height()},
                        metadata.get());
    if (*map_mode == ANDROID_STATISTICS_LENS_SHADING_MAP_MODE_ON) {
      UpdateMetadataOrDie(ANDROID_STATISTICS_LENS_SHADING_MAP,
                          MakeLensShadingMap(tables, record.settings.shading_mode != CorrectionMode::kOff),
                          metadata.get());
    }
  }
  UpdateMetadataOrDie(ANDROID_BLACK_LEVEL_LOCK, uint8_t{record.settings.black_level_lock}, metadata.get());
  UpdateMetadataOrDie(ANDROID_SHADING_MODE, EnumToValue(record.settings.shading_mode), metadata.get());
  UpdateMetadataOrDie(ANDROID_HOT_PIXEL_MODE, EnumToValue(record.settings.hot_pixel_mode), metadata.get());
  if (record.dynamic_black_level.has_value()) {
    UpdateMetadataOrDie(ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL, *record.dynamic_black_level, metadata.get());
  }
  UpdateMetadataOrDie(ANDROID_SENSOR_DYNAMIC_WHITE_LEVEL, record.white_level, metadata.get());
  return metadata;
}

}  // namespace rezaz
