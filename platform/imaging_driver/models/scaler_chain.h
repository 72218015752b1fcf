// The stages of a scaler as its registers describe them, for the models of the scalers and of the image pipe.
// The filter taps are not looked at.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/yuv.h"

namespace imaging_driver {

struct ScalerStage {
  PixelArea crop;  // as large as the ratios make of the target, so that a wrong ratio shows
  int width = 0;
  int height = 0;

  YuvFramePtr Run(YuvFramePtr frame) const;  // null for null
};

// From the stream that all outputs share to one write DMA.
struct ScalerChain {
  static constexpr uint32_t DmaBase(int chain) { return 0x2000 + 0x200 * chain; }

  static std::optional<ScalerChain> Read(const RegisterBank& bank, int chain);  // none when it is switched off

  YuvFramePtr Run(YuvFramePtr frame) const;

  ScalerStage crop_and_scale;
  std::optional<ScalerStage> scale_down;
};

// The stage in front of all chains; none when it is switched off.
std::optional<ScalerStage> ReadUpScaler(const RegisterBank& bank);

}  // namespace imaging_driver
