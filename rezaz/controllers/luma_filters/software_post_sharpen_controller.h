// Sharpens a picture where it lies, by its luma from before the denoising. A product that has such a filter registers
// it; none has one yet.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/luma_filters/filter_conditions.h"

namespace rezaz {

struct SoftwarePostSharpenInput {
  int64_t frame_number = 0;
  std::shared_ptr<Image> luma_image;
  FilterConditions conditions;
};

// Not thread-safe.
class SoftwarePostSharpenContext {
 public:
  virtual ~SoftwarePostSharpenContext() = default;
  // `dump` may be null.
  virtual Status Process(const SoftwarePostSharpenInput& input, Image& image, CamDataDump* dump) = 0;
};

class SoftwarePostSharpenController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSoftwarePostSharpen;
  virtual StatusOr<std::unique_ptr<SoftwarePostSharpenContext>> AcquireContext(Size size) = 0;
};

}  // namespace rezaz
