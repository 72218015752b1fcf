// Splits the fine detail off a picture's luma, so that it can be denoised apart from the rest. A product that has such
// a filter registers it; none has one yet.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/algo/data_types/segmentation_mask_view.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/luma_filters/filter_conditions.h"

namespace rezaz {

struct DsnrInput {
  int64_t frame_number = 0;
  std::shared_ptr<Image> luma_image;
  Size input_size;
  FilterConditions conditions;
  std::shared_ptr<SegmentationMaskView> skin_mask;  // may be null
  std::shared_ptr<Image> statistics_image;          // may be null
};

// Not thread-safe.
class DsnrContext {
 public:
  virtual ~DsnrContext() = default;
  // Fills the image, of 8 bits a pixel, with the detail.
  virtual Status Process(const DsnrInput& input, Image& high_frequency_image) = 0;
  virtual void AddDumpData(CamDataDump& dump) = 0;  // of the last frame
};

class DsnrController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kDsnr;
  virtual StatusOr<std::unique_ptr<DsnrContext>> AcquireContext(Size input_size) = 0;
};

}  // namespace rezaz
