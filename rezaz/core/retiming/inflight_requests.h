// The requests of one camera that are in its graph, from their dispatch until all their responses have reached the
// session. For the retiming node, which sends the responses.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <ostream>
#include <tuple>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "absl/functional/function_ref.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/retiming/inflight_request.h"
#include "rezaz/core/retiming/response_rate_window.h"

namespace rezaz {

// Thread-safe. Neither session nor graph is called under its lock, so the watchdog can always have it.
class InflightRequests {
 public:
  struct Retired {
    InflightRequest request;
    std::optional<ResponseRateWindow::Report> rate_report;
    bool was_counted = false;       // in the response rate; the first after a pause is not
    bool stays_in_standby = false;  // neither it nor a later request lets the camera run
  };

  // Returns how many are not answered now. An application may send the next request before its last answer has
  // returned.
  size_t Add(InflightRequest request);

  // What the graph returned for a frame, empty or null for a drop. `read` is called unless the request was flushed.
  // False, or nothing happens, for a filler frame that stands for no request.
  StatusOr<bool> AcceptShutter(int64_t frame_number, absl::FunctionRef<StatusOr<std::optional<ShutterInfo>>()> read);
  void AcceptMetadata(int64_t frame_number, bool early, std::shared_ptr<const CameraMetadata> metadata);
  void AcceptImage(int64_t frame_number, int32_t stream_id, std::optional<FilledImage> image);

  // The next response of this kind that may go out, in the order in which they were decided. Whoever takes it calls
  // OnSent when it has reached the session.
  template <typename Response>
  std::optional<Response> TakeResponse() {
    MutexLock lock(mutex_);
    auto& responses = std::get<std::deque<Response>>(responses_);
    if (responses.empty()) return std::nullopt;
    std::optional<Response> response = std::move(responses.front());
    responses.pop_front();
    return response;
  }
  template <typename Response>
  bool HasResponse() const {
    MutexLock lock(mutex_);
    return !std::get<std::deque<Response>>(responses_).empty();
  }
  void OnSent(const ShutterResponse& response) { MarkSent(response.state); }
  void OnSent(const MetadataResponse& response) { MarkSent(response.state); }
  void OnSent(const ImageResponse& response);

  // Takes the oldest request out. Nothing while it is not complete.
  std::optional<Retired> RetireOldest();
  std::deque<InflightRequest> AbandonAll();

  // Marks all as flushed. Returns the frame number and the id of the oldest.
  std::optional<std::pair<int64_t, uint32_t>> MarkFlushed();
  void WaitUntilEmpty();

  std::optional<ResponseRateWindow::Report> CloseResponseRate();

  size_t size() const;
  uint32_t GetFrameCount() const;                   // requests whose shutter has not come back
  uint32_t GetImageCount(int32_t stream_id) const;  // images of the stream that have not been returned
  std::optional<uint32_t> GetOldestRequestId() const;
  // Ns, with the pause after it. Also of the request that was retired last, whose frame may keep the sensor from the
  // next one.
  std::optional<int64_t> GetLongestManualExposure() const;
  bool HasResponsesBeingSent() const;
  void Dump(std::ostream& out) const;

 private:
  InflightRequest* Find(int64_t frame_number) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void MarkSent(ResponseState* state);

  mutable Mutex mutex_;
  CondVar retired_;
  std::deque<InflightRequest> requests_ ABSL_GUARDED_BY(mutex_);  // oldest first
  std::tuple<std::deque<ShutterResponse>, std::deque<MetadataResponse>, std::deque<ImageResponse>> responses_
      ABSL_GUARDED_BY(mutex_);
  uint32_t frame_count_ ABSL_GUARDED_BY(mutex_) = 0;
  absl::flat_hash_map<int32_t, uint32_t> image_count_by_stream_ ABSL_GUARDED_BY(mutex_);
  ResponseRateWindow response_rate_ ABSL_GUARDED_BY(mutex_);
  std::optional<int64_t> last_manual_frame_time_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
