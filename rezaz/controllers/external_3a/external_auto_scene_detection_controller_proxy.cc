#include "rezaz/controllers/external_3a/external_auto_scene_detection_controller_proxy.h"

#include <functional>
#include <utility>

#include "rezaz/controllers/z3a_parser/z3a_parser_controller.h"

namespace rezaz {
namespace {

class ExternalAutoSceneDetectionContext final : public AutoSceneDetectionContext {
 public:
  ExternalAutoSceneDetectionContext(AsdInterface& external_interface, std::unique_ptr<AsdInputParser> parser,
                                    const AsdConfigData& config)
      : external_interface_(external_interface), parser_(std::move(parser)), config_(config) {}
  ~ExternalAutoSceneDetectionContext() override { external_interface_.ReleaseCamera(config_.camera_id); }

  Status ParseInputs(AsdControllerInput& input) override {
    return parser_ != nullptr ? parser_->Parse(input, config_, last_scene_value_) : OkStatus();
  }

  StatusOr<AsdResult> Process(const AsdControllerInput& input, ResultMetadata metadata,
                              const NodePerformanceAnalyzer& performance) override {
    if (input.camera_id != config_.camera_id) {
      return InvalidArgumentErrorBuilder()
             << "ExternalAutoSceneDetectionContext Camera ID: " << config_.camera_id
             << ": Physical camera ID does not match processing context: Unable to complete Process";
    }
    const auto timer = TimeStep(performance, input.frame_number, "asd-process");
    StatusOr<std::vector<AsdResult>> output = external_interface_.Process(input, metadata);
    RETURN_IF_ERROR(output.status());
    CHECK(!output->empty());
    last_scene_value_ = output->back().scene_value;
    return std::move(output->front());
  }

  Status Flush() override {
    external_interface_.Flush(config_.camera_id);
    return OkStatus();
  }

 private:
  AsdInterface& external_interface_;
  const std::unique_ptr<AsdInputParser> parser_;  // may be null
  const AsdConfigData config_;
  uint32_t last_scene_value_ = 1;
};

}  // namespace

ExternalAutoSceneDetectionControllerProxy::ExternalAutoSceneDetectionControllerProxy(
    std::shared_ptr<CoordinatorInterface> coordinator_interface, std::shared_ptr<Z3aParserController> parser_controller,
    const std::vector<uint32_t>& cameras, bool)
    : coordinator_interface_(std::move(coordinator_interface)),
      instances_("GetASDInstance", std::bind_front(&CoordinatorInterface::CreateAsdInstance, coordinator_interface_)),
      parser_controller_(std::move(parser_controller)) {
  CHECK(coordinator_interface_ != nullptr);
  for (const Status& status : instances_.CreateAll(cameras))
    LOG(ERROR) << "Failed to create new ASD interface: " << status;
}

StatusOr<std::unique_ptr<AutoSceneDetectionContext>> ExternalAutoSceneDetectionControllerProxy::ConfigureForSession(
    const ControllerRequirements& requirements, const AsdConfigData& config) {
  ASSIGN_OR_RETURN(const uint32_t camera_id,
                   GetSessionCamera("ExternalAutoSceneDetectionControllerProxy", requirements, config.camera_id));
  ASSIGN_OR_RETURN(AsdInterface* const instance, instances_.Configure(camera_id, config));
  return std::make_unique<ExternalAutoSceneDetectionContext>(*instance, parser_controller_->CreateAsdInputParser(),
                                                             config);
}

bool ExternalAutoSceneDetectionControllerProxy::AsdCapabilityQuery() const {
  return coordinator_interface_->AsdCapabilityQuery();
}

void ExternalAutoSceneDetectionControllerProxy::NotifyCaptureSessionOpen(const CameraId& camera, uint64_t) {
  LOG(INFO) << "ExternalAutoSceneDetectionControllerProxy::NotifyCaptureSessionOpen called for camera: "
            << camera.GetModuleSpec();
}

void ExternalAutoSceneDetectionControllerProxy::NotifyCaptureSessionClose(const CameraId& camera) {
  LOG(INFO) << "ExternalAutoSceneDetectionControllerProxy::NotifyCaptureSessionClose called for camera: "
            << camera.GetModuleSpec();
}

}  // namespace rezaz
