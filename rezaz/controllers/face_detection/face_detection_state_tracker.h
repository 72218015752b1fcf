// Collects the detector's states from all sessions that record them, and writes them into one file when the last of
// these sessions ends.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/face_detection/face_detection_state_data.pb.h"

namespace rezaz {

// Thread-safe, but for the use of one writer by several threads.
class FaceDetectionStateTracker {
 public:
  // One for each session, for as long as it lasts. The tracker must outlive it.
  class Writer {
   public:
    explicit Writer(FaceDetectionStateTracker& tracker);
    ~Writer();
    Writer(const Writer&) = delete;
    Writer& operator=(const Writer&) = delete;

    void Append(std::vector<FaceDetectionStateDataEntry> entries);

   private:
    FaceDetectionStateTracker& tracker_;
  };

  static constexpr char kDirectory[] = "/data/vendor/camera/profiler";  // on the device

 private:
  Status WriteToDisk(const FaceDetectionStateData& data, int32_t sequence_number) const;

  Mutex mutex_;
  int32_t writer_count_ ABSL_GUARDED_BY(mutex_) = 0;
  int32_t file_count_ ABSL_GUARDED_BY(mutex_) = 0;
  FaceDetectionStateData data_ ABSL_GUARDED_BY(mutex_);  // waits to be written
};

}  // namespace rezaz
