#include "platform/android/services/remote_camera/remote_camera.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <map>
#include <optional>
#include <string_view>
#include <thread>

#include "platform/android/log.h"
#include "platform/android/services/camera_connectivity.h"
#include "platform/android/services/camera_services.h"
#include "platform/android/services/remote_camera/remote_picture.h"
#include "platform/thread/mutex.h"

namespace platform {
namespace {

namespace hal = aidl::com::vorivu::orlex::camera::connectivity::hal;
namespace services = aidl::com::vorivu::orlex::camera::services::binder;
using aidl::android::hardware::HardwareBuffer;
using ndk::ScopedAStatus;
using Clock = std::chrono::steady_clock;

constexpr uint32_t kFailureReasonTag = 0x830000f5;
constexpr uint32_t kContentRotationTag = 0x830000f6;
constexpr int32_t kYuvFormat = 35;
constexpr int32_t kPresent = 1;
constexpr int32_t kStrangeFrame = 1'000'000;

class MetadataWriter {
 public:
  template <typename T>
  MetadataWriter& Add(uint32_t tag, const std::vector<T>& values) {
    CHECK_EQ(add_camera_metadata_entry(metadata_.get(), tag, values.data(), values.size()), 0);
    return *this;
  }
  std::vector<uint8_t> Parcel() const { return ParcelMetadata(metadata_.get()); }

 private:
  const MetadataPtr metadata_{allocate_camera_metadata(/*entry_capacity=*/8, /*data_capacity=*/4096)};
};

std::vector<int32_t> ReadIntegers(const hal::device::CameraMetadata& parcel, uint32_t tag) {
  const MetadataPtr metadata = UnparcelMetadata(parcel.metadata);
  camera_metadata_ro_entry_t entry;
  if (metadata == nullptr || find_camera_metadata_ro_entry(metadata.get(), tag, &entry) != 0) return {};
  return {entry.data.i32, entry.data.i32 + entry.count};
}

std::vector<uint8_t> MakeCharacteristics(const RemoteCameraDescription& description) {
  if (!description.characteristics.empty()) return description.characteristics;
  std::vector<int32_t> streams;
  for (const auto& [width, height] : description.yuv_sizes) {
    streams.insert(streams.end(), {kYuvFormat, width, height, ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_OUTPUT});
  }
  return MetadataWriter()
      .Add(ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS, streams)
      .Add<uint8_t>(ANDROID_LENS_FACING, {ANDROID_LENS_FACING_EXTERNAL})
      .Add<int32_t>(ANDROID_SENSOR_ORIENTATION, {0})
      .Add(ANDROID_SCALER_AVAILABLE_ROTATE_AND_CROP_MODES, description.rotate_and_crop_modes)
      .Parcel();
}

int64_t BootTimeNanos() {
  timespec now;
  clock_gettime(CLOCK_BOOTTIME, &now);
  return now.tv_sec * int64_t{1'000'000'000} + now.tv_nsec;
}

struct Session {
  std::shared_ptr<hal::device::ICameraDeviceCallback> callback;
  std::chrono::nanoseconds frame_duration = std::chrono::milliseconds(33);
};

struct Request {
  std::shared_ptr<Session> session;
  int32_t frame_number;
  int32_t stream_id;
  int64_t buffer_id;
  HardwareBuffer buffer;
};

}  // namespace

// Shared by the handle, the binder objects and the thread that takes the pictures.
struct RemoteCameraState {
  mutable Mutex mutex;  // not held when the library is called
  CondVar changed;
  bool dead ABSL_GUARDED_BY(mutex) = false;
  RemoteCameraDescription description ABSL_GUARDED_BY(mutex);
  bool null_binding ABSL_GUARDED_BY(mutex) = false;
  std::string hanging_call ABSL_GUARDED_BY(mutex);
  bool open_fails ABSL_GUARDED_BY(mutex) = false;
  bool configure_fails ABSL_GUARDED_BY(mutex) = false;
  bool with_face ABSL_GUARDED_BY(mutex) = false;
  int32_t content_rotation ABSL_GUARDED_BY(mutex) = 0;
  std::multimap<int32_t, RemoteFault> faults ABSL_GUARDED_BY(mutex);

