// Crop regions in pixels of the sensor's active array: the one that a request asks for, and the one that was applied.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/api/strings/printable.h"

namespace rezaz {

// What the request asks for.
struct PixelCropRect : Rect {
  using Rect::Rect;
  explicit PixelCropRect(const Rect& rect) : Rect(rect) {}
};

// The region in the settings, in fractions of the array: all of it unless the region covers some. A side that is too
// short for the scalers grows about its middle.
NormalizedCrop ReadCropRegion(const CameraMetadata& settings, Size array);

// What the scalers and the warp have applied; as metadata, the crop region of the result.
class ScalerCrop : public Printable, public MetadataSource {
 public:
  explicit ScalerCrop(const Rect& region) : region_(region) {}

  const Rect& region() const { return region_; }

  std::string DebugStr() const override;
  std::shared_ptr<const CameraMetadata> GetMetadata() const override;
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override { return {ANDROID_SCALER_CROP_REGION}; }

 private:
  Rect region_;
};

}  // namespace rezaz
