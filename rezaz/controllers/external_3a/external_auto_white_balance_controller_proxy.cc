#include "rezaz/controllers/external_3a/external_auto_white_balance_controller_proxy.h"

#include <filesystem>
#include <functional>
#include <utility>

#include "rezaz/api/util/file.h"
#include "rezaz/controllers/awb/auto_white_balance_calibration_data_parser.h"

namespace rezaz {
namespace {

constexpr std::string_view kProxyName = "ExternalAutoWhiteBalanceControllerProxy";

// Empty on a device that has neither file, as one without a flash.
StatusOr<LedFlashWbCalibration> ReadFlashCalibration() {
  constexpr char kProtoFile[] = "/mnt/vendor/persist/camera/LED_AWB_Cal.binary_pb";
  constexpr char kTextFile[] = "/mnt/vendor/persist/camera/LED_AWB_Cal.cal";
  std::error_code error;
  const auto is_absent = [&](const char* path) { return !std::filesystem::exists(DevicePath(path), error) && !error; };
  if (is_absent(kProtoFile) && is_absent(kTextFile)) return LedFlashWbCalibration();
  auto table = ParseLedAwbCalibrationProto(kProtoFile);
  if (table.ok()) return table;
  return ParseLedAwbCalibrationText(kTextFile);
}

class ExternalAutoWhiteBalanceContext final : public AutoWhiteBalanceContext {
 public:
  ExternalAutoWhiteBalanceContext(AwbInterface& external_interface, uint32_t camera_id)
      : external_interface_(external_interface), camera_id_(camera_id) {}
  ~ExternalAutoWhiteBalanceContext() override { external_interface_.ReleaseCamera(camera_id_); }

  StatusOr<std::vector<AwbControllerResult>> Process(const AwbControllerInput& input, ResultMetadata metadata,
                                                     const NodePerformanceAnalyzer& performance) override {
    if (input.camera_id != camera_id_) {
      return InvalidArgumentError(
          "ExternalAutoWhiteBalanceContext [ExternalAutoWhiteBalanceContext]"
          ": Physical camera ID does not match context: Unable to complete Process");
    }
    const auto timer = TimeStep(performance, input.frame_number, "awb-process");
    auto results = external_interface_.Process(input, metadata);
    // The parser gets them from the results, by way of the node.
    if (!results.ok() || results->empty()) LOG(WARNING) << "Frame output not ok. Parsing parameters not being updated";
    return results;
  }

  Status Flush() override {
    external_interface_.Flush(camera_id_);
    return OkStatus();
  }

 private:
  AwbInterface& external_interface_;
  const uint32_t camera_id_;
};

}  // namespace

ExternalAutoWhiteBalanceControllerProxy::ExternalAutoWhiteBalanceControllerProxy(
    std::shared_ptr<CoordinatorInterface> coordinator_interface, std::shared_ptr<Z3aParserController>,
    const std::vector<uint32_t>& cameras)
    : coordinator_interface_(std::move(coordinator_interface)),
      instances_("GetAWBInstance", std::bind_front(&CoordinatorInterface::CreateAwbInstance, coordinator_interface_)) {
  CHECK(coordinator_interface_ != nullptr);
  StatusOr<LedFlashWbCalibration> calibration = ReadFlashCalibration();
  if (!calibration.ok()) {
    LOG(ERROR) << kProxyName << " [" << GetName() << "]"
               << " Failed to parse AWB flash calibration data, status: " << calibration.status();
    return;
  }
  flash_calibration_ = *std::move(calibration);
  for (const Status& status : instances_.CreateAll(cameras))
    LOG(ERROR) << "Failed to create new AWB interface: " << status;
}

AwbCharacteristics ExternalAutoWhiteBalanceControllerProxy::GetDefaultStatsConfig(const ModuleSpec& module) {
  return coordinator_interface_->GetAwbCharacteristics(module);
}

StatsWindowParams ExternalAutoWhiteBalanceControllerProxy::GetAwbParams(const ModuleSpec& module, int32_t batch_size) {
  return coordinator_interface_->GetAwbParams(module, batch_size);
}

StatusOr<std::unique_ptr<AutoWhiteBalanceContext>> ExternalAutoWhiteBalanceControllerProxy::ConfigureForSession(
    const ControllerRequirements& requirements, const AwbRequirements& config) {
  ASSIGN_OR_RETURN(const uint32_t camera_id, GetSessionCamera(kProxyName, requirements, config.camera_id));
  ASSIGN_OR_RETURN(AwbInterface* const instance, instances_.Configure(camera_id, config));
  return std::make_unique<ExternalAutoWhiteBalanceContext>(*instance, camera_id);
}

void ExternalAutoWhiteBalanceControllerProxy::NotifyCaptureSessionOpen(const CameraId& camera, uint64_t) {
  LOG(INFO) << "ExternalAutoWhiteBalanceControllerProxy::NotifyCaptureSessionOpen called for camera: "
            << camera.GetModuleSpec();
}

void ExternalAutoWhiteBalanceControllerProxy::NotifyCaptureSessionClose(const CameraId& camera) {
  LOG(INFO) << "ExternalAutoWhiteBalanceControllerProxy::NotifyCaptureSessionClose called for camera: "
            << camera.GetModuleSpec();
}

Status ExternalAutoWhiteBalanceControllerProxy::AwbAuxiliaryOperation(
    const std::map<ModuleSpec, std::vector<WhiteBalanceCalibration>>& calibration) {
  return coordinator_interface_->AwbAuxiliaryOperation(calibration);
}

}  // namespace rezaz