  std::shared_ptr<services::IServiceConnection> connection ABSL_GUARDED_BY(mutex);
  bool connected ABSL_GUARDED_BY(mutex) = false;  // and it has been told
  std::shared_ptr<hal::provider::ICameraProviderCallback> provider_callback ABSL_GUARDED_BY(mutex);
  std::shared_ptr<services::IServiceBinder> service ABSL_GUARDED_BY(mutex);
  std::vector<std::shared_ptr<Session>> sessions ABSL_GUARDED_BY(mutex);
  std::deque<Request> requests ABSL_GUARDED_BY(mutex);
  std::vector<Request> late_requests ABSL_GUARDED_BY(mutex);
  RemoteCameraStream stream ABSL_GUARDED_BY(mutex);
  MetadataPtr last_settings ABSL_GUARDED_BY(mutex);
  std::vector<int32_t> failure_reasons ABSL_GUARDED_BY(mutex);
  int num_binds ABSL_GUARDED_BY(mutex) = 0;
  std::thread photographer;

  // With which every call begins. Returns the answer of every object of a dead process.
  std::optional<ScopedAStatus> Enter(std::string_view call) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) {
    while (!dead && hanging_call == call) changed.Wait(mutex);
    if (dead) return ScopedAStatus::fromStatus(STATUS_DEAD_OBJECT);
    return std::nullopt;
  }

  bool TakeFault(int32_t frame_number, RemoteFault fault) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) {
    for (auto [at, end] = faults.equal_range(frame_number); at != end; ++at) {
      if (at->second != fault) continue;
      faults.erase(at);
      return true;
    }
    return false;
  }

  void TakePictures();
  void Answer(Request request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex);
  static void Report(const Request& request, std::vector<uint8_t> metadata, int num_buffers = 1);
  static void ReportError(const Request& request);
  void Abandon(const std::shared_ptr<Session>& session) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex);
};

void RemoteCameraState::Report(const Request& request, std::vector<uint8_t> metadata, int num_buffers) {
  auto results = std::make_shared<std::vector<hal::device::CaptureResult>>(1);
  hal::device::CaptureResult& result = results->front();
  result.frameNumber = request.frame_number;
  result.result.metadata = std::move(metadata);
  for (int i = 0; i < num_buffers; ++i) {
    result.outputBuffers.push_back({.streamId = request.stream_id, .bufferId = request.buffer_id});
  }
  RunOnBinderThread([session = request.session, results] { session->callback->processCaptureResult(*results); });
}

void RemoteCameraState::ReportError(const Request& request) {
  hal::device::NotifyMsg message;
  message.set<hal::device::NotifyMsgTag::error>(
      hal::device::ErrorMsg{request.frame_number, request.stream_id, hal::device::ErrorCode::ERROR_REQUEST});
  RunOnBinderThread([session = request.session, message] { session->callback->notify({message}); });
}

// The session's open requests end with an error.
void RemoteCameraState::Abandon(const std::shared_ptr<Session>& session) {
  std::erase_if(requests, [&](const Request& request) {
    if (request.session == session) ReportError(request);
    return request.session == session;
  });
}

void RemoteCameraState::TakePictures() {
  pthread_setname_np(pthread_self(), "remote_camera");
  MutexLock lock(mutex);
  Clock::time_point due = Clock::now();
  while (true) {
    while (!dead && requests.empty()) changed.Wait(mutex);
    if (dead) return;
    const int64_t buffer_id = requests.front().buffer_id;
    due = std::max(due + requests.front().session->frame_duration, Clock::now());
    while (!dead && changed.WaitUntil(mutex, due)) continue;
    const bool is_open = !dead && !requests.empty() && requests.front().buffer_id == buffer_id;
    if (!is_open) continue;  // flushed meanwhile
    Request request = std::move(requests.front());
    requests.pop_front();
    Answer(std::move(request));
  }
}

