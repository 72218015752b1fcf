/*
 * Files each registered use case twice: in a hash map by its three numbers for exact look-ups, and
 * in its category's ordered map by text key, where neighbours can be found. Registrations and
 * backups come first, and the look-ups then only read. FindUsecase settles which use case serves,
 * by SelectUsecaseTuning or by the backup alone, and fetches that one's forest with FindExactly. A
 * choice therefore yields a forest only if the chosen use case was registered itself.
 */
#include "rezaz_iq/z3_shared/provider/tuning_forest_index.h"

#include <algorithm>
#include <iterator>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

using zeruzeve::TuningUsecase;

size_t CategoryIndex(const TuningUsecase& usecase) { return static_cast<size_t>(GetTuningForestCategory(usecase)); }

// Counts equal leading characters and stops at the end of the shorter text: "abc" and "abd" give
// 2.
ptrdiff_t CommonPrefixLength(std::string_view a, std::string_view b) {
  return std::ranges::mismatch(a, b).in1 - a.begin();
}

}  // namespace

// A second registration of the same three numbers fails the CHECK, so callers ask FindExactly
// first. Only the pointer is kept, and several use cases may share one forest.
void TuningForestIndex::RegisterUsecase(const TuningUsecase& usecase, const Forest* forest) {
  CHECK(forests_.try_emplace(NumbersOf(usecase), forest).second);
  maps_[CategoryIndex(usecase)].try_emplace(MakeUsecaseKey(usecase), Entry{usecase, forest});
  tuning_selector_.AddUsecase(usecase);
}

// Unlike a registration, a later backup replaces an earlier one, and nothing here asks whether the
// backup has a forest.
void TuningForestIndex::SetBackup(const TuningUsecase& usecase, const TuningUsecase& backup) {
  backup_fallback_map_[NumbersOf(usecase)] = backup;
}

const TuningForestIndex::Forest* TuningForestIndex::FindExactly(const TuningUsecase& usecase) const {
  const auto found = forests_.find(NumbersOf(usecase));
  return found != forests_.end() ? found->second : nullptr;
}

const TuningForestIndex::TuningForestMap& TuningForestIndex::SelectTargetTuningForestMap(
    const TuningUsecase& usecase) const {
  const TuningForestMap& own = maps_[CategoryIndex(usecase)];
  return own.empty() ? maps_[static_cast<size_t>(TuningForestCategory::kSensorBringup)] : own;
}

// The pointer leads into a flat hash map, which moves its elements when it grows, so it must not
// be kept across a SetBackup.
const TuningUsecase* TuningForestIndex::FindBackup(const TuningUsecase& usecase) const {
  const auto found = backup_fallback_map_.find(NumbersOf(usecase));
  return found != backup_fallback_map_.end() ? &found->second : nullptr;
}

TuningUsecase TuningForestIndex::SelectUsecaseTuning(const TuningUsecase& requested) const {
  if (FindExactly(requested) != nullptr) return requested;
  if (const TuningUsecase* backup = FindBackup(requested)) return *backup;
  if (options_.force_tuning_selector_on) return tuning_selector_.SelectUsecase(requested);

  const std::string key = MakeUsecaseKey(requested);
  const TuningForestMap& map = SelectTargetTuningForestMap(requested);
  if (map.empty()) {
    LOG(ERROR) << "usecase key: " << key << ", target_tuning_forest_map is empty";
    return requested;
  }
  // The first key not below the requested one. In sorted order no other key can share a longer
  // beginning with the request than this one or its predecessor, so only these two are compared.
  const auto next = map.lower_bound(key);
  if (next == map.begin()) return next->second.usecase;
  if (next == map.end()) return FindClosestUsecase(requested, map).usecase;
  const auto previous = std::prev(next);
  // The strict comparison gives a tie to the earlier key: with 6 common characters on both sides
  // the previous entry serves.
  const bool next_is_closer = CommonPrefixLength(next->first, key) > CommonPrefixLength(previous->first, key);
  return (next_is_closer ? next : previous)->second.usecase;
}

// For a key behind all others: of the last sensor's entries, the last whose mode has the same suffix. The map's very
// first entry is no candidate.
const TuningForestIndex::Entry& TuningForestIndex::FindClosestUsecase(const TuningUsecase& requested,
                                                                      const TuningForestMap& map) {
  // Needs a map that is not empty, which the caller has checked. With a single entry the loop does
  // not run and that entry serves.
  const Entry& last = map.rbegin()->second;
  for (auto it = std::prev(map.end()); it != map.begin(); --it) {
    const TuningUsecase& candidate = it->second.usecase;
    if (candidate.camera_sensor() != last.usecase.camera_sensor()) break;
    if (GetSensorModeSuffix(candidate.sensor_mode()) == GetSensorModeSuffix(requested.sensor_mode())) return it->second;
  }
  return last;
}

const TuningForestIndex::Forest* TuningForestIndex::FindUsecase(const TuningUsecase& requested,
                                                                bool allow_closest_match) const {
  if (requested.camera_sensor() == 0) {
    LOG(ERROR) << "Invalid camera sensor for tuning usecase";
    return nullptr;
  }
  // Comes before any backup is looked up, so strict mode ignores backups too.
  if (options_.strict_matching) return FindStrictly(requested);

  TuningUsecase selected = requested;
  if (allow_closest_match) {
    selected = SelectUsecaseTuning(requested);
  } else if (const TuningUsecase* backup = FindBackup(requested)) {
    selected = *backup;
  }
  if (const Forest* forest = FindExactly(selected)) return forest;
  if (SelectTargetTuningForestMap(selected).empty()) {
    LOG(ERROR) << "TuningForestMap is empty.";
  } else {
    LOG(ERROR) << "Tuning usecase and fallback not found for: " << requested.ShortDebugString();
  }
  return nullptr;
}

const TuningForestIndex::Forest* TuningForestIndex::FindStrictly(const TuningUsecase& requested) const {
  if (const Forest* forest = FindExactly(requested)) return forest;
  LOG(ERROR) << "usecase key: " << MakeUsecaseKey(requested) << " "
             << (SelectTargetTuningForestMap(requested).empty()
                     ? "is not supported. Target_tuning_forest_map is empty. "
                       "Strict usecase matching is enabled and usecase fallback is disabled."
                     : "is not supported. Target_tuning_forest_map does not contain the "
                       "requested usecase. Strict usecase fallback is enabled.");
  return nullptr;
}

bool TuningForestIndex::IsBackupFallbackUsecase(const TuningUsecase& requested, const TuningUsecase& selected) const {
  const TuningUsecase* backup = FindBackup(requested);
  return backup != nullptr && NumbersOf(*backup) == NumbersOf(selected);
}

}  // namespace rezaz
