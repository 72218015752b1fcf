// A warp engine: reads an image from memory, resamples it by its mesh, and writes a part of the result to memory or to
// a link.
#pragma once

#include "platform/imaging_driver/models/yuv_engine.h"

namespace imaging_driver {

class GdcModel : public YuvEngineModel {
 public:
  explicit GdcModel(DeviceHost& host);

 private:
  bool RunFrame(const Frame& frame, const RegisterBank& bank) override;

  const int link_ip_;
};

}  // namespace imaging_driver