// With the mutex held, so that a flush comes before or after.
void RemoteCameraState::Answer(Request request) {
  const int32_t frame = request.frame_number;
  for (Request& late : std::exchange(late_requests, {})) Report(late, {0, 0, 0, 0});
  if (TakeFault(frame, RemoteFault::kSilence)) return;
  if (TakeFault(frame, RemoteFault::kError)) return ReportError(request);
  if (TakeFault(frame, RemoteFault::kLateAnswer)) return late_requests.push_back(std::move(request));

  DrawRemotePicture(request.buffer.get(), frame, with_face);
  MetadataWriter result;
  result.Add<uint8_t>(ANDROID_CONTROL_AE_STATE, {ANDROID_CONTROL_AE_STATE_CONVERGED})
      .Add<int64_t>(ANDROID_SENSOR_TIMESTAMP, {BootTimeNanos()})
      .Add<uint8_t>(ANDROID_STATISTICS_FACE_DETECT_MODE, {ANDROID_STATISTICS_FACE_DETECT_MODE_OFF});
  if (content_rotation != 0) result.Add<int32_t>(kContentRotationTag, {content_rotation});
  std::vector<uint8_t> metadata = result.Parcel();
  if (TakeFault(frame, RemoteFault::kSpoiltMetadata)) metadata.resize(metadata.size() / 2);

  if (TakeFault(frame, RemoteFault::kUnknownFrame)) {
    Request strange = {request.session, kStrangeFrame, request.stream_id, request.buffer_id, {}};
    Report(strange, metadata);
  }
  const bool twice = TakeFault(frame, RemoteFault::kSecondAnswer);
  Report(request, metadata, TakeFault(frame, RemoteFault::kTwoBuffers) ? 2 : 1);
  if (twice) Report(request, metadata);
}

namespace {

using StatePtr = std::shared_ptr<RemoteCameraState>;

class DeviceSession : public hal::device::BnCameraDeviceSession {
 public:
  DeviceSession(StatePtr state, std::shared_ptr<Session> session)
      : state_(std::move(state)), session_(std::move(session)) {}

  ScopedAStatus configureStreams(const hal::device::StreamConfiguration& config,
                                 std::vector<hal::device::HalStream>* streams) override {
    MutexLock lock(state_->mutex);
    if (auto dead = state_->Enter("configureStreams")) return *std::move(dead);
    if (state_->configure_fails) return ScopedAStatus::fromExceptionCode(EX_ILLEGAL_ARGUMENT);
    std::ranges::copy(ReadIntegers(config.sessionParams, kFailureReasonTag),
                      std::back_inserter(state_->failure_reasons));
    for (const hal::device::Stream& stream : config.streams) {
      streams->push_back({stream.id});
      const auto fps = ReadIntegers(config.sessionParams, ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
      if (fps.size() != 2 || fps[1] <= 0) return ScopedAStatus::fromExceptionCode(EX_ILLEGAL_ARGUMENT);
      state_->stream = {stream.width, stream.height, fps[1]};
      session_->frame_duration = std::chrono::nanoseconds(std::chrono::seconds(1)) / fps[1];
    }
    return ScopedAStatus::ok();
  }

  ScopedAStatus processCaptureRequest(const std::vector<hal::device::CaptureRequest>& requests,
                                      int32_t* processed) override {
    MutexLock lock(state_->mutex);
    if (auto dead = state_->Enter("processCaptureRequest")) return *std::move(dead);
    for (const hal::device::CaptureRequest& request : requests) {
      if (request.outputBuffers.size() != 1) return ScopedAStatus::fromExceptionCode(EX_ILLEGAL_ARGUMENT);
      const hal::device::StreamBuffer& output = request.outputBuffers[0];
      HardwareBuffer buffer;
      AHardwareBuffer_acquire(output.buffer.get());
      buffer.reset(output.buffer.get());
      state_->requests.push_back({session_, request.frameNumber, output.streamId, output.bufferId, std::move(buffer)});
      state_->last_settings = UnparcelMetadata(request.settings.metadata);
      ++*processed;
    }
    state_->changed.SignalAll();
    return ScopedAStatus::ok();
  }

  ScopedAStatus flush() override {
    MutexLock lock(state_->mutex);
    if (auto dead = state_->Enter("flush")) return *std::move(dead);
    state_->Abandon(session_);
    return ScopedAStatus::ok();
  }

  ScopedAStatus close() override {
    MutexLock lock(state_->mutex);
    if (auto dead = state_->Enter("close")) return *std::move(dead);
    state_->Abandon(session_);
    std::erase(state_->sessions, session_);
    return ScopedAStatus::ok();
  }

 private:
  const StatePtr state_;
  const std::shared_ptr<Session> session_;
};

class Device : public hal::device::BnCameraDevice {
 public:
  explicit Device(StatePtr state) : state_(std::move(state)) {}

