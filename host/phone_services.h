// What the host does with the services around the camera: heats the phone, reads the power service's log, and uses what
// the camera itself offers to other processes.
#pragma once

#include <memory>
#include <string>

#include "host/options.h"
#include "platform/android/hardware_buffer.h"
#include "platform/camera_framework/hal_types.h"

namespace host {

// The library offers a service only if the device declares it before the library starts, and its service must be
// removed before the library ends.
void DeclareCameraService(ServiceOption service);
void RemoveCameraService(ServiceOption service);

void SetThermalLevel(int level);

// One line for each hint that the power service received.
void PrintPowerHints();

// Lets the image-processing service scale a picture to the size of `target`. Nothing, and *error, when it refuses.
aidl::android::hardware::HardwareBuffer ScaleThroughService(const android::vorivu_camera_hal::Stream& source,
                                                            buffer_handle_t picture,
                                                            const android::vorivu_camera_hal::Stream& target,
                                                            std::string* error);

// Prints each record that the intelligent-camera service sends while it lives.
class SceneSubscription {
 public:
  // Needs an open camera. Null, and *error, when the service refuses.
  static std::unique_ptr<SceneSubscription> Start(std::string* error);
  virtual ~SceneSubscription() = default;
};

}  // namespace host
