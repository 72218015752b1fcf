// Plays the phone's camera framework: loads the camera library, then lists its cameras or takes pictures.

#include <fmt/format.h>

#include <cstdio>
#include <cstdlib>

#include "host/camera_service.h"
#include "host/console.h"
#include "host/device_root.h"
#include "host/options.h"
#include "host/phone_services.h"
#include "host/picture_taker.h"
#include "host/request_settings.h"
#include "platform/android/log.h"
#include "platform/android/properties.h"
#include "platform/android/services/remote_camera/remote_camera.h"
#include "platform/android/trace.h"
#include "platform/imaging_driver/picture_file.h"
#include "platform/imaging_driver/scene.h"

namespace host {
namespace {

// The platform ends the process on a wrong argument; here that is a wrong command line like any other.
void TakeProperties(int& argc, char** argv) {
  const auto logger = android::base::SetLogger([](auto...) {});
  const auto aborter = android::base::SetAborter([](const char* message) { std::_Exit(FailUsage(message)); });
  platform::InitProperties(argc, argv);
  android::base::SetAborter(aborter);
  android::base::SetLogger(logger);
}

// The simulated sensor would only warn of a picture that it cannot read, and show the chart.
bool ChooseScene(const std::string& scene, std::string* error) {
  constexpr char kProperty[] = "vendor.camera.sim.scene";
  if (!scene.empty()) platform::ForceProperty(kProperty, scene);
  const std::string chosen = android::base::GetProperty(kProperty, "");
  return chosen.empty() || imaging_driver::Scene::IsBuiltIn(chosen) || imaging_driver::ReadPictureFile(chosen, error);
}

// The texture that shows the focus is too faint to see, and enough to focus by.
void KeepTextureFaint() {
  constexpr char kProperty[] = "vendor.camera.sim.texture";
  if (android::base::GetProperty(kProperty, "").empty()) platform::ForceProperty(kProperty, "0.02");
}

bool has_served = false;

void WarnAboutUnreadProperties() {
  if (!has_served) return;
  for (const std::string& property : platform::FindUnreadProperties()) {
    Warn(fmt::format("nobody asked for the property {}", property));
  }
}

int ListCameras(const CameraService& service) {
  int status = service.camera_ids().empty() ? Fail("there are no cameras") : kExitSuccess;
  for (const uint32_t id : service.camera_ids()) {
    std::string error;
    if (const std::unique_ptr<Camera> camera = service.GetCamera(id, &error)) {
      Print(camera->Describe());
    } else {
      status = Fail(error);
    }
  }
  return status;
}

int PrintCharacteristics(const CameraService& service, uint32_t id) {
  std::string error;
  const std::unique_ptr<Camera> camera = service.GetCamera(id, &error);
  if (camera == nullptr) return Fail(error);
  Print(FormatSettings(camera->characteristics()));
  for (const uint32_t member : camera->device().GetPhysicalCameraIds()) {
    const std::unique_ptr<hal::HalCameraMetadata> physical = camera->PhysicalCharacteristics(member);
    if (physical != nullptr) Print(fmt::format("# physical camera {}\n{}", member, FormatSettings(*physical)));
  }
  return kExitSuccess;
}

int Serve(const CameraService& service, const Options& options) {
  if (!options.camera) return ListCameras(service);
  return options.characteristics ? PrintCharacteristics(service, *options.camera) : TakePictures(service, options);
}

int Main(int argc, char** argv) {
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  CatchInterrupts();
  TakeProperties(argc, argv);
  std::string error;
  const std::optional<Options> options = ParseOptions(std::vector<std::string>(argv + 1, argv + argc), &error);
  if (!options) return FailUsage(error);
  if (options->help) {
    Print(Usage());
    return kExitSuccess;
  }

  android::base::SetMinimumLogSeverity(options->verbose ? android::base::INFO : android::base::WARNING);
  if (options->device != nullptr) platform::ForceProperty("ro.hardware", std::string(options->device->name));
  if (!ChooseScene(options->scene, &error)) return Fail("cannot show " + error);
  KeepTextureFaint();
  if (!SetUpDeviceRoot(options->root, &error)) return Fail(error);
  // On a phone the system's tracing service does this. The trace ends with the process.
  const std::string trace_file = android::base::GetProperty("vendor.camera.sim.trace_file", "");
  if (!trace_file.empty() && !platform::StartTrace(trace_file)) return Fail(fmt::format("cannot write {}", trace_file));
  const std::string library(options->library.empty() ? CurrentDevice().Library() : options->library);
  std::optional<platform::RemoteCamera> remote;
  if (options->remote) remote.emplace();
  DeclareCameraService(options->service);
  // Before the library is loaded, and so called after its threads have ended. One may still have a report to write, and
  // asks only then whether it is wanted.
  std::atexit(WarnAboutUnreadProperties);
  const std::unique_ptr<CameraService> service = CameraService::Start(library, &error);
  if (service == nullptr) return Fail(error);
  if (remote && !remote->WaitUntilConnected()) return Fail("the library does not connect to the remote camera");
  const int status = Serve(*service, *options);
  has_served = true;
  if (options->power) PrintPowerHints();
  RemoveCameraService(options->service);  // before the library that offers it
  return status;
}

}  // namespace
}  // namespace host

int main(int argc, char** argv) { return host::FinishOutput(host::Main(argc, argv)); }
