// What the retiming node knows of one request that is in its graph, and the rules by which the request's responses go
// out: each exactly once, early metadata before final, pictures once the shutter is decided, and none as a result once
// a related one has failed.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <ostream>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "absl/container/inlined_vector.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/core/session_context.h"

namespace rezaz {

// The numbers go into performance records.
enum class ResponseError : uint32_t {
  kNone = 0,
  kEarlyMetadata = 1,
  kFinalMetadata = 2,
  kImage = 3,
  kFlushed = 4,  // of a whole request only
  kShutter = 5,
};

// One response on its way from the graph to the session.
struct ResponseState {
  enum class Stage { kNotReceived, kReceived, kSending, kSent };

  Stage stage = Stage::kNotReceived;
  ResponseError error = ResponseError::kNone;

  bool IsDecided() const { return stage >= Stage::kSending; }
  bool HasFailed() const { return error != ResponseError::kNone; }
};

// Responses that are ready for the session. Whoever delivers one moves its state to kSent; the request stays until
// then.

struct ShutterResponse {
  ResponseState* state;
  uint32_t request_id;
  ShutterInfo shutter;  // without times: a drop
};

struct MetadataResponse {
  ResponseState* state;
  uint32_t request_id;
  uint32_t partial_result;
  std::shared_ptr<const CameraMetadata> metadata;  // null: lost
};

// An image that the graph has finished.
struct FilledImage {
  std::vector<int32_t> fds;
  std::optional<int64_t> buffer_metadata;
};

struct ImageResponse {
  ResponseState* state;
  uint32_t request_id;
  int64_t frame_number;
  int32_t stream_id;
  std::optional<FilledImage> image;  // empty: lost
};

// Not thread-safe. Must not move while one of its responses is being sent.
class InflightRequest {
 public:
  // Images are awaited for those requested streams that are among `image_streams`.
  InflightRequest(RequestPayload request, int64_t frame_number, bool has_early_metadata,
                  const absl::flat_hash_set<int32_t>& image_streams);

  // Each takes what the graph returned, empty or null for a drop or a failure, and appends what may go out now.
  void AcceptShutter(std::optional<ShutterInfo> shutter, std::deque<ShutterResponse>& out,
                     std::deque<ImageResponse>& images_out);
  void AcceptEarlyMetadata(std::shared_ptr<const CameraMetadata> metadata, std::deque<MetadataResponse>& out);
  void AcceptFinalMetadata(std::shared_ptr<const CameraMetadata> metadata, std::deque<MetadataResponse>& out);
  void AcceptImage(int32_t stream_id, std::optional<FilledImage> image, std::deque<ImageResponse>& out);

  // From now on shutter and metadata go out as errors, and so do the images of a request that has had no shutter yet.
  void MarkFlushed() { flushed_ = true; }
  bool flushed() const { return flushed_; }

  bool HasResponsesBeingSent() const;
  bool IsAnswered() const;  // all its responses are on their way, and the session may know them
  bool IsComplete() const;
  bool HadError() const;

  // Why the request counts as a dropped frame, if it does. Lost images of the tolerated streams do not.
  ResponseError GetErrorType(const absl::flat_hash_set<int32_t>& tolerated_streams) const;

  void DumpMetadataStates(std::ostream& out) const;
  void DumpImageStates(std::ostream& out) const;

  const RequestPayload& request() const { return request_; }
  int64_t frame_number() const { return frame_number_; }

  // Kept for the request's retirement.
  std::optional<PowerMode> requested_power_mode;
  bool is_video_preview = false;
  MetadataSizes metadata_sizes;

 private:
  void DecideShutter(std::optional<ShutterInfo> shutter, std::deque<ShutterResponse>& out);
  void DecideFinalMetadata(std::deque<MetadataResponse>& out);
  bool IsReportedAsLost() const;

  template <typename Predicate>
  bool AnyMetadataState(Predicate predicate) const;
  template <typename Predicate>
  bool AnyImageState(Predicate predicate) const;
  void DumpSummary(bool errors_reported, std::ostream& out) const;

  RequestPayload request_;
  int64_t frame_number_;
  bool has_early_metadata_;
  bool flushed_ = false;
  ResponseState shutter_;
  ResponseState early_;  // follows final_ for a camera without partial results
  ResponseState final_;
  std::shared_ptr<const CameraMetadata> final_metadata_;              // while it waits for the early one
  absl::InlinedVector<std::pair<int32_t, ResponseState>, 4> images_;  // by stream id
  std::vector<std::pair<int32_t, FilledImage>> waiting_images_;       // for the shutter
};

}  // namespace rezaz
