/*
 * Serves image processing over binder. createSession converts the configuration, counts the live
 * sessions under the lock and wraps a new coordinator session for the client. process and
 * processAsync both run through ProcessImages, which converts the buffers and hands them to the
 * session under the session's own lock; asynchronous calls also get a fence for the output. Errors
 * travel inside as Status, are logged with their text and leave as a bare exception code.
 */
#include "rezaz/services/image_processing_hal/image_processing_hal.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/qmis_fence.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/services/image_processing_hal/conversion/to_rezaz_image_processing_coordinator.h"
#include "rezaz/services/image_processing_hal/conversion/to_rezaz_session_config.h"

namespace rezaz {
namespace {

using aidl::android::hardware::common::NativeHandle;
using ndk::ScopedAStatus;
namespace imageprocessing = aidl::com::vorivu::android::imageprocessing;

// Bounds only the wait in ExportFence, which runs while the session's mutex is held.
constexpr Duration kCompletionLimit = Milliseconds(100);
constexpr size_t kMaxSessions = 4;  // of all clients

// The text of the status stays here.
ScopedAStatus StatusToBinderException(const Status& status) {
  // Codes without a case of their own, such as those of a full service or a closed session, end as
  // EX_SERVICE_SPECIFIC.
  switch (status.code()) {
    case StatusCode::kOk: return ScopedAStatus::ok();
    case StatusCode::kInvalidArgument: return ScopedAStatus::fromExceptionCode(EX_ILLEGAL_ARGUMENT);
    case StatusCode::kUnimplemented: return ScopedAStatus::fromExceptionCode(EX_UNSUPPORTED_OPERATION);
    default: return ScopedAStatus::fromExceptionCode(EX_SERVICE_SPECIFIC);
  }
}

// What the client can wait for. Without a kernel fence there is nothing, so the image is waited for here.
StatusOr<NativeHandle> ExportFence(const Image& image) {
  NativeHandle exported;
  const Fence* const fence = image.GetFence();
  // The type is asked first because the static_cast below checks nothing.
  if (fence == nullptr || !fence->IsQmisFence()) {
    RETURN_IF_ERROR(Fence::WaitWithTimeout(&image, Stretched(kCompletionLimit)));
    return exported;
  }
  const int fd = static_cast<const QmisFence*>(fence)->GetFd();
  if (fd < 0) return InvalidArgumentErrorBuilder() << "QmisFence has an invalid file descriptor: " << fd;
  // The client gets a duplicate with an owner of its own, so the fence keeps its descriptor.
  if (exported.fds.emplace_back(dup(fd)).get() < 0) {
    return InternalErrorBuilder() << "Failed to dup fence fd: " << std::strerror(errno);
  }
  return exported;
}

}  // namespace

ImageProcessingHal::ImageProcessingHal(std::shared_ptr<ImageProcessingCoordinator> coordinator)
    : coordinator_(std::move(coordinator)) {}

ScopedAStatus ImageProcessingHal::getCapabilities(imageprocessing::hal::ImageProcessingCapabilities* capabilities) {
  LOG(INFO) << "No image processing capabilities implemented.";
  *capabilities = {};
  return ScopedAStatus::ok();
}

ScopedAStatus ImageProcessingHal::createSession(
    const imageprocessing::common::sessionconfig::SessionConfig& config,
    std::shared_ptr<imageprocessing::hal::IImageProcessingHalSession>* session) {
  // The lambda lets the macros return a Status, while the method itself must answer with a
  // ScopedAStatus.
  const auto create = [&]() -> StatusOr<std::shared_ptr<ImageProcessingCoordinatorSession>> {
    ASSIGN_OR_RETURN(const SingleFrameProcessingConfig converted, ToRezazSessionConfig(config));
    // Held from the count to push_back: with three sessions live, two clients at once can't both
    // take the fourth place.
    const MutexLock lock(mutex_);
    // The list holds weak pointers, so it keeps no session alive; those closed or left by vanished
    // clients drop out here and free their places.
    std::erase_if(sessions_, [](const auto& session) { return session.expired(); });
    if (sessions_.size() >= kMaxSessions) return ResourceExhaustedError("The service has no session left");
    ASSIGN_OR_RETURN(auto created, coordinator_->CreateSession(converted));
    sessions_.push_back(created);
    return created;
  };
  auto created = create();
  if (!created.ok()) {
    LOG_EVERY_N_SEC(ERROR, 5) << "Failed to create ImageProcessingCoordinatorSession: " << created.status();
    return StatusToBinderException(created.status());
  }
  *session = make<ImageProcessingHalSession>(*std::move(created));
  return ScopedAStatus::ok();
}

ImageProcessingHalSession::ImageProcessingHalSession(std::shared_ptr<ImageProcessingCoordinatorSession> session)
    : session_(std::move(session)) {}

ScopedAStatus ImageProcessingHalSession::process(const ProcessRequest& request, ProcessResponse* response) {
  const Status status = ProcessImages(request, *response, /*async=*/false);
  if (!status.ok()) LOG_EVERY_N_SEC(ERROR, 5) << "Sync process failed: " << status;
  return StatusToBinderException(status);
}

ScopedAStatus ImageProcessingHalSession::processAsync(const ProcessRequest& request, ProcessResponse* response) {
  const Status status = ProcessImages(request, *response, /*async=*/true);
  if (!status.ok()) LOG_EVERY_N_SEC(ERROR, 5) << "Async process failed: " << status;
  return StatusToBinderException(status);
}

ScopedAStatus ImageProcessingHalSession::close() {
  std::shared_ptr<ImageProcessingCoordinatorSession> closed;  // ends outside the lock
  // Locals end in reverse order: the lock goes first, then closed, which may be the last owner. A
  // second close swaps null with null and succeeds.
  const MutexLock lock(mutex_);
  closed.swap(session_);
  return ScopedAStatus::ok();
}

Status ImageProcessingHalSession::ProcessImages(const ProcessRequest& request, ProcessResponse& response, bool async) {
  // Converted before the lock, so malformed calls are refused without waiting for a running one.
  ASSIGN_OR_RETURN(const auto requests, ToRezazSingleFrameRequests(request.singleFrameRequests));
  ASSIGN_OR_RETURN(const auto responses, ToRezazSingleFrameResponses(response.singleFrameResponse));
  const MutexLock lock(mutex_);
  if (session_ == nullptr) return FailedPreconditionError("Session uninitialized or closed.");
  if (!async) return session_->Process(requests, responses);

  RETURN_IF_ERROR(session_->ProcessAsync(requests, responses));
  // Runs over the converted responses, so further entries of the client keep the fence they came
  // with.
  for (size_t i = 0; i < responses.size(); ++i) {
    ASSIGN_OR_RETURN(response.singleFrameResponse[i].fence, ExportFence(*responses[i].images.front()));
  }
  return OkStatus();
}

}  // namespace rezaz
