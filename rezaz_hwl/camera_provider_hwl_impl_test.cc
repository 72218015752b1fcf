// The provider and its devices over fake managers, entered as the framework enters them.
#include "rezaz_hwl/camera_provider_hwl_impl.h"

#include "platform/android/properties.h"
#include "platform/camera_framework/camera_session.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/camera_device_manager.h"
#include "rezaz_hwl/test_support/fake_session_manager.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using zch::TorchModeStatus;

struct FakeDeviceManager : CameraDeviceManager {
  FakeDeviceManager() { DescribeSmallCamera(characteristics); }

  Status SetObserver(TorchStatusObserver* torch_observer) override {
    observer = torch_observer;
    return OkStatus();
  }
  const CameraMetadata* GetCameraCharacteristics() const override { return &characteristics; }
  std::vector<uint32_t> GetPhysicalCameraIds() const override { return {}; }
  const CameraMetadata* GetPhysicalCameraCharacteristics(uint32_t) const override { return nullptr; }
  const CameraResourceCost* GetResourceCost() const override { return &cost; }
  StatusOr<CameraPosition> GetModulePosition(uint32_t) const override { return CameraPosition::kRear; }
  bool ArePhysicalCamerasCompatible(uint32_t, uint32_t) const override { return true; }
  std::unique_ptr<CameraMetadata> ConstructDefaultRequestSettings(RequestTemplate) const override { return nullptr; }
  StatusOr<const std::vector<std::shared_ptr<const SessionSettingCombination>>*> FindFirstCameraRecord()
      const override {
    return nullptr;
  }
  StatusOr<const std::vector<ZoomLimitedCombination>*> FindSecondCameraRecord() const override { return &zoom_limits; }
  Status SetTorchMode(rezaz_api::TorchMode) override { return OkStatus(); }
  Status TurnOnTorchWithStrengthLevel(uint32_t) override { return OkStatus(); }
  Status NotifyTorchStatus(RezazTorchModeStatus status) override {
    return StatusFromErrno(observer->OnTorchStatusChanged(torch = status), "torch");
  }
  void NotifyTorchState(int32_t new_level) override { level = new_level; }
  RezazTorchModeStatus GetTorchStatus() const override { return torch; }
  uint32_t GetTorchStrengthLevel() const override { return level; }
  uint32_t GetMaxTorchStrengthLevel() const override { return 5; }
  void DumpTorchHistory(int) const override {}
  std::unique_ptr<CameraDeviceSessionManager> CreateSession(std::function<uint64_t()> getter, bool is_sole) override {
    device_state_getter = std::move(getter);
    sole_sessions.push_back(is_sole);
    auto created = can_open ? std::make_unique<FakeSessionManager>() : nullptr;
    session = created.get();
    return created;
  }
  void SubmitExternalTask(ExternalTask&&) override {}

  CameraMetadataImplementation characteristics;
  CameraResourceCost cost = {51, {}};
  std::vector<ZoomLimitedCombination> zoom_limits;
  bool can_open = true;
  TorchStatusObserver* observer = nullptr;
  RezazTorchModeStatus torch = RezazTorchModeStatus::kAvailableOff;
  int32_t level = 0;
  std::function<uint64_t()> device_state_getter;
  std::vector<bool> sole_sessions;
  FakeSessionManager* session = nullptr;
};

struct FakeProviderManager : CameraProviderManager {
  explicit FakeProviderManager(FakeDeviceManager** latest) : latest_device(latest) {}

  std::vector<uint32_t> GetVisibleCameraIds() const override { return {0, 1, 2}; }
  std::vector<std::set<uint32_t>> GetConcurrentCameraIdSets() const override { return {{0, 1}}; }
  bool IsSetTorchModeSupported() const override { return true; }
  std::unique_ptr<CameraDeviceManager> CreateCameraDeviceManager(uint32_t) override {
    auto device = std::make_unique<FakeDeviceManager>();
    *latest_device = device.get();
    return device;
  }
  Status SetObserver(DeviceStatusObserver*) override { return OkStatus(); }
  void TriggerDeferredCallbacks() override {}
  void NotifyDeviceStateChange(uint64_t) override {}
  void DumpState(int) const override {}

  FakeDeviceManager** latest_device;
};

class ProviderTest : public ::testing::Test {
 protected:
  using Session = std::unique_ptr<zch::CameraDeviceSessionHwl>;

  ProviderTest() {
    provider_->SetCallback({.torch_status = [this](uint32_t, TorchModeStatus status) { torch_.push_back(status); }});
    CHECK_EQ(provider_->CreateCameraDeviceHwl(0, &device_), OK);
  }

