// Makes the tuning controller from the device's tuning files and the shading that its EEPROMs hold.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/controllers/tuning_controller.h"

namespace zeruzeve {
class LscTables;
}

namespace rezaz {

enum class ProductId : uint32_t;
class TuningProviderBase;

struct ModuleLscCalibration {
  std::string name;
  ModuleSpec module_spec;
  LensShadingCalibration shading;
};

// When the files cannot be used, that is logged and the controller refuses every bundle.
std::shared_ptr<TuningController> MakeRuzTuningController(ProductId product,
                                                          const std::vector<ModuleLscCalibration>& calibrations);

// Null in that case.
std::unique_ptr<TuningProviderBase> CreateRuzTuningProvider(ProductId product,
                                                            const std::vector<ModuleLscCalibration>& calibrations);

// By camera sensor, on the hardware's grid. A record that cannot be used is logged and left out; of two for one sensor
// the first counts.
absl::flat_hash_map<uint32_t, zeruzeve::LscTables> BuildTuningEepromData(
    ProductId product, const std::vector<ModuleLscCalibration>& calibrations, bool simulated_calibration);

}  // namespace rezaz
