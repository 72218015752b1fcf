// An image at a series of resolutions, each level half as wide and high as the one before, for alignment and
// multi-band filters. Level 0 is the image itself.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/memory/image.h"

namespace rezaz {

class ImagePyramid : public FencedObject {
 public:
  // One buffer for each level from the first to the last; an entry may be null.
  static StatusOr<std::shared_ptr<ImagePyramid>> Make(int first_level, int last_level, Size base_size,
                                                      std::vector<std::shared_ptr<Buffer>> level_buffers,
                                                      std::optional<HalImageFormat> format = std::nullopt,
                                                      std::optional<Image::Sideband> sideband = std::nullopt);
  // Cuts the buffer into one span for each level, each with a software fence of its own, since producers complete the
  // levels one by one. OutOfRange when the buffer is too small.
  static StatusOr<std::shared_ptr<ImagePyramid>> MakeFromSpans(int first_level, int last_level, Size base_size,
                                                               std::shared_ptr<Buffer> buffer, HalImageFormat format,
                                                               std::optional<Image::Sideband> sideband = std::nullopt);
  ImagePyramid(Buffer::Sigil, int first_level, Size base_size, std::vector<std::shared_ptr<Buffer>> level_buffers,
               std::optional<HalImageFormat> format, std::optional<Image::Sideband> sideband);

  int GetFirstLevel() const { return first_level_; }
  int GetLastLevel() const { return first_level_ + static_cast<int>(level_buffers_.size()) - 1; }
  // Of the image that it was built from.
  Size GetBaseSize() const { return base_size_; }
  Size GetLevelSize(int level) const;

  // OutOfRange for a level that the pyramid does not have, NotFound for one without a buffer; strides (in bytes) and
  // images are FailedPrecondition in a pyramid without a format.
  StatusOr<int32_t> GetLevelStride(int level) const;
  StatusOr<std::shared_ptr<Buffer>> GetBufferForLevel(int level) const;
  StatusOr<std::shared_ptr<Image>> GetImageForLevel(int level) const;

  // Done when all levels are.
  Fence* GetFence() const override { return fence_.get(); }

 private:
  Status CheckLevel(int level) const;
  StatusOr<ImageFormat> GetLevelFormat(int level) const;

  int first_level_;
  Size base_size_;
  std::vector<std::shared_ptr<Buffer>> level_buffers_;
  std::optional<HalImageFormat> format_;
  std::optional<Image::Sideband> sideband_;
  std::shared_ptr<Fence> fence_;
};

// One pyramid for each plane of an image.
struct MultiPlanarImagePyramid {
  std::vector<std::shared_ptr<ImagePyramid>> planes;
};

namespace image_pyramid_utils {

// Rounded up.
Size GetLevelSize(Size base_size, int level);

// Bytes of a level that holds `num_frames` exposures, with rows aligned to `row_alignment` bytes.
int32_t GetBufferSizeForFrameInterleavedLevel(Size base_size, int level, int row_alignment, int bits_per_pixel,
                                              int num_frames);

}  // namespace image_pyramid_utils
}  // namespace rezaz
