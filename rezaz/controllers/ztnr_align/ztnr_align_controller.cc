#include "rezaz/controllers/ztnr_align/ztnr_align_controller.h"

namespace rezaz {

void FillAlignInputsFromStats(const TnrAlignStats& stats, ZtnrAlignControllerInput* input) {
  if (stats.motion_vector_field) {
    input->msa_motion_vector_variant = &*stats.motion_vector_field;
  } else {
    constexpr uint32_t kTwelveBits = 0xFFF;
    const auto [x, y] = stats.GetGlobalMotionVector();
    input->msa_motion_vector_variant =
        AlignmentMapEntry{static_cast<uint32_t>(x) << 20 | (static_cast<uint32_t>(y) & kTwelveBits) << 8};
  }
  input->gp_input_resolution = stats.gp_input_resolution;
  input->pre_scaler_crop = stats.pre_scaler_crop;
  input->pre_scaler_output_size = stats.pre_scaler_output_size;
}

}  // namespace rezaz
