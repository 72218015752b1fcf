// Runs the phone's focus-value library, one instance of which serves all cameras. The 3A debug GUI can watch its input
// and output, and replace the input of a frame.
#pragma once

#include <memory>
#include <string>

#include "rezaz/api/controllers/debug_intercept_controller.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/software_focus_value/software_focus_value_controller.h"

namespace rezaz {

class PrebuiltSoftwareFocusValueController final : public SoftwareFocusValueController {
 public:
  explicit PrebuiltSoftwareFocusValueController(std::shared_ptr<DebugInterceptController> debug);  // may be null

  std::string GetName() const override { return "Prebuilt SWFV"; }

  // Internal when the library does not start.
  StatusOr<std::unique_ptr<SoftwareFocusValueContext>> AcquireContext(const CameraId& camera_id) override;

 private:
  std::shared_ptr<void> GetLibrary();

  const std::shared_ptr<DebugInterceptController> debug_;
  Mutex mutex_;
  std::weak_ptr<void> library_ ABSL_GUARDED_BY(mutex_);  // lives as long as some context uses it
};

}  // namespace rezaz
