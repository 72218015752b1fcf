/*
 * Takes pictures with one remote camera and matches the driver's answers to the callers that wait
 * for them. AllocateImage() files its result under a frame number, sends the request and blocks
 * until the result is signalled or the time is up. The driver's answer, an error or a flush takes
 * the entry out and signals it, all under the mutex. Flushed numbers are remembered for a while,
 * so that their late answers are not taken for mistakes.
 */
#include "rezaz/controllers/proxy_camera/proxy_camera_context_impl.h"

#include <limits>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr uint32_t kLatestAnswer = 1000;  // in frames; what has none by then will never have one
constexpr std::string_view kFlushed = "Aborted due to flush";

}  // namespace

ProxyCameraContextImpl::ProxyCameraContextImpl(ProxyCameraId camera, const ProxyStreamConfig& config,
                                               std::shared_ptr<ProxyCameraDriver> driver,
                                               std::shared_ptr<Allocator> allocator)
    : camera_id_(camera), config_(config), driver_(std::move(driver)), allocator_(std::move(allocator)) {}

ProxyCameraContextImpl::~ProxyCameraContextImpl() { Close(); }

void ProxyCameraContextImpl::Close() {
  // Happens even if the camera was never opened, so AllocateImage() must not be called after this.
  // The flag makes a second close, such as the destructor's, do nothing more.
  allocator_.reset();
  if (!std::exchange(opened_, false)) return;
  if (const Status status = driver_->Close(camera_id_); !status.ok()) {
    LOG(ERROR) << "Unable to close camera " << camera_id_ << " on remote HAL: " << status;
  }
}

Status ProxyCameraContextImpl::Open() {
  // Needs an object that a shared_ptr owns already. The weak pointer keeps the driver from
  // prolonging the context's life.
  RETURN_IF_ERROR(driver_->Open(camera_id_, weak_from_this()));
  // Set before the streams are configured, so that a camera whose configuration fails is still
  // closed.
  opened_ = true;
  return driver_->ConfigureStreams(camera_id_, config_);
}

StatusOr<std::shared_ptr<ProxyCaptureResult>> ProxyCameraContextImpl::AllocateImage(Duration timeout,
                                                                                    const CameraMetadata& settings) {
  const uint32_t frame_number = next_frame_number_++;
  ASSIGN_OR_RETURN(
      auto image,
      rezaz::AllocateImage(*allocator_, {}, {config_.image_format, kAllocIpcSharable, GetSoftwareFenceFactory()},
                           {"ProxyCameraContextImpl::AllocateImage", frame_number}));
  auto result = std::make_shared<ProxyCaptureResult>(std::move(image));
  {
    const MutexLock lock(mutex_);
    // Filed before the request goes out, because the answer may arrive before the driver's call
    // returns. The bare pointer stays valid, as the entry is gone before this method gives up its
    // own reference.
    pending_.emplace(frame_number, result.get());
  }
  const Status status = Capture(frame_number, *result, timeout, settings);
  {
    const MutexLock lock(mutex_);  // waits for an answer that still works on the result
    pending_.erase(frame_number);
  }
  if (status.ok()) return result;
  result->Signal(status);
  return StatusBuilder(status) << "frame " << frame_number;
}

Status ProxyCameraContextImpl::Capture(uint32_t frame_number, const ProxyCaptureResult& result, Duration timeout,
                                       const CameraMetadata& settings) {
  RETURN_IF_ERROR(driver_->ProcessCaptureRequest(camera_id_, frame_number, *result.image, settings));
  return Fence::WaitWithTimeout(&result, timeout);
}

// Gives the waiting result, null for a flushed frame, or an error for an unknown one. Either entry
// is used up, so a second answer for the same frame is an error.
StatusOr<ProxyCaptureResult*> ProxyCameraContextImpl::TakePending(uint32_t frame_number) {
  if (const auto frame = pending_.extract(frame_number)) return frame.mapped();
  if (flushed_.erase(frame_number) != 0) return nullptr;
  return InvalidArgumentErrorBuilder() << "Image for frame " << frame_number << " not found";
}

Status ProxyCameraContextImpl::HandleCaptureResult(uint32_t frame_number,
                                                   StatusOr<std::shared_ptr<const CameraMetadata>> metadata,
                                                   int32_t num_buffers) {
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(ProxyCaptureResult* const result, TakePending(frame_number));
  if (result == nullptr) return OkStatus();
  Status outcome;
  if (!metadata.ok()) {
    outcome = InternalErrorBuilder() << "Failed to deserialize metadata for frame " << frame_number;
  } else if (const int expected = result->image->GetNumBuffers(); num_buffers != expected) {
    outcome = InternalErrorBuilder() << "Incorrect number of buffers returned for frame " << frame_number
                                     << ". Expected: " << expected << ", received " << num_buffers;
  } else {
    result->metadata = *std::move(metadata);
  }
  // Signalled last, since the waiting caller may read the metadata at once. Failures are signalled
  // too, or the caller would wait until its timeout.
  result->Signal(outcome);
  return outcome;
}

Status ProxyCameraContextImpl::HandleError(uint32_t frame_number, std::string_view message) {
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(ProxyCaptureResult* const result, TakePending(frame_number));
  if (result == nullptr) return OkStatus();
  // While a flush runs, the limit is the largest number and nearly every error counts as an abort.
  // Afterwards it is the next frame: if that is 12, an error for frame 11 is an abort and one for
  // frame 12 a real failure.
  result->Signal(frame_number < flush_end_ ? AbortedError(kFlushed)
                                           : InternalErrorBuilder() << "Received error from remote HAL: " << message);
  return OkStatus();
}

Status ProxyCameraContextImpl::Flush() {
  {
    const MutexLock lock(mutex_);
    // At frame 1500, number 499 is forgotten and 500 is kept. The unsigned difference also holds
    // when the numbers wrap around.
    absl::erase_if(flushed_,
                   [now = next_frame_number_.load()](uint32_t flushed) { return now - flushed > kLatestAnswer; });
    LOG(INFO) << "Flushing " << pending_.size() << " pending results";
    for (const auto& [frame_number, result] : pending_) {
      flushed_.insert(frame_number);
      result->Signal(AbortedError(kFlushed));
    }
    pending_.clear();
    flush_end_ = std::numeric_limits<uint32_t>::max();
  }
  // Called without the lock, because the driver may deliver answers meanwhile and their handlers
  // take it.
  const Status status = driver_->Flush(camera_id_);
  const MutexLock lock(mutex_);
  flush_end_ = next_frame_number_;
  return status;
}

}  // namespace rezaz
