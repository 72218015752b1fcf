#pragma once

#include <memory>
#include <string>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump_controller.h"

namespace rezaz {

// Fills a tuning debug record with what the chip's drivers and nodes recorded of a frame. Keeps nothing between calls.
// A record that a node made wrongly is logged and left out; one of a translator ends the call, so the dump hands the
// records over one at a time.
class RuzCamDataDumpController : public CamDataDumpController {
 public:
  RuzCamDataDumpController();

  std::string GetName() const override { return "ruz-tuning-dump-controller"; }
  Status DeprecatedGenerateSerializedTuningData(Span<const NamedTuningRecord> records, TuningDebugBundleFiller* bundle,
                                                uint32_t exposure_type) override;

 private:
  const bool logs_records_;
};

std::shared_ptr<CamDataDumpController> MakeRuzCamDataDumpController();

}  // namespace rezaz
