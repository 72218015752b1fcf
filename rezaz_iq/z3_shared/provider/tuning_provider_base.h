// Holds the image-quality tuning of the device, and gives the tuning controller that of one block for one frame.
// A chip's provider derives from it and knows how its lens shading is calibrated.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include <google/protobuf/arena.h>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/status/status.h"
#include "rezaz_iq/z3_shared/protos/camera_state.pb.h"
#include "rezaz_iq/z3_shared/protos/golden_sensor_factory_calibration_data.pb.h"
#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"
#include "rezaz_iq/z3_shared/protos/tuning_tree.pb.h"
#include "rezaz_iq/z3_shared/provider/tuning_forest_index.h"

namespace rezaz {

// By camera sensor: the shading that was measured on the fitted module.
using SensorEepromDataMap = absl::flat_hash_map<uint32_t, zeruzeve::LscTables>;

// Nothing changes after Init, so any number of threads may ask at once.
class TuningProviderBase {
 public:
  enum class SubBlockControl { kFromTuning = 0, kForceDisable = 1, kForceEnable = 2 };

  TuningProviderBase();
  virtual ~TuningProviderBase() = default;

  // Reads these files, and those in these directories in the order of their names. A file that cannot be used is logged
  // and left out; InvalidArgument when no tuning remains. `eeprom_data` may be null.
  Status Init(const std::vector<std::string>& paths, const google::protobuf::Descriptor& tree_set_descriptor,
              const SensorEepromDataMap* eeprom_data);

  zeruzeve::TuningUsecase SelectUsecaseTuning(const zeruzeve::TuningUsecase& requested) const {
    return index_.SelectUsecaseTuning(requested);
  }
  bool IsBackupFallbackUsecase(const zeruzeve::TuningUsecase& requested,
                               const zeruzeve::TuningUsecase& selected) const {
    return index_.IsBackupFallbackUsecase(requested, selected);
  }

  // Fills a block's tuning message, whose type says which block. A use case without that block takes its sensor's.
  // After an error the message may be partly written.
  Status GetSubBlockTuning(const zeruzeve::TuningUsecase& usecase, const zeruzeve::CameraState& camera_state,
                           google::protobuf::Message* sub_block_tuning, bool allow_closest_match,
                           SubBlockControl control) const;

  // `name` is that of the block's message. False, with an error in the log, when there is no such tuning.
  bool IsSubBlockEnabled(const zeruzeve::TuningUsecase& usecase, std::string_view name, bool allow_closest_match) const;

 protected:
  // Fits the forest, which was tuned on the golden module, to the fitted one. NotFound: nothing to calibrate.
  virtual Status ApplySensorEepromCalibration(const zeruzeve::LscTables& device,
                                              const zeruzeve::GoldenSensorFactoryCalibrationData& golden,
                                              google::protobuf::Message* forest);

 private:
  struct Loading;

  void LoadTuningFile(const std::string& path, Loading& loading);
  void Calibrate(const zeruzeve::TuningUsecase& usecase, google::protobuf::Message* forest, Loading& loading);
  void AddCanonicalFallbacks(const zeruzeve::TuningUsecaseMap::Entry& entry, Loading& loading);
  void AddBackupFallbacks(const zeruzeve::TuningUsecaseMap::Entry& entry, Loading& loading);

  google::protobuf::Arena tuning_forest_arena_;
  TuningForestIndex index_;
};

// "zeruzeve.brackenfold.LscStatsTuning" gives "lsc_stats".
std::string ToTuningTreeFieldName(std::string_view type_name);

// The leaves below the level, depth first, to be changed in place.
std::vector<google::protobuf::Any*> CollectDynamicParams(zeruzeve::Level& level);

}  // namespace rezaz
