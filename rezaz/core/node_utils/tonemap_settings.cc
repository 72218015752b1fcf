#include "rezaz/core/node_utils/tonemap_settings.h"

#include <utility>

#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/metadata/tonemap_metadata.h"

namespace rezaz {

StatusOr<TonemapConfig> ReadTonemapSettings(const CameraMetadata& request) {
  ASSIGN_OR_RETURN(TonemapMetadata read, TonemapMetadata::FromRequest(request));
  return TonemapConfig{.mode = static_cast<TonemapMode>(read.mode),
                       .curve = {std::move(read.curve_red), std::move(read.curve_green), std::move(read.curve_blue)}};
}

void WriteTonemapSettings(const TonemapConfig& tonemap, CameraMetadata& result) {
  UpdateMetadataOrDie(ANDROID_TONEMAP_MODE, static_cast<uint8_t>(tonemap.mode), &result);
  UpdateMetadataOrDie(ANDROID_TONEMAP_CURVE_RED, tonemap.curve.red, &result);
  UpdateMetadataOrDie(ANDROID_TONEMAP_CURVE_GREEN, tonemap.curve.green, &result);
  UpdateMetadataOrDie(ANDROID_TONEMAP_CURVE_BLUE, tonemap.curve.blue, &result);
}

}  // namespace rezaz
