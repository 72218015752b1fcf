// The tuning forests of a device by use case, and the rules by which one serves a use case that has none of its own.
// A forest is a message with one tuning tree for each block.
#pragma once

#include <array>
#include <map>
#include <string>
#include <tuple>

#include <google/protobuf/message.h>

#include "absl/container/flat_hash_map.h"
#include "rezaz_iq/z3_shared/provider/tuning_selector.h"
#include "rezaz_iq/z3_shared/provider/usecase_key.h"

namespace rezaz {

// Filled by one thread, then read by any. Does not own the forests.
class TuningForestIndex {
 public:
  using Forest = google::protobuf::Message;

  struct Options {
    bool force_tuning_selector_on = false;  // the selector decides in place of the closest key
    bool strict_matching = false;           // FindUsecase takes nothing but the use case itself
  };

  explicit TuningForestIndex(const Options& options) : options_(options) {}

  // The use case must have no forest yet.
  void RegisterUsecase(const zeruzeve::TuningUsecase& usecase, const Forest* forest);
  void SetBackup(const zeruzeve::TuningUsecase& usecase, const zeruzeve::TuningUsecase& backup);

  // Null unless it was registered itself.
  const Forest* FindExactly(const zeruzeve::TuningUsecase& usecase) const;
  size_t size(TuningForestCategory category) const { return maps_[static_cast<size_t>(category)].size(); }

  // The use case that serves: itself, else its backup, else the closest of its category. With nothing to choose from it
  // is logged and returned as it is.
  zeruzeve::TuningUsecase SelectUsecaseTuning(const zeruzeve::TuningUsecase& requested) const;

  // Null, with the reason in the log, when there is none. Without `allow_closest_match` only a backup stands in.
  const Forest* FindUsecase(const zeruzeve::TuningUsecase& requested, bool allow_closest_match) const;

  bool IsBackupFallbackUsecase(const zeruzeve::TuningUsecase& requested, const zeruzeve::TuningUsecase& selected) const;

 private:
  struct Entry {
    zeruzeve::TuningUsecase usecase;
    const Forest* forest;
  };
  using TuningForestMap = std::map<std::string, Entry>;
  using UsecaseNumbers = std::tuple<uint32_t, int, int>;  // for look-ups in which closeness does not matter

  static UsecaseNumbers NumbersOf(const zeruzeve::TuningUsecase& usecase) {
    return {usecase.camera_sensor(), usecase.sensor_mode(), usecase.camera_usecase()};
  }
  const TuningForestMap& SelectTargetTuningForestMap(const zeruzeve::TuningUsecase& usecase) const;
  const zeruzeve::TuningUsecase* FindBackup(const zeruzeve::TuningUsecase& usecase) const;
  const Forest* FindStrictly(const zeruzeve::TuningUsecase& requested) const;
  static const Entry& FindClosestUsecase(const zeruzeve::TuningUsecase& requested, const TuningForestMap& map);

  const Options options_;
  std::array<TuningForestMap, kTuningForestCategories> maps_;
  absl::flat_hash_map<UsecaseNumbers, const Forest*> forests_;  // of all maps
  absl::flat_hash_map<UsecaseNumbers, zeruzeve::TuningUsecase> backup_fallback_map_;
  TuningSelector tuning_selector_;
};

}  // namespace rezaz
