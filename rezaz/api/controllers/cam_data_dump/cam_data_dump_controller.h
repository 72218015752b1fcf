#pragma once

#include <cstdint>

#include "rezaz/api/controllers/cam_data_dump/cam_metadata_tuning_debug_bundle.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

inline constexpr Property<bool> kCamDataDumpDebug{"vendor.camera.debug.enable_cam_data_dump_debug", false,
                                                  "the log tells what the data dump does"};

// Translates the tuning records of a frame into the messages of its dump.
class CamDataDumpController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kCamDataDump;

  // Fills the holders of `bundle` from the records of one exposure. Called on the dump node's thread.
  virtual Status DeprecatedGenerateSerializedTuningData(Span<const NamedTuningRecord> records,
                                                        TuningDebugBundleFiller* bundle, uint32_t exposure_type) = 0;
};

}  // namespace rezaz
