// Keeps protected buffers ready, so that face authentication starts quickly: they are allocated when the display goes
// off, and given back after each session. The front end of a protected session takes its raw images from here.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "rezaz/api/controllers/buffer_management_controller.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/display_state_transition/display_state_transition_controller.h"

namespace rezaz {

class QuotaAllocator;
class RecyclingAllocator;

// Thread-safe.
class FaceAuthenticationController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kFaceAuthentication;

  FaceAuthenticationController(std::shared_ptr<DisplayStateTransitionController> display_state_controller,
                               std::shared_ptr<BufferManagementController> buffer_controller);
  ~FaceAuthenticationController() override;

  std::string GetName() const override { return "Face Authentication Controller"; }

  // The allocator that keeps buffers of this kind ready from now on. Another kind's cache is dropped.
  StatusOr<std::shared_ptr<Allocator>> InitializePreAllocator(const AllocationSpec& spec);

  // As many as the quota leaves; FailedPrecondition before the first initialisation.
  Status PreAllocateBuffers();
  void ReleasePreAllocatedBuffers();

 private:
  struct PreAllocator {
    std::shared_ptr<RecyclingAllocator> allocator;
    AllocationSpec spec;
  };

  Status WatchDisplay();

  const std::shared_ptr<DisplayStateTransitionController> display_state_controller_;
  const std::shared_ptr<BufferManagementController> buffer_controller_;
  std::shared_ptr<QuotaAllocator> quota_allocator_;

  // The display's monitor takes its own lock, then mutex_; so mutex_ is not held while the monitor is called.
  Mutex mutex_;
  std::optional<PreAllocator> pre_allocator_ ABSL_GUARDED_BY(mutex_);

  Mutex registration_mutex_;
  std::unique_ptr<StateTransitionOperationHandle> display_off_operation_ ABSL_GUARDED_BY(registration_mutex_);
};

}  // namespace rezaz
