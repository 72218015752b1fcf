#include "rezaz/core/data_types/segmentation_mask.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

StatusOr<std::unique_ptr<SegmentationMaskView>> SegmentationMask::Make(std::shared_ptr<Image> image,
                                                                       const NormalizedCrop& valid_region) {
  if (image->GetNumBuffers() != 1) return InvalidArgumentError("segmentation mask should have exactly 1 buffer");
  return std::make_unique<SegmentationMask>(std::move(image), valid_region);
}

SegmentationMask::SegmentationMask(std::shared_ptr<Image> image, const NormalizedCrop& valid_region)
    : image_(std::move(image)), valid_region_(valid_region) {}

StatusOr<const uint8_t*> SegmentationMask::GetBuffer() const {
  MutexLock lock(mutex_);
  if (mapped_image_ == nullptr) {
    const FenceState state = image_->WaitForDone(ZeroDuration());
    if (!state.has_value()) {
      return InternalError(
          "Segmentation mask fence has not yet been signalled. Cannot return buffer. Users must wait for the data "
          "before accessing the buffer.");
    }
    RETURN_IF_ERROR(*state) << "Fence signalled with error, unable to access segmentation mask buffer";
    ASSIGN_OR_RETURN(mapped_image_, Image::MappedImage::Make(*image_), "Failed to map segmentation mask image");
  }
  return mapped_image_->GetPointer(0);
}

}  // namespace rezaz
