#include "rezaz/core/data_types/scaler_crop.h"

#include <array>
#include <sstream>

#include "rezaz/api/metadata/camera_metadata_implementation.h"

namespace rezaz {

std::string ScalerCrop::DebugStr() const {
  return BuildRezazDebugStr("ScalerCrop", {{"region", (std::ostringstream() << region_).str()}});
}

std::shared_ptr<const CameraMetadata> ScalerCrop::GetMetadata() const {
  const std::array values = {region_.left(), region_.top(), region_.width(), region_.height()};
  auto metadata = std::make_shared<CameraMetadataImplementation>(/*entries=*/1);
  metadata->InsertOrUpdateRaw(ANDROID_SCALER_CROP_REGION, RawValues::Of(values));
  return metadata;
}

}  // namespace rezaz
