#include "rezaz/products/vistelpro/calibration_configs.h"

#include "rezaz/products/common/calibration_layout.h"
#include "rezaz/products/vistelpro/camera_modules.h"

namespace rezaz {

// The modules have a fixed focus and no phase-detection pixels, so the basic blocks are all.
const CalibrationDataConfig* GetVistelProCalibrationConfig(CameraPosition position) {
  constexpr Size kPixelArray = {3280, 2464};
  static const CalibrationDataConfig rear =
      MakeBasicCalibrationConfig("fyrax-gorlan-rear", vistelpro::kRearModule, kPixelArray, FatpTag::kRearSerialNumber);
  static const CalibrationDataConfig front = MakeBasicCalibrationConfig("fyrax-gorlan-front", vistelpro::kFrontModule,
                                                                        kPixelArray, FatpTag::kFrontSerialNumber);
  return position == CameraPosition::kRear ? &rear : &front;
}

}  // namespace rezaz
