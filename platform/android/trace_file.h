// The running trace, shared by the atrace calls and the tracing SDK. Thread-safe; while no trace runs,
// events are dropped.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "platform/android/trace_packet.pb.h"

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

  // These need mutex_.
  void DescribeThread(Track& track, int tid);
  void Describe(Track& track, trace::TrackDescriptor descriptor);
  void Add(Track& track, trace::TrackEvent event);
  void Append(trace::TracePacket packet);
  void Flush();

  std::mutex mutex_;  // guards everything below
  int fd_ = -1;
  bool write_failed_ = false;
  std::string buffer_;
  uint64_t last_uuid_ = 0;
  Track process_track_;
  std::map<int, Track> thread_tracks_;
  std::map<std::pair<std::string, int32_t>, Track> async_tracks_;
  std::map<std::string, Track> counter_tracks_;
};

}  // namespace platform
