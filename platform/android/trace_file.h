// The running trace, shared by the atrace calls and the tracing SDK. Thread-safe; while no trace runs,
// events are dropped.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "platform/android/trace_packet.pb.h"
#include "platform/thread/mutex.h"

namespace platform {

class TraceFile {
 public:
  static TraceFile& Instance();

  // False when the file cannot be created or a trace runs already.
  bool Start(const std::string& path, uint64_t atrace_tags);
  void Stop();

  // On the calling thread's track. An end without a begin is ignored.
  void AddThreadEvent(trace::TrackEvent event);

  // On the track of that name and cookie, from any thread. An end without a begin is ignored.
  void AddAsyncEvent(std::string_view track_name, int32_t cookie, trace::TrackEvent event);

  void SetCounter(std::string_view name, int64_t value);

 private:
  struct Track {
    uint64_t uuid = 0;  // 0 until the track has been described in the file
    int open_slices = 0;
    std::string thread_name;  // as last described
  };

  void DescribeThread(Track& track, int tid) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Describe(Track& track, trace::TrackDescriptor descriptor) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Add(Track& track, trace::TrackEvent event) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Append(trace::TracePacket packet) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Flush() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  Mutex mutex_;
  int fd_ ABSL_GUARDED_BY(mutex_) = -1;
  bool write_failed_ ABSL_GUARDED_BY(mutex_) = false;
  std::string buffer_ ABSL_GUARDED_BY(mutex_);
  uint64_t last_uuid_ ABSL_GUARDED_BY(mutex_) = 0;
  Track process_track_ ABSL_GUARDED_BY(mutex_);
  std::map<int, Track> thread_tracks_ ABSL_GUARDED_BY(mutex_);
  std::map<std::pair<std::string, int32_t>, Track> async_tracks_ ABSL_GUARDED_BY(mutex_);
  std::map<std::string, Track> counter_tracks_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace platform
