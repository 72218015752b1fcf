// The tuning provider for files that hold the chip's TuningTreeSet.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "rezaz_iq/z3_shared/provider/tuning_provider_base.h"

namespace rezaz {

class RuzTuningProvider : public TuningProviderBase {
 public:
  static StatusOr<std::unique_ptr<TuningProviderBase>> Create(const std::vector<std::string>& paths,
                                                              const SensorEepromDataMap& eeprom_data);

 private:
  Status ApplySensorEepromCalibration(const zeruzeve::LscTables& device,
                                      const zeruzeve::GoldenSensorFactoryCalibrationData& golden,
                                      google::protobuf::Message* forest) override;
};

}  // namespace rezaz
