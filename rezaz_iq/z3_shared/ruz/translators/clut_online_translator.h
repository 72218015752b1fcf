// "ClutTuning": the image pipe's colour table, which gives the chroma for each node of a 17 x 17 x 17 lattice in RGB.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

inline constexpr int kClut3dLutSize = 17 * 17 * 17;
inline constexpr int kClut3dLutPackedSize = 3276;

// Every array holds packed register words.
struct ClutRegisters {
  uint32_t clut_bypass = 0;
  uint32_t clut_en_config = 0;
  std::array<uint32_t, 5> clut_matrix_yuv2rgb{};
  std::array<uint32_t, 22> clut_1dlut_y{};
  std::array<uint32_t, 22> clut_1dlut_u{};
  std::array<uint32_t, 22> clut_1dlut_v{};
  std::array<uint32_t, kClut3dLutPackedSize> clut_3dlut_uv{};  // for the access register: U, V, U, ..., three a word
};

// What the tuning leaves out stays as it is: give it a fresh record, not the defaults.
Status TranslateClut(const TuningBlock& block, ClutRegisters* out, bool apply_tuning);
Status GetDefaultClut(ClutRegisters* out);

}  // namespace rezaz
