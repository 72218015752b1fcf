// A product's camera library, loaded and started on a fresh simulated machine. Any warning that the test does not take
// fails it.
//
//   LoadedDevice bench(kBench, {"vendor.camera.sim.scene=spiral"});
//   auto session = bench.Open(2, {"yuv:640x480"});
//   session->SetExposure();
//   session->Set({"android.control.zoomRatio=2"});
//   EXPECT_NEAR(MeasureZoom(session->Take().image()), 2, 0.02);
//
// One at a time; its sessions go before it. A process can load only one product's library, so a folder's tests keep to
// one: it says rezaz_folder(LOADS_LIBRARY), and lies in host/bench/ if that is the bench's.
#pragma once

#include <list>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "host/camera_service.h"
#include "host/device.h"
#include "host/test_support/photo_session.h"
#include "host/test_support/warning_watch.h"
#include "platform/android/properties.h"
#include "platform/thread/mutex.h"

namespace host {

class LoadedDevice {
 public:
  // Each property is NAME=VALUE and holds while this lives. `before_start` may change the root's files, or inject
  // faults into the machine. Fatal when the library does not start.
  explicit LoadedDevice(const Device* device = kTablet, const std::vector<std::string>& properties = {},
                        const std::function<void()>& before_start = nullptr);
  ~LoadedDevice();

  // Streams are written as for --stream, and numbered from 0. Fatal when the camera does not offer one.
  std::unique_ptr<PhotoSession> Open(uint32_t camera, const std::vector<std::string>& streams,
                                     SessionOptions options = {});
  std::vector<hal::Stream> MakeStreams(uint32_t camera, const std::vector<std::string>& streams);

  const Camera& camera(uint32_t id);  // one thread for each camera may ask
  const CameraService& service() const { return *service_; }
  WarningWatch& warnings() { return warnings_; }

  // Holds while this lives.
  void SetProperty(const std::string& name, const std::string& value) { properties_.emplace_front(name, value); }

 private:
  WarningWatch warnings_;
  std::list<platform::ScopedProperty> properties_;  // the latest first
  std::unique_ptr<CameraService> service_;
  platform::Mutex cameras_mutex_;  // not held while one is opened, which may take long
  std::map<uint32_t, std::unique_ptr<Camera>> cameras_;
};

}  // namespace host
