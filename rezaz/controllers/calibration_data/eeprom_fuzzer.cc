// Any content of an EEPROM, of any length, through every parser.

#include <cstdint>

#include "rezaz/api/log/log.h"
#include "rezaz/controllers/calibration_data/every_block_test_util.h"
#include "rezaz/controllers/calibration_data/module_calibration.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const rezaz::CalibrationDataConfig config = [] {
    android::base::SetLogger([](auto...) {});  // the messages are still made
    return rezaz::EveryBlockConfig();
  }();
  const rezaz::ModuleCalibration calibration(config, rezaz::EepromImage(data, size));
  return 0;
}
