// The process-wide telemetry client, to which the camera reports its stages and its errors.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/thread/mutex.h"

namespace camera_quor {

enum class CameraStage : int32_t {
  kUnknown = 0,
  kCreateProvider = 1,
  kCreateSession = 2,
  kBuildPipelines = 3,
  kSubmitRequest = 4,
  kDestroyPipelines = 5,
};

enum class HardwareEventType : int32_t { kRegisterAccess = 0, kDeviceEnable = 1 };
enum class HardwareStatus : int32_t { kEnabled = 1, kEnableFailed = 2, kAccessFailed = 3 };

struct HardwareStatusReport {
  std::string device;
  HardwareEventType event;
  HardwareStatus status;
};

// No operation fails; all may come from any thread.
class CameraQuorClient {
 public:
  static CameraQuorClient& GetInstance();

  void RecordCameraStage(int32_t camera_id, CameraStage stage);
  // The stage recorded last, of any camera.
  CameraStage GetCameraStage() const;

  void RecordCameraSoftwareError(int32_t camera_id, CameraStage stage);
  void RecordCameraHardwareError(int32_t device_id);

  // Logs the camera's error counts in one warning and clears them; silent without errors.
  void ReportCameraErrorAtom(int32_t camera_id);
  // The same for every camera and device.
  void ReportAllCameraErrorAtoms();

  void ReportHardwareStatus(std::string_view device, HardwareEventType event, HardwareStatus status);
  // For tests: the newest 256 reports since the last call.
  std::vector<HardwareStatusReport> TakeHardwareStatusReports();

 private:
  mutable platform::Mutex mutex_;
  CameraStage stage_ ABSL_GUARDED_BY(mutex_) = CameraStage::kUnknown;
  std::map<int32_t, std::map<CameraStage, uint32_t>> software_errors_ ABSL_GUARDED_BY(mutex_);  // by camera
  std::map<int32_t, uint32_t> hardware_errors_ ABSL_GUARDED_BY(mutex_);                         // by device
  std::vector<HardwareStatusReport> hardware_status_reports_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace camera_quor
