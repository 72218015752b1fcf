#include "rezaz/controllers/external_3a/external_saliency_controller_proxy.h"

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

SaliencyParams ExternalSaliencyControllerProxy::GetSaliencyParams(const ModuleSpec& module, int32_t batch_size) {
  return saliency_->GetSaliencyParams(module, batch_size);
}

Status ExternalSaliencyControllerProxy::ConfigureForSession(const SaliencySessionConfig& config) {
  return saliency_->ConfigureForSession(config);
}

StatusOr<std::shared_ptr<SaliencyData>> ExternalSaliencyControllerProxy::GetAsyncOutputFrame(
    const SaliencyControllerInput& input, Allocator& allocator, Size size) {
  if (std::shared_ptr<SaliencyData> data = saliency_->GetAsyncOutputFrame(input, allocator, size)) return data;
  ASSIGN_OR_RETURN(std::shared_ptr<SaliencyData> data,
                   SaliencyData::Make(allocator, size, {.name = "ExternalSaliencyControllerProxy::GetAsyncOutputFrame"},
                                      /*fence_factory=*/{}, SaliencyDataSource::kSaliencyController),
                   "Failed to allocate saliency data buffer.");
  return data;
}

Status ExternalSaliencyControllerProxy::CompleteSaliencyData(const SaliencyControllerInput& input,
                                                             const std::shared_ptr<SaliencyData>& data) {
  if (data == nullptr) return InvalidArgumentError("SaliencyData is null");
  if (!data->IsSignaled()) data->Signal(saliency_->ProcessAsyncOutputFrame(input, *data));
  return OkStatus();
}

Status ExternalSaliencyControllerProxy::Flush(uint32_t camera_id) {
  saliency_->Flush(camera_id);
  return OkStatus();
}

void ExternalSaliencyControllerProxy::EndSession(uint32_t camera_id) { saliency_->EndSession(camera_id); }

void ExternalSaliencyControllerProxy::NotifyCaptureSessionOpen(const CameraId& camera, uint64_t) {
  saliency_->NotifyCaptureSessionOpen(camera.GetModuleSpec());
}

void ExternalSaliencyControllerProxy::NotifyCaptureSessionClose(const CameraId& camera) {
  saliency_->NotifyCaptureSessionClose(camera.GetModuleSpec());
}

}  // namespace rezaz
