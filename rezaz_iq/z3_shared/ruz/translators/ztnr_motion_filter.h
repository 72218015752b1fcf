// The low-pass filter of motion vectors, as the frame's tuning wants it. For both aligners: the hardware block's and
// the pipeline library's.
#pragma once

#include "rezaz_iq/z3_shared/ruz/translators/ztnr_align_online_translator.h"
#include "rezaz_iq/z3_shared/ztnr/filter_motion_vectors.h"

namespace rezaz {

// With the margin of the block's inpainting. Valid for every value that the translators give.
MvFilterOptions MakeMvFilterOptions(const ZtnrMvlpfValues& filter, const ZtnrMsaRegisters& align);

}  // namespace rezaz
