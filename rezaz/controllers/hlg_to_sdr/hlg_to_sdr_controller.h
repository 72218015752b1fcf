// Splits an HLG picture into the SDR picture and the gain map that an UltraHDR file is made of.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/core/data_types/gainmap_metadata.h"

namespace rezaz {

struct HlgToSdrContextParams {
  Size output_size;
};

struct HlgToSdrInput {
  uint32_t frame_number = 0;
  std::shared_ptr<Image> hlg_image;      // YCBCR_P010, complete
  std::shared_ptr<Allocator> allocator;  // for what the context needs besides
};

struct HlgToSdrOutput {
  std::shared_ptr<Image> sdr_image;  // YCBCR_420_888 of the input's size
  std::shared_ptr<Image> gainmap;    // R_8
  std::shared_ptr<GainmapMetadata> metadata;
};

// For one thread at a time.
class HlgToSdrContext {
 public:
  virtual ~HlgToSdrContext() = default;

  // The gain map has the size of the picture, shifted right by this.
  virtual uint32_t gainmap_scale_shift() const = 0;

  // Fills the images, but does not signal them.
  virtual Status Process(const HlgToSdrInput& input, const HlgToSdrOutput& output) = 0;
};

class HlgToSdrController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kHlgToSdr;

  virtual StatusOr<std::shared_ptr<HlgToSdrContext>> CreateContext(const HlgToSdrContextParams& params) = 0;
};

}  // namespace rezaz
