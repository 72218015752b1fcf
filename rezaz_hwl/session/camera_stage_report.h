// Tells telemetry that a camera goes through a stage of its life, and how that ended.
#pragma once

#include <cstdint>

#include "platform/android/camera_quor_client.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// `run` answers 0 or an error, which is passed on.
template <typename Run>
status_t ReportCameraStage(uint32_t camera_id, camera_quor::CameraStage stage, const Run& run) {
  auto& telemetry = camera_quor::CameraQuorClient::GetInstance();
  telemetry.RecordCameraStage(camera_id, stage);
  const status_t status = run();
  if (status != OK) telemetry.RecordCameraSoftwareError(camera_id, stage);
  telemetry.ReportCameraErrorAtom(camera_id);
  return status;
}

}  // namespace rezaz
