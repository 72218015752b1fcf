// Shows a mask image of one plane to the algorithms. It is mapped when its pixels are first asked for. Thread-safe.
#pragma once

#include <memory>

#include "rezaz/api/algo/data_types/segmentation_mask_view.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class SegmentationMask : public SegmentationMaskView {
 public:
  // `valid_region` is the part of the image that carries data. InvalidArgument unless the image has exactly one buffer.
  static StatusOr<std::unique_ptr<SegmentationMaskView>> Make(std::shared_ptr<Image> image,
                                                              const NormalizedCrop& valid_region = {});

  SegmentationMask(std::shared_ptr<Image> image, const NormalizedCrop& valid_region);

  // Fails while the image is in work, and when it has failed.
  StatusOr<const uint8_t*> GetBuffer() const override;
  std::shared_ptr<Buffer> GetUnderlyingBuffer() const override { return image_->buffers().front(); }
  Size GetSize() const override { return image_->GetSize(); }
  NormalizedCrop GetValidRegion() const override { return valid_region_; }
  uint64_t GetSidebandValue() const override { return image_->GetSideband().buffer_metadata.value_or(0); }
  std::optional<NormalizedCrop> GetCropRegion() const override { return image_->GetSideband().crop_region; }
  FenceState WaitForDone(Duration timeout) const override { return image_->WaitForDone(timeout); }
  Fence* GetFence() const override { return image_->GetFence(); }
  ImageFormat GetImageFormat() const override { return image_->format(); }
  // Fatal while the image has none.
  int64_t GetStartOfExposure() const override { return image_->GetSideband().start_of_exposure->value(); }

 private:
  const std::shared_ptr<Image> image_;
  const NormalizedCrop valid_region_;
  mutable Mutex mutex_;
  mutable std::unique_ptr<Image::MappedImage> mapped_image_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
