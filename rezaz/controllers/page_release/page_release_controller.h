// Keeps the heap from giving unused pages back to the system while somebody holds a PauseHandle. When one of several
// handles goes, the pages that are free at that moment are given back at once.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <thread>
#include <utility>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class ExternalTaskController;

// Its calls to the heap are slow, so they run in the background, in the order of the pauses and resumes. Thread-safe.
class PageReleaseController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kPageRelease;

  class PauseHandle {
   public:
    explicit PauseHandle(std::shared_ptr<PageReleaseController> controller) : controller_(std::move(controller)) {
      controller_->Pause(this);
    }
    ~PauseHandle() { controller_->Resume(this); }
    PauseHandle(const PauseHandle&) = delete;
    PauseHandle& operator=(const PauseHandle&) = delete;

   private:
    const std::shared_ptr<PageReleaseController> controller_;
  };

  // Works on the controller's task pool or, without one, on short-lived threads of its own.
  explicit PageReleaseController(std::shared_ptr<ExternalTaskController> task_controller, bool pausing_enabled = true,
                                 bool wait_for_completion = false);
  ~PageReleaseController() override;

  std::string GetName() const override { return "PageReleaseController"; }

  // A handle is known by its address and never read.
  void Pause(const PauseHandle* handle) { Enqueue(handle, /*pause=*/true); }
  void Resume(const PauseHandle* handle) { Enqueue(handle, /*pause=*/false); }

 private:
  class Work;

  void Enqueue(const PauseHandle* handle, bool pause);

  const std::shared_ptr<ExternalTaskController> task_controller_;
  const bool pausing_enabled_;
  const bool wait_for_completion_;
  // Shared with the tasks, which must not own the controller: the last of them would destroy the pool that runs it.
  const std::shared_ptr<Work> work_;
  Mutex thread_mutex_;
  std::thread thread_ ABSL_GUARDED_BY(thread_mutex_);
};

}  // namespace rezaz