  status_t Open(Session* session) { return device_->CreateCameraDeviceSessionHwlImpl(nullptr, session); }

  platform::ScopedProperty may_force_state_{"vendor.camera.debug.enable_force_device_state", "true"};
  std::vector<TorchModeStatus> torch_;
  FakeDeviceManager* manager_ = nullptr;
  std::unique_ptr<CameraProviderHwlImpl> provider_ = CameraProviderHwlImpl::Create(
      [this](const std::string&) { return std::make_unique<FakeProviderManager>(&manager_); });
  std::unique_ptr<zch::CameraDeviceHwl> device_;
};

TEST(ProviderStartTest, NoCameraStartsOnAnUnknownChip) {
  platform::ScopedProperty chip("ro.boot.chip_revision", "none");
  bool started = false;
  const auto start = [&](const std::string&) {
    started = true;
    return nullptr;
  };
  EXPECT_EQ(CameraProviderHwlImpl::Create(start), nullptr);
  EXPECT_FALSE(started);
}

TEST_F(ProviderTest, KnowsItsCamerasAndWhichRunTogether) {
  EXPECT_EQ(provider_->CreateCameraDeviceHwl(7, &device_), -EINVAL);
  EXPECT_NE(device_, nullptr);
  for (const auto& [other, expected] : {std::pair(1, true), std::pair(2, false)}) {
    std::vector<zch::CameraIdAndStreamConfiguration> configs(2);
    configs[0].camera_id = other;
    bool supported = !expected;
    EXPECT_EQ(provider_->CheckConcurrentStreamCombination(configs, &supported), OK);
    EXPECT_EQ(supported, expected);
  }
}

TEST_F(ProviderTest, EachCameraHasOneSessionAndAllShareABudget) {
  struct {
    std::unique_ptr<zch::CameraDeviceHwl> device;
    FakeDeviceManager* manager;
    Session session;
  } cameras[3], again;
  const auto create = [&](uint32_t id, auto& camera) {
    ASSERT_EQ(provider_->CreateCameraDeviceHwl(id, &camera.device), OK);
    camera.manager = manager_;
  };
  const auto open = [](auto& camera) {
    return camera.device->CreateCameraDeviceSessionHwlImpl(nullptr, &camera.session);
  };
  for (uint32_t id = 0; auto& camera : cameras) create(id++, camera);
  create(0, again);

  cameras[0].manager->can_open = false;
  EXPECT_EQ(open(cameras[0]), -ENOSYS);
  cameras[0].manager->can_open = true;
  EXPECT_EQ(open(cameras[0]), OK);
  EXPECT_EQ(open(again), -EBUSY);
  EXPECT_EQ(open(cameras[1]), OK);
  EXPECT_EQ(open(cameras[2]), -EUSERS);
  cameras[1].session.reset();
  cameras[2].manager->cost.conflicting_devices = {0};
  EXPECT_EQ(open(cameras[2]), -EBUSY);
  cameras[2].manager->cost.conflicting_devices = {1};
  EXPECT_EQ(open(cameras[2]), OK);
  EXPECT_THAT(cameras[0].manager->sole_sessions, ElementsAre(true, true));
  EXPECT_THAT(cameras[2].manager->sole_sessions, ElementsAre(false));

  cameras[0].device.reset();  // its session streams on, and no longer counts
  EXPECT_EQ(open(again), -EBUSY);
  EXPECT_EQ(open(cameras[1]), OK);
  cameras[1].session.reset();
  cameras[0].session.reset();
  EXPECT_EQ(open(again), OK);
}

TEST_F(ProviderTest, AnOpenCameraTakesTheTorchAway) {
  EXPECT_EQ(device_->TurnOnTorchWithStrengthLevel(6), -EINVAL);
  EXPECT_EQ(device_->TurnOnTorchWithStrengthLevel(5), OK);
  Session session;
  ASSERT_EQ(Open(&session), OK);
  EXPECT_EQ(manager_->level, 0);
  EXPECT_EQ(device_->TurnOnTorchWithStrengthLevel(1), -EBADMSG);
  session.reset();
  EXPECT_THAT(torch_, ElementsAre(TorchModeStatus::kAvailableOn, TorchModeStatus::kNotAvailable,
                                  TorchModeStatus::kAvailableOff));

  ASSERT_EQ(Open(&session), OK);
  EXPECT_EQ(device_->SetTorchMode(zch::TorchMode::kOn), OK);
  session.reset();
  EXPECT_EQ(torch_.back(), TorchModeStatus::kAvailableOn) << "it still shines";
}

