/*
 * Turns the planned stages of a scaler into register writes, appended to the caller's
 * IoEntryBuilder. The first stage is written at base offset 0, while the other two belong to one
 * output and are written at its chain's offset, 0x100 further for each chain. A stage gets its
 * sizes first and then its ratios through WriteRatios, which also names the class of filters that
 * fits them. The class selects the coefficient tables of the second stage and goes into a control
 * register of the third. The builder's base offset stays as the last function has set it.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/scaler_stage_blocks.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/scaler_coefficients.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/scaler_registers.h"

namespace rezaz {
namespace {

using scaler::PackPair;
using scaler::PackSize;

constexpr RegisterDescriptor Register(std::string_view name, uint32_t offset, uint32_t count = 1) {
  return {"mcsc", name, offset, count};
}

constexpr RegisterDescriptor kDjagCtrl = Register("djag0_ctrl", 0x4000);
constexpr RegisterDescriptor kScCtrl = Register("sc0_ctrl", 0x5000);
// Its 18 words of 4 bytes end at 0x5024 + 0x48 = 0x506C, just where the horizontal table begins.
constexpr RegisterDescriptor kScVerticalCoefficients = Register("sc0_v_coeff", 0x5024, 18);
constexpr RegisterDescriptor kScHorizontalCoefficients = Register("sc0_h_coeff", 0x506C, 36);
constexpr RegisterDescriptor kPcCtrl = Register("pc0_ctrl", 0x6000);

constexpr uint32_t kEnable = 1;
constexpr uint32_t kScBypass = 2;
constexpr uint32_t kDjagEnableWithScaling = 3;

// What every stage has for its scaling.
struct RatioRegisters {
  RegisterDescriptor horizontal_ratio;
  RegisterDescriptor vertical_ratio;
  RegisterDescriptor horizontal_phase;
  RegisterDescriptor vertical_phase;
  RegisterDescriptor round_mode;
  // Sets the largest ratio the stage can hold. With 20 bits of fraction, 24 bits end just below 16
  // and 28 bits just below 256.
  RegisterField ratio_field;
  bool offsets_phase;  // by half a step, while it enlarges
};

constexpr RatioRegisters kDjagRatios{Register("djag0_ps_h_ratio", 0x4014),
                                     Register("djag0_ps_v_ratio", 0x4018),
                                     Register("djag0_ps_h_init_phase_offset", 0x401C),
                                     Register("djag0_ps_v_init_phase_offset", 0x4020),
                                     Register("djag0_ps_round_mode", 0x4024),
                                     {0, 24},
                                     false};
constexpr RatioRegisters kScRatios{Register("sc0_h_ratio", 0x5010),
                                   Register("sc0_v_ratio", 0x5014),
                                   Register("sc0_h_init_phase_offset", 0x5018),
                                   Register("sc0_v_init_phase_offset", 0x501C),
                                   Register("sc0_round_mode", 0x5020),
                                   {0, 28},
                                   true};
constexpr RatioRegisters kPcRatios{Register("pc0_h_ratio", 0x600C),
                                   Register("pc0_v_ratio", 0x6010),
                                   Register("pc0_h_init_phase_offset", 0x6014),
                                   Register("pc0_v_init_phase_offset", 0x6018),
                                   Register("pc0_round_mode", 0x601C),
                                   {0, 24},
                                   true};

// Gives the class of filters for the stage.
uint32_t WriteRatios(int32_t block, const RatioRegisters& registers, Size source, Size target, IoEntryBuilder& io) {
  // A ratio is source over target with 20 bits of fraction, so an enlargement is below kOne and a
  // reduction above it. For example 1920 to 1280 is 1.5, written as 0x180000.
  constexpr uint32_t kOne = 1 << 20;
  const auto ratio = [&](int32_t from, int32_t to) {
    // A ratio just beyond the field, as 16 is for 24 bits, must not wrap around to 0.
    return std::min<uint32_t>(std::lround(static_cast<float>(from) / to * kOne), registers.ratio_field.mask());
  };
  // For example 960 to 1920 gives the ratio 0x80000 and the phase 0x40000. At the same size or for
  // a reduction the phase is 0.
  const auto phase = [&](uint32_t of_ratio) { return registers.offsets_phase && of_ratio < kOne ? of_ratio / 2 : 0; };
  const uint32_t across = ratio(source.width, target.width);
  const uint32_t down = ratio(source.height, target.height);
  io.Write(block, registers.horizontal_ratio, across).Write(block, registers.vertical_ratio, down);
  io.Write(block, registers.horizontal_phase, phase(across)).Write(block, registers.vertical_phase, phase(down));
  io.Write(block, registers.round_mode, 1);
  // Only the horizontal ratio counts, though callers use the class for the vertical filters too.
  return GetCoefficientClass(across);
}

// Packs two taps into each register, the first from bit 0 and the second from bit 16. Every phase
// needs an even number of taps, because the loop reads them in pairs.
template <typename Phases>
void WriteCoefficients(int32_t block, const RegisterDescriptor& registers, const Phases& phases, IoEntryBuilder& io) {
  constexpr RegisterField kFirstTap{0, 11}, kSecondTap{16, 11};
  // Runs on across the phases, so that they follow each other in the table without gaps.
  uint32_t word = 0;
  for (const auto& taps : phases) {
    for (size_t k = 0; k < taps.size(); k += 2)
      io.Write(block, registers[word++], kFirstTap(taps[k]) | kSecondTap(taps[k + 1]));
  }
}

// Values at their first bits.
constexpr uint32_t Fields(std::initializer_list<std::pair<int, uint32_t>> fields) {
  // Values are not masked, so each must end below the first bit of the next. For example {0, 120}
  // and {10, 160} give 0x28078.
  uint32_t word = 0;
  for (const auto& [first_bit, value] : fields) word |= value << first_bit;
  return word;
}

// For an enlargement of up to 1.5, and for a stronger one.
constexpr struct {
  RegisterDescriptor reg;
  uint32_t mild;
  // A setting listed with one value keeps it for both strengths.
  uint32_t strong = mild;
} kDejagging[] = {
    {Register("djag0_xfilter_dejagging_coeff", 0x4040), Fields({{0, 2}, {4, 4}, {8, 6}, {12, 2}, {15, 3}, {18, 4}}),
     Fields({{0, 3}, {4, 4}, {8, 4}, {12, 2}, {15, 3}, {18, 3}})},
    {Register("djag0_thres_1_x5_matching", 0x4044), Fields({{0, 120}, {10, 160}}), Fields({{0, 128}, {10, 512}})},
    {Register("djag0_thres_shooting_detect_0", 0x4048), Fields({{0, 200}, {8, 120}, {16, 40}}),
     Fields({{0, 255}, {8, 255}, {16, 255}})},
    {Register("djag0_thres_shooting_detect_1", 0x404C), Fields({{0, 80}, {8, 80}, {16, 7}}),
     Fields({{0, 80}, {8, 80}, {16, 2}})},
    {Register("djag0_lfsr_seed_0", 0x4050), 0xACE1},
    {Register("djag0_lfsr_seed_1", 0x4054), 0x123F},
    {Register("djag0_lfsr_seed_2", 0x4058), 0xBAB0},
    {Register("djag0_dither_value_04", 0x405C), Fields({{12, 1}, {18, 2}, {24, 3}})},
    {Register("djag0_dither_value_58", 0x4060), Fields({{0, 4}, {6, 6}, {12, 7}, {18, 8}})},
    {Register("djag0_dither_thres", 0x4064), Fields({{0, 5}, {14, 5}})},
    {Register("djag0_cp_hf_thres", 0x4068), 40},
    {Register("djag0_cp_arbi", 0x406C), Fields({{16, 6}, {20, 7}, {24, 2}}), Fields({{16, 6}, {20, 7}, {24, 1}})},
    {Register("djag0_dither_wb", 0x4070), Fields({{0, 31}, {20, 1023}})},
};

}  // namespace

// In bypass only the control register is written, and the other registers keep what they had.
// Otherwise the control register comes last, so that the stage is enabled after its sizes, ratios
// and thresholds are in place.
void ConfigureCropAndUpScaler(int32_t block, const CropAndUpScalerStage& stage, IoEntryBuilder& io) {
  io.SetBaseOffset(0);
  if (stage.bypass) {
    io.Write(block, kDjagCtrl, 0);
    return;
  }
  // The ratios follow from the crop, not from the whole input, which only goes into the image
  // size.
  const Size source{stage.crop.width(), stage.crop.height()};
  io.Write(block, Register("djag0_img_size", 0x4004), PackSize(stage.input_size));
  io.Write(block, Register("djag0_ps_src_pos", 0x4008), PackPair(stage.crop.left(), stage.crop.top()));
  io.Write(block, Register("djag0_ps_src_size", 0x400C), PackSize(source));
  io.Write(block, Register("djag0_ps_dst_size", 0x4010), PackSize(stage.output_size));
  WriteRatios(block, kDjagRatios, source, stage.output_size, io);
  // Judged by the width alone. From 1280 to 1920 is exactly 2/3 and still mild; from 1000 to 1920
  // is about 0.52 and strong.
  const bool strong = static_cast<float>(source.width) / stage.output_size.width < 2.0f / 3;
  for (const auto& setting : kDejagging) io.Write(block, setting.reg, strong ? setting.strong : setting.mild);
  io.Write(block, kDjagCtrl, kDjagEnableWithScaling);
}

// Sets the bypass bit of the second stage without its enable bit, and clears the control register
// of the third.
void CropAndScalerBlock::Disable(IoEntryBuilder& io) const {
  io.SetBaseOffset(base_offset_).Write(block_, kScCtrl, kScBypass).Write(block_, kPcCtrl, 0);
}

void CropAndScalerBlock::ConfigureCropAndScaler(const CropAndScalerStage& stage, IoEntryBuilder& io) const {
  const Size source{stage.crop.width(), stage.crop.height()};
  io.SetBaseOffset(base_offset_);
  io.Write(block_, Register("sc0_src_pos", 0x5004), PackPair(stage.crop.left(), stage.crop.top()));
  io.Write(block_, Register("sc0_src_size", 0x5008), PackSize(source));
  io.Write(block_, Register("sc0_dst_size", 0x500C), PackSize(stage.output_size));
  // The inner call does two things: it writes the ratios and phases, and its result picks the two
  // filter tables written below.
  const ScalerCoefficients& filters =
      GetScalerCoefficients(WriteRatios(block_, kScRatios, source, stage.output_size, io));
  io.Write(block_, kScCtrl, kEnable);
  WriteCoefficients(block_, kScHorizontalCoefficients, filters.horizontal, io);
  WriteCoefficients(block_, kScVerticalCoefficients, filters.vertical, io);
}

// Takes the whole input, without a crop. In bypass the sizes and ratios are still written, and
// only the control register differs.
void CropAndScalerBlock::ConfigureDownScaler(const DownScalerStage& stage, IoEntryBuilder& io) const {
  io.SetBaseOffset(base_offset_);
  // Written only where the chain has the converter. It is written for other formats too, as 0, so
  // that an earlier setting does not linger.
  if (converts_to_420_) io.Write(block_, Register("pc0_conv420_ctrl", 0x6040), stage.is_yuv420);
  io.Write(block_, Register("pc0_img_size", 0x6004), PackSize(stage.input_size));
  io.Write(block_, Register("pc0_dst_size", 0x6008), PackSize(stage.output_size));
  const uint32_t filter_class = WriteRatios(block_, kPcRatios, stage.input_size, stage.output_size, io);
  // The same class goes into both halves of the register; class 3, for example, gives 0x00030003.
  io.Write(block_, Register("pc0_coeff_ctrl", 0x6020), PackPair(filter_class, filter_class));
  io.Write(block_, kPcCtrl, stage.bypass ? 0 : kEnable);
}

}  // namespace rezaz
