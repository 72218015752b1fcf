// The camera of another device: the connectivity service's binder, its provider, and camera 7 behind it. There is none
// until a host program or a test makes one, best before the camera library is loaded.
//
//   platform::RemoteCamera remote;
//   auto service = CameraService::Start(...);
//   remote.WaitUntilConnected();
//
// The camera answers every request with the picture of remote_picture.h, at the frame rate of its session.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/android/services/remote_camera/parcelled_metadata.h"

namespace platform {

// What happens to one frame. A late answer comes with that to the next request.
enum class RemoteFault {
  kError,
  kSilence,
  kLateAnswer,
  kSecondAnswer,
  kTwoBuffers,
  kSpoiltMetadata,
  kUnknownFrame,  // an answer to a request that nobody made comes first
};

struct RemoteCameraDescription {
  std::vector<std::string> ids = {"7"};
  std::vector<std::pair<int32_t, int32_t>> yuv_sizes = {{1280, 720}, {640, 480}};
  std::vector<uint8_t> rotate_and_crop_modes = {};
  std::vector<uint8_t> characteristics = {};  // as parcelled; not empty: sent in place of what follows from the above
};

struct RemoteCameraStream {
  int32_t width = 0;
  int32_t height = 0;
  int32_t max_fps = 0;
};

struct RemoteCameraState;

// One life of the service's process. Thread-safe.
class RemoteCamera {
 public:
  static constexpr uint32_t kId = 7;

  // Registers the service, in place of an earlier one.
  explicit RemoteCamera(RemoteCameraDescription description = {});
  // The process ends, if it has not died yet.
  ~RemoteCamera();

  // Until the library has bound to the provider and taken in what it was told. False after 20 seconds.
  bool WaitUntilConnected();

  // Requests stay unanswered, and its clients' objects are dead.
  void Die();
  // The provider is lost and can be bound anew.
  void Disconnect();
  // The provider is announced once more, as after a restart of its process.
  void Reconnect();
  void SetPlugged(bool plugged);  // announces the first camera as present or absent

  void Describe(RemoteCameraDescription description);
  void SetNullBinding(bool null_binding);
  // Calls of this name do not return until another is named, or the process ends; "" is the name of none.
  void HangIn(std::string call);
  void SetOpenFails(bool fails);
  void SetConfigureFails(bool fails);
  void AddFault(int32_t frame_number, RemoteFault fault);  // each happens once
  void ShowFace(bool with_face);
  void SetContentRotation(int32_t degrees);  // told in every result, from when it is not 0

  RemoteCameraStream configured_stream() const;  // the latest
  MetadataPtr last_settings() const;             // null before the first request
  std::vector<int32_t> TakeFailureReasons();
  int num_binds() const;
  int num_sessions() const;          // that are open
  int num_pending_requests() const;  // each holds a buffer

 private:
  const std::shared_ptr<RemoteCameraState> state_;
};

}  // namespace platform
