#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_blocks.h"

namespace rezaz {
namespace {

// A block may read the groups of those before it. The input is last, for it lists the outputs of all others.
// clang-format off
constexpr const Z3aaBlock* kProBayerBlocks[] = {
    &kZ3aaBlc, &kZ3aaLinearization, &kZ3aaDg, &kZ3aaGreenImbalance, &kZ3aaDpc, &kZ3aaPreLscAeStats, &kZ3aaLsc,
    &kZ3aaLscStats, &kZ3aaAwbStats, &kZ3aaHistogram[0], &kZ3aaHistogram[1], &kZ3aaHistogram[2], &kZ3aaAeStats,
    &kZ3aaFlickerStats, &kZ3aaCdafStats, &kZ3aaWbgBdsMotion, &kZ3aaCcm, &kZ3aaGtm, &kZ3aaGamma, &kZ3aaCsc,
    &kZ3aaRgbScaler, &kZ3aaScaler, &kZ3aaOutputFormatter[0], &kZ3aaOutputFormatter[1], &kZ3aaOutputFormatter[2],
    &kZ3aaRgbTapout, &kZ3aaZzhdr, &kZ3aaSparsePd, &kZ3aaLightness, &kZ3aaBilateralGridStat, &kZ3aaInput,
};
// With unclipped exposure statistics in place of those before lens shading.
constexpr const Z3aaBlock* kB0BayerBlocks[] = {
    &kZ3aaBlc, &kZ3aaLinearization, &kZ3aaDg, &kZ3aaGreenImbalance, &kZ3aaDpc, &kZ3aaLsc,
    &kZ3aaLscStats, &kZ3aaAwbStats, &kZ3aaHistogram[0], &kZ3aaHistogram[1], &kZ3aaHistogram[2], &kZ3aaAeStats,
    &kZ3aaFlickerStats, &kZ3aaCdafStats, &kZ3aaWbgBdsMotion, &kZ3aaCcm, &kZ3aaGtm, &kZ3aaGamma, &kZ3aaCsc,
    &kZ3aaRgbScaler, &kZ3aaScaler, &kZ3aaOutputFormatter[0], &kZ3aaOutputFormatter[1], &kZ3aaOutputFormatter[2],
    &kZ3aaRgbTapout, &kZ3aaZzhdr, &kZ3aaSparsePd, &kZ3aaUaeStats, &kZ3aaLightness, &kZ3aaBilateralGridStat, &kZ3aaInput,
};
// clang-format on
constexpr const Z3aaBlock* kPdafBlocks[] = {&kZ3aaPdaf};

}  // namespace

Z3aaBlockList GetZ3aaBayerBlocks(Z3aaChipRevision revision) {
  return revision == Z3aaChipRevision::kPro ? Z3aaBlockList(kProBayerBlocks) : Z3aaBlockList(kB0BayerBlocks);
}

Z3aaBlockList GetZ3aaPdafBlocks() { return kPdafBlocks; }

}  // namespace rezaz
