#include "rezaz/core/af_meta/af_state_history.h"

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/core/data_types/af_frame_data.h"

namespace rezaz {
namespace {

bool IsLocked(uint8_t state) {
  return state == ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED || state == ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED;
}

bool MayReplace(const AfStateEntry& current, const AfStateEntry& later) {
  if (current.state_flag && later.state_flag) return true;
  const bool waits_for_trigger =
      current.af_mode == ANDROID_CONTROL_AF_MODE_AUTO || current.af_mode == ANDROID_CONTROL_AF_MODE_MACRO;
  const bool is_at_rest = current.af_state == ANDROID_CONTROL_AF_STATE_INACTIVE || IsLocked(current.af_state);
  return !waits_for_trigger && later.af_mode == current.af_mode &&
         current.af_trigger == ANDROID_CONTROL_AF_TRIGGER_IDLE &&
         IsLocked(current.af_state) == IsLocked(later.af_state) && (!is_at_rest || current.state_flag);
}

}  // namespace

AfStateEntry AfStateEntry::Of(int64_t frame_number, const AfFrameData& data) {
  const auto read = [&](Tag<uint8_t> tag) -> uint8_t {
    return data.metadata ? data.metadata->GetFirst(tag).value_or(0) : 0;
  };
  return {frame_number, read(ANDROID_CONTROL_AF_STATE), read(ANDROID_CONTROL_AF_MODE), read(ANDROID_CONTROL_AF_TRIGGER),
          data.state_flag};
}

void AfStateHistory::Record(const AfStateEntry& entry) {
  if (entries_.Empty() || entry.frame_number > entries_.FromOldest(entries_.Size() - 1).frame_number)
    entries_.Push(entry);
}

std::optional<uint8_t> AfStateHistory::Reconcile(const AfStateEntry& current, int32_t pipeline_delay) {
  while (!entries_.Empty() && entries_.Front().frame_number < current.frame_number) entries_.PopFront();
  const AfStateEntry* chosen = nullptr;
  bool changed = false;
  for (uint32_t i = 0; i < entries_.Size(); ++i) {
    const AfStateEntry& entry = entries_.FromOldest(i);
    if (entry.frame_number >= current.frame_number + pipeline_delay) break;
    changed = changed || entry.af_state != entries_.Front().af_state;
    chosen = &entry;
  }
  if (!changed || !MayReplace(current, *chosen)) return std::nullopt;
  LOG(DEBUG) << "AF state for frame " << current.frame_number << " overwritten with frame " << chosen->frame_number
             << " state " << int{current.af_state} << " -> " << int{chosen->af_state};
  return chosen->af_state;
}

}  // namespace rezaz
