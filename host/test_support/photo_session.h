// Takes pictures through the loaded library, as an application does; LoadedDevice::Open makes one. The camera is held
// to the rules of WatchedSession, and a frame that fails, or a part of one, fails the test.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/test_support/image.h"
#include "host/test_support/warning_watch.h"
#include "host/test_support/watched_session.h"
#include "platform/android/log.h"
#include "platform/thread/mutex.h"

namespace host {

// All that came for one request.
struct Photo {
  uint32_t number = 0;
  int64_t shutter_ns = 0;
  std::unique_ptr<hal::HalCameraMetadata> result = hal::HalCameraMetadata::Create(0, 0);
  std::map<uint32_t, std::unique_ptr<hal::HalCameraMetadata>> physical_results;
  std::map<int32_t, std::string> files;  // by the stream's index, as camera_host would write them

  Image image(int32_t stream = 0) const { return DecodeImage(files.at(stream)); }

  // The first value of a result's entry, which must be there.
  template <typename T>
  T Get(uint32_t tag) const {
    const std::span<const T> values = result->Get<T>(tag);
    CHECK(!values.empty()) << "The result of frame " << number << " lacks tag 0x" << std::hex << tag;
    return values[0];
  }
};

// For one thread. Requests are sent ahead as far as the camera takes them, and each call returns when all have ended.
class PhotoSession {
 public:
  // Changes the request with this index, which counts from 0 in each call: sets a trigger, or removes an output.
  using EditRequest = std::function<void(int index, hal::CaptureRequest& request)>;

  PhotoSession(const Camera& camera, std::vector<hal::Stream> streams, SessionOptions options, WarningWatch& warnings);

  // For all later requests, in the form of --set: Set({"android.control.zoomRatio=2"}).
  void Set(const std::vector<std::string>& settings);
  // Switches automatic exposure off. The chart is well exposed with the defaults.
  void SetExposure(int64_t nanoseconds = 10'000'000, int32_t iso = 400);

  Photo Take(const EditRequest& edit = nullptr) { return std::move(TakeSeries(1, edit).front()); }
  std::vector<Photo> TakeSeries(int count, const EditRequest& edit = nullptr);
  // Results without files. While there is a stream that is no JPEG, the JPEG streams are left out of these requests.
  std::vector<Photo> Skip(int count, const EditRequest& edit = nullptr);
  // Skips until a result is as awaited, and perhaps a few frames more. False when none is within `limit` frames.
  [[nodiscard]] bool SkipUntil(const std::function<bool(const Photo&)>& is_awaited, int limit = 100);
  // Until automatic exposure and white balance say that they have converged.
  [[nodiscard]] bool Settle(int limit = 100);

  // A computer that is too busy programs a frame too late, above all where another lens takes over, and its picture is
  // lost. For tests of how pictures look, not of whether all come: from now on a series lacks those that are lost.
  void LeaveOutLostPictures();

  // To flush, reopen and count. Frames that are submitted there are not kept, and may fail.
  WatchedSession& watched() { return *session_; }

 private:
  struct Awaited {
    Photo photo;
    bool wants_files = false;
    bool lost = false;  // is left out
  };

  bool Submit(int index, bool wants_files, const EditRequest& edit);
  std::vector<Photo> Finish();
  void OnResult(const hal::CaptureResult& result, std::span<const hal::HalStream> hal_streams);
  void OnMessage(const hal::NotifyMessage& message);

  WarningWatch& warnings_;
  const std::vector<hal::Stream> streams_;
  const int32_t white_level_;
  const uint32_t partial_result_count_;
  const std::unique_ptr<hal::HalCameraMetadata> changes_ = hal::HalCameraMetadata::Create(0, 0);

  platform::Mutex mutex_;
  bool may_lose_pictures_ ABSL_GUARDED_BY(mutex_) = false;
  std::map<uint32_t, Awaited> awaited_ ABSL_GUARDED_BY(mutex_);
  int64_t last_with_result_ ABSL_GUARDED_BY(mutex_) = -1;

  std::optional<WatchedSession> session_;  // calls this object until it is gone
};

}  // namespace host
