#include "rezaz/core/tnr/tnr_node_utils.h"

#include <algorithm>
#include <cmath>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz_iq/z3_shared/ztnr/motion_vector_buffer.h"

namespace rezaz {
namespace {

constexpr int64_t kForgottenAfter = 6;  // frames
constexpr int32_t kSteadyFrames = 6;

// From this chip on the limits follow the brightness with the tone curve's share of it.
constexpr int32_t kFirstRevisionWithToneGain = 8;

bool LimitsFollowToneGain() {
  return static_cast<int32_t>(kChipRevision.value_or(ChipRevision::kRuzProA0)) >= kFirstRevisionWithToneGain;
}

}  // namespace

bool BrightnessStatusTracker::UpdateBrightnessStatus(const NodeRun& run) {
  bool entered = false;
  for (int32_t index = 0; const Frame* const frame = run.GetFrame(ae_port_, index); ++index) {
    const AeFrameData* const ae = run.Get(ae_port_, index);
    const char* missing = nullptr;
    if (ae == nullptr) {
      missing = "AE data";
    } else if (ae->zova == nullptr) {
      missing = "AE zova data";
    } else if (ae->tone_mapping == nullptr) {
      missing = "AE tone mapping data";
    }
    if (missing != nullptr) {
      // Usual after a flush. Whoever dropped it has said why.
      LOG_EVERY_N_SEC(INFO, 1) << missing << " in context " << node_name_ << " is supposed to exist! Frame "
                               << frame->GetAbsoluteFrameNumber();
      continue;
    }
    Enter(frame->GetAbsoluteFrameNumber(), ae->zova->viewfinder_short_tet, ae->tone_mapping->exposure_ratio);
    entered = true;
  }
  return entered;
}

void BrightnessStatusTracker::Enter(int64_t frame_number, float exposure, float tone_gain) {
  if (state_.last_frame_number == -1) {
    state_.is_changing = false;
  } else if (frame_number - state_.last_frame_number < kForgottenAfter) {
    Compare(exposure, tone_gain);
  } else {
    LOG(INFO) << "The last AE frame received by " << node_name_ << " was frame " << state_.last_frame_number
              << ", which was too far from the current AE frame " << frame_number << ". Resetting historical AE data.";
    state_.is_changing = false;
  }
  state_.last_frame_number = frame_number;
  state_.last_exposure = exposure;
  state_.last_tone_gain = tone_gain;
}

void BrightnessStatusTracker::Compare(float exposure, float tone_gain) {
  const bool with_tone_gain = LimitsFollowToneGain();
  const float brightness = exposure * tone_gain;
  const float difference = std::abs(state_.last_exposure * state_.last_tone_gain - brightness);
  if (!state_.is_changing) {
    if (difference > std::max(0.03f * (with_tone_gain ? brightness : exposure), 1.02f)) {
      state_.is_changing = true;
      state_.converging_frame_count = 0;
    }
    return;
  }
  const bool is_steady = difference < std::max(with_tone_gain ? 0.02f * brightness : 0.01f * exposure, 1.0f);
  state_.converging_frame_count = is_steady ? state_.converging_frame_count + 1 : 0;
  state_.is_changing = state_.converging_frame_count < kSteadyFrames;
}

StatusOr<std::shared_ptr<AlignmentMap>> AllocateAlignmentMap(Allocator& allocator, Size image_size,
                                                             const AllocationLogMetadata& requester) {
  const uint64_t size = MotionVectorLayout{GetMotionVectorGridSize(image_size)}.GetBufferSize();
  ASSIGN_OR_RETURN(auto buffer, AllocateBuffer(allocator, size, kAllocDefault, GetSoftwareFenceFactory(), requester),
                   "Error allocating image for alignment map");
  return AlignmentMap::Make(image_size, std::move(buffer), AlignmentMap::EntryType::kPacked, /*level=*/2,
                            /*tile_size=*/16);
}

}  // namespace rezaz
