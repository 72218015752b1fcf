// A session with one camera of the driver.
#pragma once

#include <atomic>
#include <memory>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_driver.h"

namespace rezaz {

class ProxyCameraContextImpl : public ProxyCameraContext, public std::enable_shared_from_this<ProxyCameraContextImpl> {
 public:
  ProxyCameraContextImpl(ProxyCameraId camera, const ProxyStreamConfig& config,
                         std::shared_ptr<ProxyCameraDriver> driver, std::shared_ptr<Allocator> allocator);
  ~ProxyCameraContextImpl() override;

  // Once, when a shared pointer owns this.
  Status Open();

  // Closes the camera and lets go of the allocator, when no image is asked for any more. The driver may still hold this
  // for an answer.
  void Close();

  StatusOr<std::shared_ptr<ProxyCaptureResult>> AllocateImage(Duration timeout,
                                                              const CameraMetadata& settings) override;
  Status HandleCaptureResult(uint32_t frame_number, StatusOr<std::shared_ptr<const CameraMetadata>> metadata,
                             int32_t num_buffers) override;
  Status HandleError(uint32_t frame_number, std::string_view message) override;
  Status Flush() override;

 private:
  Status Capture(uint32_t frame_number, const ProxyCaptureResult& result, Duration timeout,
                 const CameraMetadata& settings);
  // The frame that has now been answered. Null for one that was flushed.
  StatusOr<ProxyCaptureResult*> TakePending(uint32_t frame_number) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const ProxyCameraId camera_id_;
  const ProxyStreamConfig config_;
  const std::shared_ptr<ProxyCameraDriver> driver_;
  std::shared_ptr<Allocator> allocator_;
  bool opened_ = false;
  std::atomic<uint32_t> next_frame_number_ = 0;

  // Never held while the driver is called or a frame is waited for, but while one is signalled: only AllocateImage owns
  // the frames, so that no image outlives the graph on a thread of the driver.
  Mutex mutex_;
  absl::flat_hash_map<uint32_t, ProxyCaptureResult*> pending_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_set<uint32_t> flushed_ ABSL_GUARDED_BY(mutex_);  // frames that may still be answered
  // A flush of the other camera also ends frames that come meanwhile, and may say so later: all before this one.
  uint32_t flush_end_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace rezaz
