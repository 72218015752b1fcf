/*
 * Builds the filter options from two register records: strength, size and thresholds come from the
 * filter values, the inpainting margin from the aligner's registers.
 */
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_motion_filter.h"

#include <algorithm>

namespace rezaz {

MvFilterOptions MakeMvFilterOptions(const ZtnrMvlpfValues& filter, const ZtnrMsaRegisters& align) {
  // Keeps the low seven bits of the register: 0x85 gives a margin of 5.
  constexpr uint32_t kMarginMask = 0x7F;
  MvFilterOptions options{
      .enforce_hardware_limit = true,
      .lowpass_filter_strength = static_cast<int32_t>(filter.mvlpf_strength),
      .filter_size = filter.mvlpf_larger_filter_size ? 5 : 3,
      .apply_inpainting_margin = align.msa_inpainting_bypass == 0,
      .inpainting_margin = static_cast<int32_t>(align.msa_inpainting_boundary_margin & kMarginMask)};
  std::ranges::copy(filter.mvlpf_diff_thresholds, options.lowpass_filter_thresholds.begin());
  return options;
}

}  // namespace rezaz
