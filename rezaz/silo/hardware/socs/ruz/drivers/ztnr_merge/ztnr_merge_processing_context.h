// One user's share of the merge block: what it asked for, and what the driver keeps for it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/thread/power_count.h"
#include "rezaz/controllers/ztnr_merge/ztnr_merge_requirement.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/chroma_denoise_module.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/luma_denoise_module.h"

namespace rezaz {

// For the driver alone.
struct ZtnrMergeProcessingContext {
  int32_t camera_index() const {
    return requirement.camera_id ? static_cast<int32_t>(requirement.camera_id->GetVorivuCameraHalIdDeprecated()) : -1;
  }

  const ZtnrMergeRequirement requirement;
  PowerHold power = {};  // given back without the driver's lock, which guards the rest
  PowerMode dpm_mode = requirement.dpm_mode;

  // Of the first frame; the others are alike.
  std::optional<Size> frame_size = {};
  int32_t process_bit = 0;
  std::unique_ptr<LumaDenoiseModule> luma_module = nullptr;  // made for the first frame that needs them
  std::unique_ptr<ChromaDenoiseModule> chroma_module = nullptr;

  int64_t read_bytes_per_frame = 0;  // of the latest one
  int64_t write_bytes_per_frame = 0;
};

}  // namespace rezaz
