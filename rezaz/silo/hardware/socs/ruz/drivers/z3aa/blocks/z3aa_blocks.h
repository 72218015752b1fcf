// All blocks of the statistics engine, and the order in which each pipeline configures them.
#pragma once

#include <span>

#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_block.h"

namespace rezaz {

using Z3aaBlockList = std::span<const Z3aaBlock* const>;
Z3aaBlockList GetZ3aaBayerBlocks(Z3aaChipRevision revision);
Z3aaBlockList GetZ3aaPdafBlocks();

// correction_blocks.cc
extern const Z3aaBlock kZ3aaBlc, kZ3aaLinearization, kZ3aaDg, kZ3aaGreenImbalance, kZ3aaDpc, kZ3aaLsc;
// grid_statistics_blocks.cc
extern const Z3aaBlock kZ3aaAeStats, kZ3aaPreLscAeStats, kZ3aaUaeStats, kZ3aaLscStats, kZ3aaAwbStats;
extern const Z3aaBlock kZ3aaHistogram[kZ3aaNumHistograms], kZ3aaFlickerStats;
// z3aa_cdaf_stats.cc, z3aa_pdaf_stats.cc, z3aa_wbg_bds_motion.cc
extern const Z3aaBlock kZ3aaCdafStats, kZ3aaPdaf, kZ3aaWbgBdsMotion;
// color_blocks.cc
extern const Z3aaBlock kZ3aaCcm, kZ3aaGtm, kZ3aaGamma, kZ3aaCsc, kZ3aaLightness;
// scaler_blocks.cc
extern const Z3aaBlock kZ3aaRgbScaler, kZ3aaScaler;
// output_blocks.cc
extern const Z3aaBlock kZ3aaOutputFormatter[kZ3aaNumYuvOutputs], kZ3aaRgbTapout, kZ3aaSparsePd, kZ3aaBilateralGridStat;
// input_blocks.cc
extern const Z3aaBlock kZ3aaZzhdr, kZ3aaInput;

}  // namespace rezaz