  ScopedAStatus getCameraCharacteristics(hal::device::CameraMetadata* characteristics) override {
    MutexLock lock(state_->mutex);
    if (auto dead = state_->Enter("getCameraCharacteristics")) return *std::move(dead);
    characteristics->metadata = MakeCharacteristics(state_->description);
    return ScopedAStatus::ok();
  }

  ScopedAStatus open(const std::shared_ptr<hal::device::ICameraDeviceCallback>& callback,
                     std::shared_ptr<hal::device::ICameraDeviceSession>* session) override {
    MutexLock lock(state_->mutex);
    if (auto dead = state_->Enter("open")) return *std::move(dead);
    if (state_->open_fails) return ScopedAStatus::fromServiceSpecificErrorWithMessage(1, "the camera is in use");
    state_->sessions.push_back(std::make_shared<Session>(callback));
    *session = make<DeviceSession>(state_, state_->sessions.back());
    return ScopedAStatus::ok();
  }

 private:
  const StatePtr state_;
};

class Provider : public hal::provider::BnCameraProvider {
 public:
  explicit Provider(StatePtr state) : state_(std::move(state)) {}

  ScopedAStatus setCallback(const std::shared_ptr<hal::provider::ICameraProviderCallback>& callback) override {
    MutexLock lock(state_->mutex);
    if (auto dead = state_->Enter("setCallback")) return *std::move(dead);
    state_->provider_callback = callback;
    return ScopedAStatus::ok();
  }

  ScopedAStatus getCameraIdList(std::vector<std::string>* cameraIds) override {
    MutexLock lock(state_->mutex);
    if (auto dead = state_->Enter("getCameraIdList")) return *std::move(dead);
    *cameraIds = state_->description.ids;
    return ScopedAStatus::ok();
  }

  ScopedAStatus getCameraDevice(const std::string& cameraId,
                                std::shared_ptr<hal::device::ICameraDevice>* device) override {
    MutexLock lock(state_->mutex);
    if (auto dead = state_->Enter("getCameraDevice")) return *std::move(dead);
    if (std::ranges::find(state_->description.ids, cameraId) == state_->description.ids.end()) {
      return ScopedAStatus::fromExceptionCode(EX_ILLEGAL_ARGUMENT);
    }
    *device = make<Device>(state_);
    return ScopedAStatus::ok();
  }

 private:
  const StatePtr state_;
};

class Service : public services::BnServiceBinder {
 public:
  explicit Service(StatePtr state) : state_(std::move(state)) {}

  ScopedAStatus bind(const std::string& /*serviceName*/,
                     const std::shared_ptr<services::IServiceConnection>& connection) override {
    MutexLock lock(state_->mutex);
    if (auto dead = state_->Enter("bind")) return *std::move(dead);
    if (state_->connection == connection) return ScopedAStatus::ok();  // answered, or about to be
    state_->connection = connection;
    ++state_->num_binds;
    RunOnBinderThread([state = state_, connection, is_null = state_->null_binding] {
      if (is_null) {
        connection->onNullBinding();
        return;
      }
      connection->onServiceConnected(make<Provider>(state)->asBinder());
      MutexLock lock(state->mutex);
      state->connected = !state->dead && state->connection == connection;
      state->changed.SignalAll();
    });
    return ScopedAStatus::ok();
  }

  ScopedAStatus unbind(const std::shared_ptr<services::IServiceConnection>& connection) override {
    MutexLock lock(state_->mutex);
    if (auto dead = state_->Enter("unbind")) return *std::move(dead);
    if (state_->connection == connection) {
      state_->connection = nullptr;
      state_->provider_callback = nullptr;
      state_->connected = false;
    }
    return ScopedAStatus::ok();
  }

