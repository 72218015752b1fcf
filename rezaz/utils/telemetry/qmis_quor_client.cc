/*
 * Puts telemetry around QmisClient: each override runs the base method, reports a failure and
 * returns the same result. Failed register accesses go through ReportAccess(), which records an
 * error for later, while a failed DeviceEnable() also sends the recorded errors off at once.
 * Clients are made through Create(), since the constructor is private.
 */
#include "rezaz/utils/telemetry/qmis_quor_client.h"

#include <utility>

#include "platform/android/camera_quor_client.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using camera_quor::CameraQuorClient;
using camera_quor::HardwareEventType;
using camera_quor::HardwareStatus;

constexpr uint32_t kIoEntryCacheCount = 256;

}  // namespace

StatusOr<std::unique_ptr<QmisClient>> QmisQuorClient::Create(std::unique_ptr<Device> device) {
  if (device == nullptr) return InvalidArgumentError("Device is null");
  // A constructor returns nothing, so a failure in the base class comes out through this, and the
  // client is then destroyed unused.
  Status status;
  std::unique_ptr<QmisClient> client(new QmisQuorClient(std::move(device), &status));
  RETURN_IF_ERROR(status) << "QmisQuorClient creation failed";
  return client;
}

QmisQuorClient::QmisQuorClient(std::unique_ptr<Device> device, Status* status)
    : QmisClient(std::move(device), /*name=*/"", kIoEntryCacheCount, MakeSyscallInterface, status) {}

template <typename Result>
Result QmisQuorClient::ReportAccess(Result result) const {
  // Works for Status and StatusOr alike, as both have ok(); a success leaves no trace.
  if (result.ok()) return result;
  CameraQuorClient& telemetry = CameraQuorClient::GetInstance();
  telemetry.RecordCameraHardwareError(GetDeviceId());
  if (HasHardwareStatus())
    telemetry.ReportHardwareStatus(GetDeviceName(), HardwareEventType::kRegisterAccess, HardwareStatus::kAccessFailed);
  return result;
}

StatusOr<uint64_t> QmisQuorClient::RegisterRead(int32_t block, uint64_t offset) {
  // Qualified, so that it calls the base method and not this override again.
  return ReportAccess(QmisClient::RegisterRead(block, offset));
}

StatusOr<uint64_t> QmisQuorClient::RegisterRead(int32_t block, const RegisterDescriptor& reg) {
  return ReportAccess(QmisClient::RegisterRead(block, reg));
}

Status QmisQuorClient::RegisterWrite(int32_t block, uint64_t offset, uint64_t value) {
  return ReportAccess(QmisClient::RegisterWrite(block, offset, value));
}

Status QmisQuorClient::RegisterWrite(int32_t block, const RegisterDescriptor& reg, uint64_t value) {
  return ReportAccess(QmisClient::RegisterWrite(block, reg, value));
}

Status QmisQuorClient::DeviceEnable() {
  Status status = QmisClient::DeviceEnable();
  CameraQuorClient& telemetry = CameraQuorClient::GetInstance();
  if (!status.ok()) {
    telemetry.RecordCameraHardwareError(GetDeviceId());
    // Also sends the errors that earlier register accesses have recorded.
    telemetry.ReportAllCameraErrorAtoms();
    // A kI2c device that fails sends kEnableFailed here and kEnabled below, a kBlock device just
    // kEnableFailed.
    if (HasHardwareStatus())
      telemetry.ReportHardwareStatus(GetDeviceName(), HardwareEventType::kDeviceEnable, HardwareStatus::kEnableFailed);
  }
  // Counts every attempt, the failed ones too.
  if (GetDeviceType() == QmisDeviceType::kI2c)
    telemetry.ReportHardwareStatus(GetDeviceName(), HardwareEventType::kDeviceEnable, HardwareStatus::kEnabled);
  return status;
}

// Failures of other device types are still recorded as errors, but without a hardware status.
bool QmisQuorClient::HasHardwareStatus() const {
  const QmisDeviceType type = GetDeviceType();
  return type == QmisDeviceType::kI2c || type == QmisDeviceType::kBlock;
}

}  // namespace rezaz
