// A capture request while the framework awaits results of it: what it brought, and what of that has been answered.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/functional/function_ref.h"
#include "platform/camera_framework/camera_device_session_hwl.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/metadata/native_camera_metadata.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

enum class BatchPosition { kAlone = 0, kMember = 1, kLast = 2 };

// What an output buffer is filed under: its stream, or its group when only one stream of the group delivers.
struct StreamKey {
  enum Type : int32_t { kStream = 0, kGroup = 1 };
  int32_t id = -1;
  Type type = kStream;

  friend bool operator==(const StreamKey&, const StreamKey&) = default;
  template <typename H>
  friend H AbslHashValue(H state, const StreamKey& key) {
    return H::combine(std::move(state), key.id, key.type);
  }
};
std::ostream& operator<<(std::ostream& out, const StreamKey& key);

// Thread-safe.
class IntermediateResult {
 public:
  struct Submission {
    uint32_t frame_number = 0;
    uint32_t pipeline_id = 0;
    BatchPosition batch_position = BatchPosition::kAlone;
    std::shared_ptr<const NativeCameraMetadata> settings;
    std::vector<zch::StreamBuffer> input_buffers;  // go back with the last image
    absl::flat_hash_map<StreamKey, zch::StreamBuffer> output_buffers;
  };
  explicit IntermediateResult(Submission submission);

  uint32_t frame_number() const { return frame_number_; }
  uint32_t pipeline_id() const { return pipeline_id_; }
  BatchPosition batch_position() const { return batch_position_; }
  const NativeCameraMetadata* settings() const { return settings_.get(); }  // may be null

  // The buffers. An output without a buffer gets one later.
  bool AddOutput(const StreamKey& key, int32_t stream_id);  // false: it has that output already
  // Takes the buffers that nobody has reported from the outputs that `is_unused` names, which still await a report.
  std::vector<zch::StreamBuffer> TakeUnusedBuffers(absl::FunctionRef<bool(const StreamKey&)> is_unused);
  // Exchanges an output's buffer with `buffer`. False without an output that awaits a report.
  bool SwapOutputBuffer(const StreamKey& key, zch::StreamBuffer& buffer);

  // Puts the finished image into `result`, with the input buffers after the last one. False when none is awaited.
  bool ReportImage(const StreamKey& key, int32_t stream_id, bool failed, zch::HwlPipelineResult& result);
  // The final metadata, or the loss of a part, is reported. False: one of them was before.
  bool EndMetadata();
  void KeepPartialMetadata(std::shared_ptr<const CameraMetadata> metadata);
  std::shared_ptr<const CameraMetadata> last_partial_metadata() const;
  // Puts all that was not reported into `result`, as failed. Tells whether the shutter was.
  bool Abort(zch::HwlPipelineResult& result);
  // The same, unless the graph has a buffer that it may still read or fill, or owes the shutter of a picture.
  std::optional<bool> AbortWithoutBuffers(zch::HwlPipelineResult& result);

  void EnterGraph() { is_in_graph_ = true; }
  bool is_in_graph() const { return is_in_graph_; }

  // What the framework has been told: the shutter, or a part of the metadata or an image. True: it was the last.
  bool CountShutter(uint32_t partial_result_count);
  bool CountResult(uint32_t partial_result_count);
  // A graph that has lost a part of the metadata reports no shutter any more.
  void ForgoShutter();

 private:
  struct Output {
    zch::StreamBuffer buffer;
    bool reported = false;
  };

  const uint32_t frame_number_;
  const uint32_t pipeline_id_;
  const BatchPosition batch_position_;
  const std::shared_ptr<const NativeCameraMetadata> settings_;
  std::atomic<bool> is_in_graph_ = false;

  bool AbortLocked(zch::HwlPipelineResult& result) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool IsComplete(uint32_t partial_result_count) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  mutable Mutex mutex_;
  std::vector<zch::StreamBuffer> input_buffers_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_map<StreamKey, Output> output_buffers_ ABSL_GUARDED_BY(mutex_);
  size_t received_count_ ABSL_GUARDED_BY(mutex_) = 0;
  bool picture_reported_ ABSL_GUARDED_BY(mutex_) = false;
  bool shutter_reported_ ABSL_GUARDED_BY(mutex_) = false;
  bool awaits_shutter_ ABSL_GUARDED_BY(mutex_) = true;
  bool metadata_ended_ ABSL_GUARDED_BY(mutex_) = false;
  std::shared_ptr<const CameraMetadata> last_partial_metadata_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
