// Checks the streams that an application asks for against what a camera publishes. Every refusal is logged with its
// reason. The device asks before a camera is opened, the session when it is configured.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <vector>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// The characteristics of a camera and of its physical cameras, which are not owned.
struct CameraDescription {
  uint32_t camera_id = 0;
  const CameraMetadata* characteristics = nullptr;  // never null
  std::map<uint32_t, const CameraMetadata*> physical_characteristics;

  // Null for a camera that is neither.
  const CameraMetadata* Find(uint32_t id) const;
};

// From a device manager or a session manager.
template <typename Manager>
CameraDescription DescribeCamera(uint32_t camera_id, const CameraMetadata* characteristics, const Manager& manager) {
  CHECK(characteristics != nullptr);
  CameraDescription camera = {camera_id, characteristics, {}};
  for (const uint32_t id : manager.GetPhysicalCameraIds()) {
    camera.physical_characteristics[id] = manager.GetPhysicalCameraCharacteristics(id);
  }
  return camera;
}

bool HasProtectedStream(std::span<const zch::Stream> streams);

// The default use case always passes. Logs nothing.
bool ValidateStreamUseCase(const zch::Stream& stream, const CameraMetadata& characteristics);

// Every mode but the normal one needs the high-speed capability.
bool ValidateStreamConfigurationMode(zch::StreamConfigurationMode mode, const CameraMetadata& characteristics);

// What applications are promised: each stream is published, and no camera gets more streams of a kind than it allows.
bool ValidateStreamCombination(const zch::StreamConfiguration& config, const CameraDescription& camera,
                               bool is_logical_camera);

// What a pipeline accepts: each stream has an id of its own and is published, if only for restricted use.
bool ValidateStreams(std::span<const zch::Stream> streams, const CameraDescription& camera);

// A logical front camera that is not one of a foldable phone streams either as a whole or from one physical camera.
// That of a foldable phone always passes, with a warning when a stream's module is out of use in `device_state`.
bool ValidateLogicalFrontCamera(std::span<const zch::Stream> streams, bool has_inner_or_outer_front,
                                uint64_t device_state, const std::map<uint32_t, CameraPosition>& positions);

// The same, asking for the positions first.
bool ValidateLogicalFrontCamera(std::span<const zch::Stream> streams, const std::vector<uint32_t>& physical_camera_ids,
                                const std::function<StatusOr<CameraPosition>(uint32_t)>& get_position,
                                uint64_t device_state);

}  // namespace rezaz
