// A copy of the tablet's tuning files, to be changed or damaged. While this lives the device has a root of its own, and
// a controller that is made reads them.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "platform/android/properties.h"
#include "rezaz/api/controllers/tuning_controller.h"

namespace zeruzeve::brackenfold {
class TuningTreeSet;
}

namespace rezaz {

class TuningFiles {
 public:
  TuningFiles();
  ~TuningFiles();

  std::string PathOf(std::string_view file) const;
  void EditRearTrees(const std::function<void(zeruzeve::brackenfold::TuningTreeSet&)>& edit) const;

  // Its EEPROMs have the golden module's shading.
  std::shared_ptr<TuningController> MakeController() const;

 private:
  const std::string root_;
  const std::string previous_root_;
  platform::ScopedProperty redirect_{"vendor.camera.debug.redirect_tuning_binary", "true"};
};

}  // namespace rezaz
