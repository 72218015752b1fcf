#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "rezaz/api/controllers/saliency_controller.h"

namespace rezaz {

// Saliency by the 3A library. It allocates the output where the library does not, and signals its fence.
class ExternalSaliencyControllerProxy final : public SaliencyController {
 public:
  ExternalSaliencyControllerProxy(std::shared_ptr<SaliencyInterface> saliency, bool enable_dsp)
      : saliency_(std::move(saliency)), enable_dsp_(enable_dsp) {}

  std::string GetName() const override { return saliency_->GetName(); }
  bool IsDspEnabled() const override { return enable_dsp_; }
  SaliencyParams GetSaliencyParams(const ModuleSpec& module, int32_t batch_size) override;
  Status ConfigureForSession(const SaliencySessionConfig& config) override;
  StatusOr<std::shared_ptr<SaliencyData>> GetAsyncOutputFrame(const SaliencyControllerInput& input,
                                                              Allocator& allocator, Size size) override;
  Status CompleteSaliencyData(const SaliencyControllerInput& input, const std::shared_ptr<SaliencyData>& data) override;
  Status Flush(uint32_t camera_id) override;
  void EndSession(uint32_t camera_id) override;
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override;
  void NotifyCaptureSessionClose(const CameraId& camera) override;

 private:
  const std::shared_ptr<SaliencyInterface> saliency_;
  const bool enable_dsp_;
};

}  // namespace rezaz
