/*
 * Builds tuning inputs for frames of a given size around one sample bundle that the calls share.
 * The crop is the whole frame and the scaler's output equals its input, so nothing is scaled. The
 * colour matrix is the identity and the tone gain is 1 throughout.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_test_util.h"

#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"

namespace rezaz {

ZtnrAlignTuningInputs NewAlignTuning(Size size) {
  // Built on the first call and kept until the program ends, so the plain pointer to the shading
  // tables below stays valid however long a caller keeps the inputs.
  static const std::shared_ptr<const TuningBundle> bundle = MakeSampleTuningBundle();
  const Rect whole(0, 0, size.width, size.height);
  return {
      .tuning_bundle = bundle,
      .align = {.gp_input_resolution = size, .pre_scaler_crop = whole, .pre_scaler_output_size = size},
      .noise_map = {.ccm = ColorMatrixArray{1, 0, 0, 0, 1, 0, 0, 0, 1},
                    .gamma = bundle->GetBlock("GammaTuning"),
                    .lsc_tables = {bundle->GetBlock("LscTuning"),
                                   &static_cast<const LscTuningBlock&>(*bundle->GetBlock("LscTuning")).GetLscTables()},
                    .wb = WhiteBalanceGainArray{2, 1, 1, 2},
                    .rgb2yuv = bundle->GetBlock("RgbYuvConversionTuning"),
                    .gtm_gain = std::vector<float>(kZtnrNoiseLutSize, 1),
                    .pre_scaler_crop = whole,
                    .pre_scaler_output_size = size,
                    .gp_input_resolution = size,
                    .noise_model = {1e-3, 1e-5}}};
}

}  // namespace rezaz