 private:
  const StatePtr state_;
};

}  // namespace

RemoteCamera::RemoteCamera(RemoteCameraDescription description) : state_(std::make_shared<RemoteCameraState>()) {
  state_->description = std::move(description);
  state_->photographer = std::thread([state = state_.get()] { state->TakePictures(); });
  state_->service = ndk::SharedRefBase::make<Service>(state_);
  const std::string instance = std::string(services::IServiceBinder::descriptor) + "/default";
  CHECK_EQ(AServiceManager_addService(state_->service->asBinder().get(), instance.c_str()), EX_NONE);
}

RemoteCamera::~RemoteCamera() {
  Die();
  state_->photographer.join();
}

void RemoteCamera::Die() {
  MutexLock lock(state_->mutex);
  if (std::exchange(state_->dead, true)) return;
  // Released outside the lock, as the library's objects may end with them.
  const auto requests = std::exchange(state_->requests, {});
  const auto late_requests = std::exchange(state_->late_requests, {});
  const auto sessions = std::exchange(state_->sessions, {});
  const auto connection = std::exchange(state_->connection, nullptr);
  const auto provider_callback = std::exchange(state_->provider_callback, nullptr);
  const auto service = std::exchange(state_->service, nullptr);
  state_->connected = false;
  state_->changed.SignalAll();
  lock.unlock();
  KillBinder(service->asBinder().get());
}

bool RemoteCamera::WaitUntilConnected() {
  MutexLock lock(state_->mutex);
  const auto is_connected = [this] {
    state_->mutex.AssertHeld();
    return state_->connected;
  };
  if (!state_->changed.WaitFor(state_->mutex, std::chrono::seconds(20), is_connected)) return false;
  lock.unlock();
  DrainBinderThread();
  return true;
}

void RemoteCamera::Disconnect() {
  MutexLock lock(state_->mutex);
  state_->connected = false;
  RunOnBinderThread([connection = state_->connection] {
    if (connection != nullptr) connection->onServiceDisconnected();
  });
}

void RemoteCamera::Reconnect() {
  MutexLock lock(state_->mutex);
  RunOnBinderThread([state = state_, connection = state_->connection] {
    if (connection != nullptr) connection->onServiceConnected(ndk::SharedRefBase::make<Provider>(state)->asBinder());
  });
}

void RemoteCamera::SetPlugged(bool plugged) {
  MutexLock lock(state_->mutex);
  RunOnBinderThread([callback = state_->provider_callback, id = state_->description.ids.at(0), plugged] {
    if (callback != nullptr) callback->cameraDeviceStatusChange(id, plugged ? kPresent : 0);
  });
}

void RemoteCamera::Describe(RemoteCameraDescription description) {
  MutexLock lock(state_->mutex);
  state_->description = std::move(description);
}

void RemoteCamera::SetNullBinding(bool null_binding) {
  MutexLock lock(state_->mutex);
  state_->null_binding = null_binding;
}

void RemoteCamera::HangIn(std::string call) {
  MutexLock lock(state_->mutex);
  state_->hanging_call = std::move(call);
  state_->changed.SignalAll();
}

void RemoteCamera::SetOpenFails(bool fails) {
  MutexLock lock(state_->mutex);
  state_->open_fails = fails;
}

void RemoteCamera::SetConfigureFails(bool fails) {
  MutexLock lock(state_->mutex);
  state_->configure_fails = fails;
}

void RemoteCamera::AddFault(int32_t frame_number, RemoteFault fault) {
  MutexLock lock(state_->mutex);
  state_->faults.emplace(frame_number, fault);
}

void RemoteCamera::ShowFace(bool with_face) {
  MutexLock lock(state_->mutex);
  state_->with_face = with_face;
}

void RemoteCamera::SetContentRotation(int32_t degrees) {
  MutexLock lock(state_->mutex);
  state_->content_rotation = degrees;
}

RemoteCameraStream RemoteCamera::configured_stream() const {
  MutexLock lock(state_->mutex);
  return state_->stream;
}

MetadataPtr RemoteCamera::last_settings() const {
  MutexLock lock(state_->mutex);
  return MetadataPtr(clone_camera_metadata(state_->last_settings.get()));
}

std::vector<int32_t> RemoteCamera::TakeFailureReasons() {
  MutexLock lock(state_->mutex);
  return std::exchange(state_->failure_reasons, {});
}

int RemoteCamera::num_binds() const {
  MutexLock lock(state_->mutex);
  return state_->num_binds;
}

int RemoteCamera::num_sessions() const {
  MutexLock lock(state_->mutex);
  return static_cast<int>(state_->sessions.size());
}

int RemoteCamera::num_pending_requests() const {
  MutexLock lock(state_->mutex);
  return static_cast<int>(state_->requests.size() + state_->late_requests.size());
}

}  // namespace platform
