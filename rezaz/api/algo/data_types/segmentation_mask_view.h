#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/image/image_format.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// Read access to a segmentation mask for algorithms that do not know who made it. The pixels are valid once the fence
// is done.
class SegmentationMaskView {
 public:
  virtual ~SegmentationMaskView() = default;
  virtual StatusOr<const uint8_t*> GetBuffer() const = 0;
  virtual std::shared_ptr<Buffer> GetUnderlyingBuffer() const = 0;
  virtual GenericSize<int> GetSize() const = 0;
  virtual NormalizedCrop GetValidRegion() const = 0;
  virtual uint64_t GetSidebandValue() const = 0;
  virtual std::optional<NormalizedCrop> GetCropRegion() const = 0;
  virtual FenceState WaitForDone(Duration timeout) const = 0;
  virtual Fence* GetFence() const = 0;
  virtual ImageFormat GetImageFormat() const = 0;
  virtual int64_t GetStartOfExposure() const = 0;
};

}  // namespace rezaz
