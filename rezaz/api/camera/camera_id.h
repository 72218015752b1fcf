// The identity of a camera, physical or logical, as the model data hands it out. Cheap to copy; a key of maps and sets.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "rezaz/api/camera/module_spec.h"

namespace rezaz {

struct CameraCharacteristics;

class CameraId {
 public:
  // Names no camera.
  CameraId() = default;

  // `characteristics` must outlive every copy. A camera that the framework never sees has no `framework_id`; only a
  // remote one has a `proxy_camera_id`.
  CameraId(const CameraCharacteristics* characteristics, std::optional<uint32_t> framework_id, uint32_t internal_id,
           std::optional<uint32_t> proxy_camera_id = std::nullopt)
      : characteristics_(characteristics),
        framework_id_(framework_id),
        proxy_camera_id_(proxy_camera_id),
        internal_id_(internal_id) {}

  // Null when this names no camera.
  const CameraCharacteristics* GetCameraCharacteristics() const { return characteristics_; }

  // Fatal when this names no camera.
  const ModuleSpec& GetModuleSpec() const;

  // The number for logs, records and tables: the framework's, or else the internal one.
  uint32_t GetVorivuCameraHalIdDeprecated() const { return framework_id_.value_or(internal_id_); }

  std::optional<uint32_t> GetFrameworkId() const { return framework_id_; }
  std::optional<uint32_t> GetProxyCameraId() const { return proxy_camera_id_; }
  uint32_t GetInternalId() const { return internal_id_; }

  // The proxy camera id takes no part in comparing and hashing.
  friend bool operator==(const CameraId& a, const CameraId& b) {
    return a.characteristics_ == b.characteristics_ && a.framework_id_ == b.framework_id_ &&
           a.kind_code_ == b.kind_code_ && a.internal_id_ == b.internal_id_;
  }
  friend bool operator<(const CameraId& a, const CameraId& b) { return a.internal_id_ < b.internal_id_; }

  template <typename H>
  friend H AbslHashValue(H state, const CameraId& id) {
    return H::combine(std::move(state), id.characteristics_, id.framework_id_.value_or(~0u), id.kind_code_,
                      id.internal_id_);
  }

 private:
  static constexpr uint32_t kDeviceCameraKind = 2;

  const CameraCharacteristics* characteristics_ = nullptr;
  std::optional<uint32_t> framework_id_;
  uint32_t kind_code_ = kDeviceCameraKind;
  std::optional<uint32_t> proxy_camera_id_;
  uint32_t internal_id_ = 0;
};

// "RearWide", "FrontInnerInfrared"; empty for no camera. Builds a string: on a frame's path print the number or keep
// the text.
std::string CameraIdToString(const CameraId& id);

}  // namespace rezaz
