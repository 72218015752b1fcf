#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "rezaz/api/controllers/flicker_processing_controller.h"

namespace rezaz {

// Flicker detection by the 3A library.
class ExternalFlickerProcessingControllerProxy final : public FlickerProcessingController {
 public:
  explicit ExternalFlickerProcessingControllerProxy(std::shared_ptr<FlickerInterface> flicker)
      : flicker_(std::move(flicker)) {}

  std::string GetName() const override { return flicker_->GetName(); }

  Status Start(uint32_t camera_id, uint32_t camera_position) override {
    return flicker_->Start(camera_id, camera_position);
  }

  StatusOr<std::shared_ptr<FlickerDetectionResult>> Process(const FlickerProcessingInput& input) override {
    return flicker_->Process(input);
  }

  Status Stop(uint32_t camera_id) override {
    flicker_->Stop(camera_id);
    return OkStatus();
  }

  Status Flush(uint32_t camera_id) override {
    flicker_->Flush(camera_id);
    return OkStatus();
  }

 private:
  const std::shared_ptr<FlickerInterface> flicker_;
};

}  // namespace rezaz
