// Keeps the heap from giving unused pages back to the system while somebody holds a PauseHandle.
#pragma once

#include <memory>
#include <utility>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"

namespace rezaz {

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

  // A handle is known by its address and never read.
  virtual void Pause(const PauseHandle* handle) = 0;
  virtual void Resume(const PauseHandle* handle) = 0;
};

}  // namespace rezaz
