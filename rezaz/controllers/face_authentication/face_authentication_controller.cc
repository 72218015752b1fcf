/*
 * Fills a recycling cache with buffers of one kind before they are needed. InitializePreAllocator
 * sets up the cache and has WatchDisplay register a callback, which calls PreAllocateBuffers when
 * the display goes from on to off. All caches draw on one quota made in the constructor, so
 * buffers of an earlier kind that are still in use count against a new one.
 */
#include "rezaz/controllers/face_authentication/face_authentication_controller.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/secure_operation/secure_operation_utils.h"
#include "rezaz/memory/quota_allocator.h"
#include "rezaz/memory/recycling_allocator.h"

namespace rezaz {
namespace {

constexpr char kOperationName[] = "FaceAuthPreAllocation";

}  // namespace

FaceAuthenticationController::FaceAuthenticationController(
    std::shared_ptr<DisplayStateTransitionController> display_state_controller,
    std::shared_ptr<BufferManagementController> buffer_controller)
    : display_state_controller_(std::move(display_state_controller)), buffer_controller_(std::move(buffer_controller)) {
  CHECK(display_state_controller_) << "DisplayStateTransitionController is nullptr";
  CHECK(buffer_controller_) << "BufferManagementController is nullptr";
  // At least one buffer, even if the setting is 0 or less. This quota is fixed for the
  // controller's life, while the cache's own limit is read again for each new kind and the fill's
  // target at each fill.
  auto quota_allocator = QuotaAllocator::Create("pre-allocator-quota", buffer_controller_->GetBufferAllocator(),
                                                ItemQuota{std::max(GetFaceAuthMaxInflightBuffers(), 1)});
  CHECK(quota_allocator.ok()) << "Failed to create quota-allocator";
  quota_allocator_ = *std::move(quota_allocator);
}

FaceAuthenticationController::~FaceAuthenticationController() {
  // The callback holds a bare this, so the registration is dropped while the members it uses still
  // exist.
  const MutexLock lock(registration_mutex_);
  display_off_operation_.reset();
}

StatusOr<std::shared_ptr<Allocator>> FaceAuthenticationController::InitializePreAllocator(const AllocationSpec& spec) {
  std::shared_ptr<RecyclingAllocator> allocator;
  {
    // Declared before the lock because locals end in reverse order: the lock goes first, then the
    // old cache.
    std::optional<PreAllocator> replaced;  // its buffers are freed outside the lock
    const MutexLock lock(mutex_);
    if (pre_allocator_ && pre_allocator_->spec == spec) return std::shared_ptr<Allocator>(pre_allocator_->allocator);
    // A failure returns before the exchange below, so the former cache stays in place.
    ASSIGN_OR_RETURN(allocator,
                     RecyclingAllocator::Create("pre_allocator", quota_allocator_,
                                                ItemQuota{std::max(GetFaceAuthMaxInflightBuffers(), 1)}),
                     "Failed to created  pre_allocator");
    replaced = std::exchange(pre_allocator_, PreAllocator{allocator, spec});
  }
  RETURN_IF_ERROR(WatchDisplay()) << "Failed to set display off operation";
  return std::shared_ptr<Allocator>(std::move(allocator));
}

Status FaceAuthenticationController::WatchDisplay() {
  const MutexLock lock(registration_mutex_);
  // One registration serves all later kinds, because the callback looks up the current cache when
  // it runs.
  if (display_off_operation_ != nullptr) return OkStatus();
  const auto fill = [this](DisplayState) {
    const Status status = PreAllocateBuffers();
    if (status.ok()) LOG(INFO) << kOperationName << " Finished";
    return status;
  };
  ASSIGN_OR_RETURN(display_off_operation_, display_state_controller_->AddStateTransitionOperation(
                                               kOperationName, kDisplayOnStates, kDisplayOffStates, fill,
                                               /*immediate_states=*/0));
  return OkStatus();
}

Status FaceAuthenticationController::PreAllocateBuffers() {
  const MutexLock lock(mutex_);
  if (!pre_allocator_) return FailedPreconditionError("PreAllocator has not been initialized.");
  const RecyclingAllocator::Stats held = pre_allocator_->allocator->GetStats();
  // Buffers in use count as well as cached ones. With a limit of 5, 3 cached and 1 in use, the
  // loop starts at 4 and adds a single buffer; a second fill adds none.
  for (int32_t i = held.currently_cached_items + held.currently_allocated_items; i < GetFaceAuthMaxInflightBuffers();
       ++i) {
    const Status status = pre_allocator_->allocator->AddToCache(pre_allocator_->spec,
                                                                {"FaceAuthenticationController::PreAllocateBuffers"});
    if (status.code() == StatusCode::kResourceExhausted) break;  // buffers of another kind are still in use
    // Buffers added before the error stay in the cache, and the next call goes on from there.
    RETURN_IF_ERROR(status);
  }
  return OkStatus();
}

void FaceAuthenticationController::ReleasePreAllocatedBuffers() {
  const MutexLock lock(mutex_);
  // Empties the cache but keeps the allocator, so the next fill needs no new initialisation.
  if (pre_allocator_) pre_allocator_->allocator->Flush();
}

}  // namespace rezaz
