#include "rezaz/core/video_esp/video_esp_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/node_utils/total_sensitivity.h"

namespace rezaz {
namespace {

constexpr Property<bool> kAskEncoder{"vendor.camera.debug.enable_video_sw_denoise_eco", true,
                                     "a video is enhanced only while its encoder reports"};

}  // namespace

StatusOr<std::shared_ptr<VideoEspNode>> VideoEspNode::Make(std::string_view name, const DeviceContext& device_context,
                                                           const VideoEspNodeSpec& spec) {
  const PerfTrace trace(0, "VideoEspNode::Make");
  ASSIGN_OR_RETURN(auto eco, device_context.GetController<EcoController>());
  ASSIGN_OR_RETURN(auto esp, device_context.GetController<VideoEspController>());
  return std::make_shared<VideoEspNode>(name, std::move(eco), std::move(esp), spec);
}

VideoEspNode::VideoEspNode(std::string_view name, std::shared_ptr<EcoController> eco,
                           std::shared_ptr<VideoEspController> esp, const VideoEspNodeSpec& spec)
    : Node(name), spec_(spec), eco_(std::move(eco)), esp_(std::move(esp)), asks_encoder_(kAskEncoder.Get()) {
  AddInputGroup({&request_, &dpm_mode_, &image_input_, &metadata_}, {&image_output_});
}

// Both are missing in good runs: without the encoder's service, and for a size that has no model.
Status VideoEspNode::StartImpl() {
  if (asks_encoder_) {
    auto eco = eco_->CreateContext({.camera = spec_.camera_id, .input_size = spec_.stream_size});
    if (!eco.ok()) LOG(INFO) << "Failed to acquire eco context: " << eco.status();
    eco_context_ = std::move(eco).value_or(nullptr);
  }
  auto esp = esp_->GetContext(spec_.stream_size, spec_.context_camera_id);
  if (!esp.ok()) LOG(INFO) << "Failed to acquire video esp context: " << esp.status();
  esp_context_ = std::move(esp).value_or(nullptr);
  return OkStatus();
}

Status VideoEspNode::StopImpl() {
  eco_context_.reset();
  esp_context_.reset();
  power_mode_.Reset();
  return OkStatus();
}

bool VideoEspNode::ShouldEnhance() {
  const PowerMode mode = power_mode_.mode();
  if (esp_context_ == nullptr || mode == PowerMode::kLowPowerUltra || mode == PowerMode::kLowPowerExtreme) return false;
  if (eco_context_ == nullptr) return true;
  const StatusOr<EcoSessionData> encoder = eco_context_->Process(spec_.camera_id);
  return encoder.ok() && encoder->eco_active;
}

Status VideoEspNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  const std::shared_ptr<Image> image = run.GetShared(image_input_);
  const SharedMetadataSource* const result = run.Get(metadata_);
  if (request == nullptr || image == nullptr || result == nullptr) return run.Finish();
  if (ShouldEnhance()) {
    const Status status = esp_context_->Process({.frame_number = request->request_id(),
                                                 .image = image,
                                                 .camera_id = spec_.camera_id.GetVorivuCameraHalIdDeprecated(),
                                                 .total_gain = GetTotalSensitivity(result->GetMetadata().get())});
    if (!status.ok()) {
      LOG_EVERY_N_SEC(ERROR, 1) << "Video ESP failed to process frame " << run.frame_number() << ": " << status;
    }
  }
  run.Forward(image_output_, *run.GetFrame(image_input_));
  return run.Finish();
}

}  // namespace rezaz
