// The merge block: blends an image from memory or from a link with the one before it, guided by a map of the motion and
// one of the noise, and writes the result as the denoised and as the sharpened image. The sharpener passes its input
// on.
#pragma once

#include <cstdint>

#include "platform/imaging_driver/models/yuv_engine.h"

namespace imaging_driver {

class ZtnrMergeModel : public YuvEngineModel {
 public:
  explicit ZtnrMergeModel(DeviceHost& host);

  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 private:
  bool RunFrame(const Frame& frame, const RegisterBank& bank) override;
  YuvFramePtr Merge(const Frame& frame, const RegisterBank& bank, const YuvFramePtr& current);
};

}  // namespace imaging_driver
