#include "rezaz/core/segmentation/segmentation_metadata.h"

#include <vector>

#include "rezaz/api/algo/proto/portrait_segmentation_mask.pb.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

std::shared_ptr<CameraMetadata> MakePortraitMaskMetadata(const Image& mask) {
  rezaz_api::PortraitSegmentationMask message;
  message.set_is_valid(true);
  message.set_width(mask.GetWidth());
  message.set_height(mask.GetHeight());
  if (const auto& crop = mask.GetSideband().crop_region) {
    message.mutable_crop()->set_left(crop->x());
    message.mutable_crop()->set_top(crop->y());
    message.mutable_crop()->set_right(crop->x() + crop->width());
    message.mutable_crop()->set_bottom(crop->y() + crop->height());
  }
  if (const auto pixels = Image::MappedImage::Make(mask); pixels.ok())
    message.set_mask((*pixels)->GetPointer(0), mask.GetSizeInBytes());

  auto metadata = std::make_shared<CameraMetadataImplementation>();
  std::vector<uint8_t> bytes(message.ByteSizeLong());
  message.SerializeToArray(bytes.data(), static_cast<int>(bytes.size()));
  UpdateMetadataOrDie(rezaz_vendor_tags::kPortraitSegmentationMask, bytes, metadata.get());
  return metadata;
}

}  // namespace rezaz
