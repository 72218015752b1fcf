#include "rezaz/utils/profiling/full/frame_history.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

struct RetentionWindow {
  int32_t camera_mode;
  int32_t before;
  int32_t after;
};
constexpr RetentionWindow kDefaultWindow = {.camera_mode = 0, .before = 10, .after = 3};
constexpr RetentionWindow kWindows[] = {{3, 20, 6}, {4, 40, 12}, {5, 80, 24}, {6, 20, 6}, {9, 20, 6}};

}  // namespace

FrameHistory::FrameHistory(uint32_t camera, const AnalyzerOptions& options)
    : camera_(camera),
      always_on_(options.always_on_recording),
      working_ring_(options.working_buffer_capacity),
      final_ring_(options.final_buffer_capacity) {
  SetCameraMode(kDefaultWindow.camera_mode);
}

FrameRecord* FrameHistory::LookupOrInsertFrame(int64_t frame_number) {
  // Also for a frame that has its place in the final ring already: in a long run of drops all have, and the working
  // ring would be left behind for good.
  const int64_t look_ahead = working_ring_.capacity();
  const bool is_new = frame_number > last_frame_number_ && frame_number <= last_frame_number_ + look_ahead;
  if (is_new) InsertFramesUpTo(frame_number);
  if (frame_number <= newest_saved_frame_) {
    if (const auto saved = saved_frames_.find(frame_number); saved != saved_frames_.end()) return saved->second;
  }

  const int64_t first = first_frame_number();
  if (frame_number < first || frame_number > last_frame_number_) {
    LOG_EVERY_N_SEC(INFO, 5) << "[CPA] Tried to add frame " << frame_number << " into the debug buffer with range ["
                             << std::min(first, last_frame_number_) << "," << last_frame_number_ << "].";
    return nullptr;
  }
  std::optional<PerfTrace> trace;
  if (!is_new) trace.emplace(20, "Lookup or insert frame");
  return &ring_in_use().At(frame_number - first);
}

void FrameHistory::InsertFramesUpTo(int64_t frame_number) {
  const PerfTrace trace(5, [&] { return StrCat("CPA: Insert frame ", frame_number, " for camera ", camera_); });
  RingBuffer<FrameRecord>& ring = ring_in_use();
  while (last_frame_number_ < frame_number) {
    FrameRecord& record = ring.Push();
    record.frame_number = ++last_frame_number_;
    record.ReserveLike(ring.At(0));
  }
}

void FrameHistory::RetainFramesAround(int64_t frame_number) {
  const int64_t first = first_frame_number();
  if (always_on_ || frame_number < first || frame_number > last_frame_number_) return;
  for (int64_t n = std::max(first, frame_number - frames_before_); n <= frame_number + frames_after_; ++n) {
    if (saved_frames_.contains(n)) continue;
    FrameRecord& saved = SaveFrame(n);
    if (n <= last_frame_number_) std::swap(saved, working_ring_.At(n - first));
  }
}

FrameRecord& FrameHistory::SaveFrame(int64_t frame_number) {
  if (final_ring_.size() == final_ring_.capacity()) saved_frames_.erase(final_ring_.At(0).frame_number);
  FrameRecord& record = final_ring_.Push();
  record.frame_number = frame_number;
  saved_frames_[frame_number] = &record;
  newest_saved_frame_ = std::max(newest_saved_frame_, frame_number);
  return record;
}

void FrameHistory::SetCameraMode(int32_t mode) {
  const auto* found = std::ranges::find(kWindows, mode, &RetentionWindow::camera_mode);
  const RetentionWindow& window = found != std::end(kWindows) ? *found : kDefaultWindow;
  frames_before_ = window.before;
  frames_after_ = window.after;
}

void FrameHistory::Clear() {
  working_ring_.Clear();
  final_ring_.Clear();
  saved_frames_.clear();
  newest_saved_frame_ = -1;
  last_frame_number_ = -1;
}

}  // namespace rezaz