TEST_F(ProviderTest, SessionsSeeTheDeviceStateOrTheForcedOne) {
  Session session;
  ASSERT_EQ(Open(&session), OK);
  provider_->ChangeDeviceState(2);
  for (const auto& [forced, expected] : {std::pair("4", 4u), std::pair("8", 2u), std::pair("-1", 2u)}) {
    platform::ScopedProperty state("vendor.camera.debug.force_device_state", forced);
    EXPECT_EQ(manager_->device_state_getter(), expected);
  }
}

TEST_F(ProviderTest, CharacteristicsAreCompletedAndNarrowed) {
  Put<uint8_t>(manager_->characteristics, ANDROID_REQUEST_AVAILABLE_CAPABILITIES, {11});
  Put<uint8_t>(manager_->characteristics, ANDROID_LOGICAL_MULTI_CAMERA_PHYSICAL_IDS, {'5', 0, '6', 0});
  platform::ScopedProperty off("vendor.camera.debug.rezaz_buffer_management", "false");
  std::unique_ptr<zch::HalCameraMetadata> metadata;
  ASSERT_EQ(device_->GetCameraCharacteristics(&metadata), OK);
  EXPECT_THAT(ValuesOf<int32_t>(*metadata, zch::kDefaultPhysicalCamId), ElementsAre(5));
  EXPECT_FALSE(metadata->Contains(ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION));

  manager_->zoom_limits = {{std::make_shared<SessionSettingCombination>(), 1, 4}};
  EXPECT_EQ(device_->GetSessionCharacteristics({{YuvStream(0, 1, 1)}}, &metadata), -ENOSYS);
  ASSERT_EQ(device_->GetSessionCharacteristics({{YuvStream(0)}}, &metadata), OK);
  EXPECT_THAT(ValuesOf<float>(*metadata, ANDROID_CONTROL_ZOOM_RATIO_RANGE), ElementsAre(1, 4));
}

// A graph that has done its work by the time a request has entered it.
Status Answer(FakeSessionManager& graph, const CaptureRequestRecord& request, bool fetch_buffers) {
  const uint32_t frame = request.frame_number;
  if (fetch_buffers) RETURN_IF_ERROR(graph.buffer_provider->RequestSingleStreamBuffer(0, frame));
  RETURN_IF_ERROR(graph.observer->OnImageFrameDone(false, frame, 0, {}, std::nullopt));
  for (const uint32_t part : {1, 2}) {
    RETURN_IF_ERROR(graph.observer->OnMetadataFrameDone(false, frame, 0,
                                                        std::make_shared<CameraMetadataImplementation>(), part, {}));
  }
  return graph.observer->OnShutterNotify(frame, 0, 1, 1, {});
}

TEST_F(ProviderTest, TheFrameworkStreamsThroughReconfigurationsWithEitherWayOfBuffers) {
  constexpr uint32_t kFramesPerConfiguration = 6;  // more than the stream has buffers
  for (const bool on_demand : {true, false}) {
    platform::ScopedProperty management("vendor.camera.debug.rezaz_buffer_management", on_demand ? "true" : "false");
    std::vector<uint32_t> shutters, images;
    std::unique_ptr<zch::CameraSession> camera;
    const auto on_result = [&](std::unique_ptr<zch::CaptureResult> result) {
      for (const zch::StreamBuffer& buffer : result->output_buffers) {
        if (buffer.buffer != nullptr) images.push_back(result->frame_number);
        camera->ReturnBuffer(buffer);
      }
    };
    camera = zch::CameraSession::Open(device_.get(), nullptr, on_result, [&](const zch::NotifyMessage& message) {
      shutters.push_back(std::get<zch::ShutterMessage>(message).frame_number);
    });
    ASSERT_NE(camera, nullptr);
    FakeSessionManager& graph = *manager_->session;
    graph.on_inject = [&](const auto& requests) { return Answer(graph, requests.at(0), on_demand); };

    std::vector<uint32_t> frames;
    for (int configuration = 0; configuration < 2; ++configuration) {
      ASSERT_EQ(camera->ConfigureStreams({{YuvStream(0)}}), OK);
      EXPECT_EQ(camera->ProcessRequest({.frame_number = 100, .output_buffers = {{0}}}), -EINVAL);
      for (uint32_t i = 0; i < kFramesPerConfiguration; ++i) {
        frames.push_back(frames.size());
        ASSERT_EQ(camera->ProcessRequest({frames.back(), MakeZchMetadata(), {}, {}, {{0}}}), OK);
      }
    }
    EXPECT_NE(camera->ConfigureStreams({{YuvStream(0, 1, 1)}}), OK);  // also delivers what is on its way
    EXPECT_EQ(shutters, frames);
    EXPECT_EQ(images, frames);
  }
}

}  // namespace
}  // namespace rezaz
