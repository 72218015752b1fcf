/*
 * Converts a grid of lens-shading gains into the layouts of two hardware blocks. GetWholeGrid
 * first checks the size of the grid and of its channels, since the packing loops then read a fixed
 * number of nodes through plain pointers. One TranslateLsc writes step sizes and pairs of 12-bit
 * gains for the raw pre-processor; the other lays a centred grid over the image and packs 15-bit
 * gains into a dense byte table for the statistics engine. GetDefaultLsc supplies pre-processor
 * registers that depend on no input.
 */
#include "rezaz_iq/z3_shared/ruz/translators/lsc_online_translator.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "platform/processor/widest_vectors.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::LscTables;
using zeruzeve::brackenfold::LscTuning;

constexpr int kIntervalsX = kLscGridWidth - 1;
constexpr int kIntervalsY = kLscGridHeight - 1;

StatusOr<const LscTuning*> GetWholeGrid(const TuningBlock& block) {
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<LscTuning>(block, kTypeOnly));
  const LscTables& tables = tuning->dynamic_param().lsc_tables();
  if (tables.width() != kLscGridWidth || tables.height() != kLscGridHeight) {
    return InvalidArgumentError("The size of LSC tables is wrong.");
  }
  for (const LscChannel* gains : ChannelsOf(tables)) {
    if (gains->size() != kLscGridNodes) return InvalidArgumentError("LscTuning tables have wrong size.");
  }
  return tuning;
}

// The last pixel lies just short of the last node.
uint32_t CgrasStep(int intervals, int pixels) {
  constexpr int kFractionBits = 20;
  // Taking 1 off the numerator keeps the last pixel inside the grid. With 32 intervals and 4032
  // pixels the step is 33554431 / 4031 = 8324, and 4031 steps make 33554044, short of 33554432.
  // With 0 or 1 pixels there is nothing to step over.
  return pixels <= 1 ? 0 : Field(0, kFractionBits, ((intervals << kFractionBits) - 1) / (pixels - 1));
}

// A gain of 1 is stored as 0 and 1.5 as 128. Lower gains are negative and the mask keeps 12 bits
// of two's complement, so 0.5 becomes 0xF80.
uint32_t CgrasGain(float gain) { return RoundClamped((gain - 1) * 256, -2048, 2047) & 0xFFF; }

WIDEST_VECTORS void PackCgrasLut(const float* r, const float* gr, const float* gb, const float* b, uint32_t* lut) {
  for (int i = 0; i < kLscGridNodes; ++i) {
    lut[2 * i] = CgrasGain(gb[i]) | CgrasGain(gr[i]) << 12;
    lut[2 * i + 1] = CgrasGain(b[i]) | CgrasGain(r[i]) << 12;
  }
}

// One axis of the statistics engine's grid, in 2 x 2 cells of pixels. The grid is centred and overhangs the image.
struct Z3aaAxis {
  // The cell is rounded up so that the grid covers the image. With 32 intervals and 4000 pixels it
  // is 63; the grid then spans 2016 units against the image's 2000, and the offset is 8. The
  // offset is computed from the cell, which must therefore stay declared first.
  Z3aaAxis(int intervals, int pixels)
      : cell((pixels + 2 * intervals - 1) / (2 * intervals)), offset((intervals * cell - pixels / 2) / 2) {}

  // Must hold before Reciprocal is used: an axis of 0 pixels has cell 0.
  bool IsValid() const { return cell >= 4 && cell <= 256; }
  int Reciprocal() const { return Round(1.0f / cell * 65536); }

  int cell;
  int offset;
};

// The engine only brightens.
uint32_t Z3aaGain(float gain) { return std::isnan(gain) ? 0 : RoundClamped(gain * 4096, 4096, 32767); }

constexpr int kGainBits = 15;
// 60 bits, so a node fits one 64-bit word with 4 to spare. PackGroup closes those gaps.
constexpr int kNodeBits = kGainBits * kLscChannels;
using PackedNodes = std::array<uint64_t, kLscGridNodes>;  // r, gr, gb and b from the lowest bits on

WIDEST_VECTORS void PackNodes(const float* r, const float* gr, const float* gb, const float* b, PackedNodes& nodes) {
  for (int i = 0; i < kLscGridNodes; ++i) {
    nodes[i] = uint64_t{Z3aaGain(r[i])} | uint64_t{Z3aaGain(gr[i])} << kGainBits |
               uint64_t{Z3aaGain(gb[i])} << 2 * kGainBits | uint64_t{Z3aaGain(b[i])} << 3 * kGainBits;
  }
}

