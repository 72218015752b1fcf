#include "platform/android/camera_quor_client.h"

#include <fmt/format.h>

#include <utility>

#include "platform/android/log.h"

namespace camera_quor {
namespace {

constexpr size_t kKeptStatusReports = 256;

void LogSoftwareErrors(int32_t camera_id, const std::map<CameraStage, uint32_t>& counts) {
  std::string text;
  for (const auto& [stage, count] : counts) text += fmt::format(" {} in stage {};", count, static_cast<int32_t>(stage));
  LOG(WARNING) << "Errors of camera " << camera_id << ":" << text;
}

}  // namespace

CameraQuorClient& CameraQuorClient::GetInstance() {
  static auto& client = *new CameraQuorClient;  // aborters report to it while the process ends
  return client;
}

void CameraQuorClient::RecordCameraStage(int32_t /*camera_id*/, CameraStage stage) {
  platform::MutexLock lock(mutex_);
  stage_ = stage;
}

CameraStage CameraQuorClient::GetCameraStage() const {
  platform::MutexLock lock(mutex_);
  return stage_;
}

void CameraQuorClient::RecordCameraSoftwareError(int32_t camera_id, CameraStage stage) {
  platform::MutexLock lock(mutex_);
  ++software_errors_[camera_id][stage];
}

void CameraQuorClient::RecordCameraHardwareError(int32_t device_id) {
  platform::MutexLock lock(mutex_);
  ++hardware_errors_[device_id];
}

void CameraQuorClient::ReportCameraErrorAtom(int32_t camera_id) {
  decltype(software_errors_)::node_type errors;
  {
    platform::MutexLock lock(mutex_);
    errors = software_errors_.extract(camera_id);
  }
  if (errors) LogSoftwareErrors(camera_id, errors.mapped());
}

void CameraQuorClient::ReportAllCameraErrorAtoms() {
  decltype(software_errors_) software_errors;
  decltype(hardware_errors_) hardware_errors;
  {
    platform::MutexLock lock(mutex_);
    software_errors.swap(software_errors_);
    hardware_errors.swap(hardware_errors_);
  }
  for (const auto& [camera_id, counts] : software_errors) LogSoftwareErrors(camera_id, counts);
  for (const auto& [device_id, count] : hardware_errors)
    LOG(WARNING) << "Errors of device " << device_id << ": " << count;
}

void CameraQuorClient::ReportHardwareStatus(std::string_view device, HardwareEventType event, HardwareStatus status) {
  platform::MutexLock lock(mutex_);
  if (hardware_status_reports_.size() == kKeptStatusReports) {
    hardware_status_reports_.erase(hardware_status_reports_.begin());
  }
  hardware_status_reports_.push_back({std::string(device), event, status});
}

std::vector<HardwareStatusReport> CameraQuorClient::TakeHardwareStatusReports() {
  platform::MutexLock lock(mutex_);
  return std::exchange(hardware_status_reports_, {});
}

}  // namespace camera_quor
