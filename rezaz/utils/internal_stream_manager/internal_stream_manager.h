// The stream ids of one session, shared by the session manager, the multi-camera coordinator and the framework
// allocator. Thread-safe.
//
// An internal stream stands for one camera's share of a framework stream. Original ids are those that a graph was built
// with, current ids those by which the framework knows the same streams after it has configured them again.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

struct HwlStreamInfo;

class InternalStreamManager {
 public:
  static constexpr int32_t kFirstInternalStreamId = 32768;

  InternalStreamManager();
  ~InternalStreamManager();

  bool IsInternalStream(int32_t stream_id) const;

  // The new internal id; AlreadyExists when the pair has one.
  StatusOr<int32_t> RegisterInternalStream(FrameworkStreamId framework_stream_id, const CameraId& camera_id);
  StatusOr<int32_t> FindInternalStream(FrameworkStreamId framework_stream_id, const CameraId& camera_id) const;

  // The framework stream that an internal one stands for, by its original id.
  StatusOr<FrameworkStreamId> GetInternalStream(int32_t internal_stream_id) const;

  // AlreadyExists for a stream that differs from a registered one in its id only: the two could not be told apart when
  // they come again under new ids.
  Status RegisterFrameworkStream(const HwlStreamInfo& stream);

  // Gives the registered stream that equals this one its new id and returns the id that it had until now. Fatal when
  // there is no such stream.
  FrameworkStreamId RemapFrameworkStream(const HwlStreamInfo& stream);

  // While no framework stream is registered, every id stands for itself. Superseded current ids stay known.
  StatusOr<FrameworkStreamId> GetCurrentStreamId(FrameworkStreamId original_stream_id) const;
  StatusOr<FrameworkStreamId> GetOriginalStreamId(FrameworkStreamId current_stream_id) const;

  std::string Dump() const;

 private:
  struct InternalStream {
    CameraId camera_id;
    FrameworkStreamId framework_stream_id;
    bool operator==(const InternalStream&) const = default;
  };
  struct StreamKeyMap;

  mutable Mutex mutex_;
  std::map<int32_t, InternalStream> internal_stream_id_map_ ABSL_GUARDED_BY(mutex_);
  const std::unique_ptr<StreamKeyMap> stream_key_to_fwk_stream_id_pair_ ABSL_PT_GUARDED_BY(mutex_);
  absl::flat_hash_map<FrameworkStreamId, FrameworkStreamId> orig_to_curr_stream_id_map_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_map<FrameworkStreamId, FrameworkStreamId> curr_to_orig_stream_id_map_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