// The 2 x 2 nodes that begin at this one, as one string of bits.
std::array<uint64_t, 4> PackGroup(const PackedNodes& nodes, int row, int column) {
  const uint64_t* const upper = &nodes[row * kLscGridWidth];
  const uint64_t* const lower = &nodes[std::min(row + 1, kIntervalsY) * kLscGridWidth];
  // In the last column, as in the last row, a node stands in for its missing neighbour.
  const int right = std::min(column + 1, kIntervalsX);
  const std::array corners = {upper[column], upper[right], lower[column], lower[right]};
  std::array<uint64_t, 4> words;
  for (int i = 0; i < 4; ++i) {
    // Corner 1 has 4 bits in word 0, from bit 60 on. Word 1 holds its other 56 bits and then the
    // low 8 of corner 2. The four corners fill 240 bits, and the top 16 of the last word stay 0.
    const int held_before = (64 - kNodeBits) * i;  // bits of this corner in the word before
    words[i] = corners[i] >> held_before;
    if (i < 3) words[i] |= corners[i + 1] << (kNodeBits - held_before);
  }
  return words;
}

}  // namespace

Status TranslateLsc(const TuningBlock& block, const LscInputs& inputs, IppCgrasRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateLsc");
  // Decided before the block is read, so with shading off even unusable tuning is no error. The
  // other registers become 0.
  if (inputs.shading_mode == zeruzeve::Camera2Api::CAMERA2_MODE_OFF) {
    *out = {.cgras_bypass_reg = 1};
    return OkStatus();
  }
  ASSIGN_OR_RETURN(const LscTuning* tuning, GetWholeGrid(block));
  out->cgras_bypass_reg = !tuning->enable();
  out->cgras_pixel_order = BayerPatternToPixelOrder(inputs.bayer_pattern);
  out->cgras_step_x = CgrasStep(kIntervalsX, inputs.sensor_width);
  out->cgras_crop_start_real = FieldPair(14, -(inputs.sensor_width / 2), -(inputs.sensor_height / 2));
  out->cgras_biqaud_scal_shift_adder = 5;
  out->cgras_step_y = CgrasStep(kIntervalsY, inputs.sensor_height);
  const LscTables& tables = tuning->dynamic_param().lsc_tables();
  PackCgrasLut(tables.lsc_grid_gain_r().data(), tables.lsc_grid_gain_gr().data(), tables.lsc_grid_gain_gb().data(),
               tables.lsc_grid_gain_b().data(), out->lut.data());
  return OkStatus();
}

Status GetDefaultLsc(IppCgrasDefaultRegisters* fixed) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultLsc");
  *fixed = {
      .cgras_config = 0x211,
      .cgras_binning_x = FieldPair(14, 1024, 1024),
      .cgras_alfa1_r_gr = FieldPair(10, 256, 256),
      .cgras_alfa1_gb_b = FieldPair(10, 256, 256),
  };
  return OkStatus();
}

Status TranslateLsc(const TuningBlock& block, const LscInputs& inputs, LscConfigValue* out, LscGainTable* table) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateLsc");
  ASSIGN_OR_RETURN(const LscTuning* tuning, GetWholeGrid(block));
  const Z3aaAxis x(kIntervalsX, inputs.sensor_width);
  const Z3aaAxis y(kIntervalsY, inputs.sensor_height);
  // Both axes are checked before the first write, so a failure leaves the registers and the table
  // untouched.
  if (!x.IsValid()) return InvalidArgumentError("cell_width size is wrong.");
  if (!y.IsValid()) return InvalidArgumentError("cell_height size is wrong.");
  out->SetSwLscEnable(tuning->enable());
  out->SetSwLscBayerType(BayerPatternToZ3aaBayerType(inputs.bayer_pattern));
  out->SetSwLscGridCellWidth(x.cell);
  out->SetSwLscGridCellHeight(y.cell);
  out->SetSwLscGridCellWidthReciprocal(x.Reciprocal());
  out->SetSwLscGridCellHeightReciprocal(y.Reciprocal());
  out->SetSwLscOffsetX(x.offset);
  out->SetSwLscOffsetY(y.offset);

  // The memcpy below stores words in native byte order, and the engine's string starts with the
  // lowest byte.
  static_assert(std::endian::native == std::endian::little);
  const LscTables& tables = tuning->dynamic_param().lsc_tables();
  PackedNodes nodes;
  PackNodes(tables.lsc_grid_gain_r().data(), tables.lsc_grid_gain_gr().data(), tables.lsc_grid_gain_gb().data(),
            tables.lsc_grid_gain_b().data(), nodes);
  uint8_t* bytes = table->bytes.data();
  for (int row = 0; row < kLscGridHeight; row += 2) {
    for (int column = 0; column < kLscGridWidth; column += 2) {
      const auto group = PackGroup(nodes, row, column);
      std::memcpy(bytes, group.data(), sizeof(group));
      bytes += sizeof(group);
    }
  }
  // The 13 x 17 groups take 7072 of the 7168 bytes. The last 96 are cleared so that tables with
  // equal gains compare equal.
  std::fill(bytes, table->bytes.data() + table->bytes.size(), 0);
  return OkStatus();
}

}  // namespace rezaz
