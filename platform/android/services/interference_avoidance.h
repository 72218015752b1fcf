// Lets the radio ask for other camera link frequencies. The camera process serves it under
// ICameraInterferenceAvoidance::descriptor + "/default".
#pragma once

#include <cstdint>
#include <vector>

#include "platform/android/binder.h"

namespace aidl::vendor::vorivu::camera_ext {

enum class CameraSelector : int32_t { REAR, REAR_WIDE, REAR_TELE, FRONT, FRONT_INNER, FRONT_OUTER };
enum class ClockType : int32_t { MIPI, DBR };

class ICameraInterferenceAvoidance : public ndk::Interface<ICameraInterferenceAvoidance> {
 public:
  static constexpr char descriptor[] = "vendor.vorivu.camera_ext.ICameraInterferenceAvoidance";

  virtual ndk::ScopedAStatus setPreferredFrequencies(CameraSelector camera, ClockType clockType,
                                                     const std::vector<int32_t>& frequencies) = 0;
};

using BnCameraInterferenceAvoidance = ICameraInterferenceAvoidance;

}  // namespace aidl::vendor::vorivu::camera_ext
