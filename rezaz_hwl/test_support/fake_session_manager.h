// A session manager without a graph. It keeps what it is given, and the test plays the graph through `observer`.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/api/strings/strings.h"
#include "rezaz/controllers/powerhal/camera_powerhal.h"
#include "rezaz/core/camera_device_session_manager.h"
#include "rezaz_hwl/test_support/framework_records.h"

namespace rezaz {

// Boosts and cancellations share one list, so a test can check their order: a boost is kept as its
// name and duration, a cancellation as its name and "off".
struct RecordingPowerHal : CameraPowerHal {
  void SetPowerBoost(std::string_view name, int32_t ms) override { calls.push_back(StrCat(name, " ", ms)); }
  void CancelPowerBoost(std::string_view name) override { calls.push_back(StrCat(name, " off")); }

  std::vector<std::string> calls;
};

// Nothing here is locked, and the hooks run on the calling thread before the call returns. A test
// that drives the session from several threads has to order its own access to the records.
class FakeSessionManager : public CameraDeviceSessionManager {
 public:
  FakeSessionManager() { DescribeSmallCamera(characteristics); }

  // Keeps plain pointers without taking ownership, so both objects must outlive their use through
  // this fake.
  Status SetObserver(FrameDoneObserver* frames, GrallocProxy*, StreamBufferProvider* buffers) override {
    observer = frames;
    buffer_provider = buffers;
    return OkStatus();
  }
  const CameraMetadata* GetSessionCameraCharacteristics() const override { return &characteristics; }
  std::vector<uint32_t> GetPhysicalCameraIds() const override { return physical_ids; }
  // Every id gets the characteristics of the session camera, even one that is not in physical_ids.
  const CameraMetadata* GetPhysicalCameraCharacteristics(uint32_t) const override { return &characteristics; }
  bool ArePhysicalCamerasCompatible(uint32_t, uint32_t) const override { return true; }
  StatusOr<CameraPosition> GetCameraPosition(uint32_t) const override { return CameraPosition::kRear; }
  StatusOr<LensType> GetCameraLensType(uint32_t) const override { return lens_type; }
  std::unique_ptr<CameraMetadata> ConstructDefaultRequestSettings(RequestTemplate) const override { return nullptr; }
  const std::vector<std::shared_ptr<const SessionSettingCombination>>* FindModelCameraRecord() const override {
    return nullptr;
  }
  uint32_t GetMaxConcurrentCameraDevices() const override { return 1; }
  int32_t GetStreamBufferPrefetchSize() const override { return 0; }

  // Keeps only the latest configuration. The camera id is ignored, so configuring a second camera
  // replaces the streams of the first.
  Status ConfigureStreamsByCamera(uint32_t, std::shared_ptr<const CameraMetadata>, rezaz_api::StreamConfigurationMode,
                                  uint64_t, bool, std::vector<HwlStreamInfo>& configured,
                                  const PowerHalSessionConfig&) override {
    streams = configured;
    // Without this, the streams of an earlier configuration would stay in the list.
    hal_streams.clear();
    for (const HwlStreamInfo& stream : streams) {
      // One entry per configured stream, in the same order and with its own format and data space.
      hal_streams.push_back({stream.stream_id, /*max_buffers=*/2, stream.data_space, 0, 0, stream.format});
    }
    return OkStatus();
  }
  absl::flat_hash_set<CameraId> ConfigureMulticamController(const CameraMetadata*,
                                                            const std::vector<HwlStreamInfo>&) override {
    return {};
  }
  // Points to the member itself, so a later configuration changes what an earlier caller sees.
  const std::vector<HalStreamInfo>* GetHalStreamInfoMap(uint32_t) const override { return &hal_streams; }

  Status BuildGraph(const std::string&) override { return Step("build"); }
  Status StartProcessingGraph() override { return Step("start"); }
  // Has no status to return, so naming "await" in failing_step records the step but fails nothing.
  void AwaitNodeStarts() override { Step("await").IgnoreError(); }
  Status AwaitRemoteCamera() override { return OkStatus(); }
  Status StopProcessingGraph(bool) override { return Step("stop"); }
  Status DestroyGraph() override { return Step("destroy"); }
  // Recorded directly and not through Step, so on_step does not see it and it cannot be made to
  // fail.
  void ReleaseGraphResources() override { steps.push_back("release"); }

  Status InjectRequest(const std::vector<CaptureRequestRecord>& requests) override {
    // A hook replaces the recording: while it is set, injections does not grow and the hook's
    // status is the result.
    if (on_inject) return on_inject(requests);
    injections.push_back(requests);
    return OkStatus();
  }
  Status InjectFreeImageBuffer(std::vector<FreeImageBuffer> buffers) override {
    // Buffers of successive calls are joined in one list, while injections keeps each call apart.
    free_buffers.insert(free_buffers.end(), buffers.begin(), buffers.end());
    return OkStatus();
  }
  void RemoveFrameworkBuffer(int32_t) override {}
  void NotifyPerformanceAnalyzer(uint32_t) override {}
  void AnnounceFlush() override {
    if (on_announcement) on_announcement();
  }
  void Flush() override {
    if (on_flush) on_flush();
  }

  StatusOr<ThreadPool*> GetThreadPool() const override { return &pool_; }
  // Shares ownership of the recorder, so the test can read the same calls that the session makes.
  std::shared_ptr<CameraPowerHal> GetPowerHintProvider() const override { return power_hal; }
  void SetPowerHintFlag(bool fixed) override { fixed_frame_rate = fixed; }
  void DumpGraphState(int) const override {}

  // What the test may set.
  CameraMetadataImplementation characteristics;
  std::vector<uint32_t> physical_ids;
  LensType lens_type = LensType::kNormal;
  // The name of the step that is to report an internal error: "build", "start", "stop" or
  // "destroy".
  std::string failing_step;
  // Gets the name of a step after it has been recorded and before its result is decided.
  std::function<void(std::string_view)> on_step;
  std::function<Status(const std::vector<CaptureRequestRecord>&)> on_inject;
  std::function<void()> on_announcement;  // of a flush or stop
  std::function<void()> on_flush;

  // What it has been given.
  FrameDoneObserver* observer = nullptr;
  StreamBufferProvider* buffer_provider = nullptr;
  std::vector<HwlStreamInfo> streams;
  std::vector<HalStreamInfo> hal_streams;
  // In the order of the calls, including steps that failed.
  std::vector<std::string> steps;
  std::vector<std::vector<CaptureRequestRecord>> injections;
  std::vector<FreeImageBuffer> free_buffers;
  std::shared_ptr<RecordingPowerHal> power_hal = std::make_shared<RecordingPowerHal>();
  bool fixed_frame_rate = false;

 private:
  // The name is compared after the hook has run, so a hook can set failing_step for the very step
  // that called it.
  Status Step(std::string name) {
    steps.push_back(name);
    if (on_step) on_step(name);
    return name == failing_step ? InternalError(name) : OkStatus();
  }

  // Mutable because a const method hands out a pointer through which the pool can be changed.
  // Declared last, it is destroyed first, while the hooks and records above still exist.
  mutable ThreadPool pool_{1};
};

}  // namespace rezaz
