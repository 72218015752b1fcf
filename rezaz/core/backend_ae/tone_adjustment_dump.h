// What went into a frame's tone adjustment, for the data dump.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/controllers/tone_adjustment/tone_adjustment_controller.h"

namespace rezaz {

// How the exposure of the back end changes the tone curve.
enum class ToneAdjustmentMode : int32_t { kOff = 0, kAdjusted = 1, kDehaze = 2, kFromTuning = 3 };

inline constexpr uint32_t kToneAdjustmentDumpType = 320;

// Holds a zeruzeve.LtmToneAdjustmentControllerInputs. Without a brightness the message has none.
std::shared_ptr<CamDataDumpMetadata> BuildToneAdjustmentDumpRecord(ToneAdjustmentMode mode,
                                                                   const ToneAdjustmentInput& input);

}  // namespace rezaz
