#include "platform/imaging_driver/models/scaler_chain.h"

#include <algorithm>
#include <utility>

namespace imaging_driver {
namespace {

struct StageRegisters {
  uint32_t control;
  std::optional<uint32_t> source_position;
  uint32_t target_size;
  uint32_t horizontal_ratio;  // the vertical one follows
};

constexpr StageRegisters kUpScaler{0x4000, 0x4008, 0x4010, 0x4014};
constexpr StageRegisters kCropAndScaler{0x5000, 0x5004, 0x500C, 0x5010};
constexpr StageRegisters kDownScaler{0x6000, std::nullopt, 0x6008, 0x600C};
constexpr uint32_t kChainSpacing = 0x100;
constexpr int kRatioFractionBits = 20;

int SourceLength(int target, uint32_t ratio) {
  return static_cast<int>((uint64_t{ratio} * target + (1 << kRatioFractionBits)) >> (kRatioFractionBits + 1)) * 2;
}

std::optional<ScalerStage> ReadStage(const RegisterBank& bank, const StageRegisters& registers, uint32_t base) {
  if (bank.Field(base + registers.control, 0, 1) == 0) return std::nullopt;
  const auto across = [&](uint32_t offset) { return static_cast<int>(bank.Field(base + offset, 16, 14)); };
  const auto down = [&](uint32_t offset) { return static_cast<int>(bank.Field(base + offset, 0, 14)); };
  ScalerStage stage{.width = across(registers.target_size), .height = down(registers.target_size)};
  if (registers.source_position) stage.crop = {across(*registers.source_position), down(*registers.source_position)};
  stage.crop.width = SourceLength(stage.width, bank.Field(base + registers.horizontal_ratio, 0, 28));
  stage.crop.height = SourceLength(stage.height, bank.Field(base + registers.horizontal_ratio + 4, 0, 28));
  return stage;
}

}  // namespace

YuvFramePtr ScalerStage::Run(YuvFramePtr frame) const {
  if (frame == nullptr) return nullptr;
  const PixelArea inside{crop.x, crop.y, std::min(crop.width, frame->width - crop.x),
                         std::min(crop.height, frame->height - crop.y)};
  return Scale(std::move(frame), inside, width, height);
}

std::optional<ScalerChain> ScalerChain::Read(const RegisterBank& bank, int chain) {
  const std::optional<ScalerStage> first = ReadStage(bank, kCropAndScaler, kChainSpacing * chain);
  if (!first || !IsDmaEnabled(bank, DmaBase(chain))) return std::nullopt;
  return ScalerChain{*first, ReadStage(bank, kDownScaler, kChainSpacing * chain)};
}

YuvFramePtr ScalerChain::Run(YuvFramePtr frame) const {
  frame = crop_and_scale.Run(std::move(frame));
  return scale_down ? scale_down->Run(std::move(frame)) : frame;
}

std::optional<ScalerStage> ReadUpScaler(const RegisterBank& bank) { return ReadStage(bank, kUpScaler, 0); }

}  // namespace imaging_driver
