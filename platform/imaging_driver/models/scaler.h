// The multi-channel and the single-channel scaler: one image from memory or from a link, cropped and scaled to up to
// five or two outputs.
#pragma once

#include "platform/imaging_driver/models/yuv_engine.h"

namespace imaging_driver {

class ScalerModel : public YuvEngineModel {
 public:
  explicit ScalerModel(DeviceHost& host);

 private:
  bool RunFrame(const Frame& frame, const RegisterBank& bank) override;

  const bool is_multi_channel_;
};

}  // namespace imaging_driver
