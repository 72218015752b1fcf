#include "rezaz/core/retiming/retiming_node.h"
#include "rezaz/api/thread/mutex.h"

#include <functional>
#include <future>
#include <set>
#include <sstream>
#include <thread>

#include "platform/android/graphics.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/request_translator/request_translator.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/test_support/manual_graph.h"
#include "rezaz/memory/framework_allocator.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

constexpr int32_t kStream = 3;
const CameraId kCamera(nullptr, 2, 2);

// Writes down what it is told: "S7" for a shutter, "M7" for final metadata, "I7" for an image; small letters for drops.
class Session : public SessionContext {
 public:
  Status OnShutterNotify(uint32_t request, const ShutterInfo& shutter, const CameraId&) override {
    last_shutter = shutter;
    return Note(shutter.IsDrop() ? 's' : 'S', request);
  }
  Status OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata, uint32_t request, const CameraId&,
                             uint32_t, const PhysicalMetadata&) override {
    return Note(metadata != nullptr ? 'M' : 'm', request);
  }
  Status OnImageFrameDone(std::vector<int32_t> fds, int32_t, uint32_t request, std::optional<int64_t>) override {
    last_fds = fds;
    return Note(fds.empty() ? 'i' : 'I', request);
  }
  uint32_t GetStreamInflightLimit(int32_t) const override { return stream_limit; }
  uint32_t GetFrontendInflightLimit(const CameraId&) const override {
    if (on_gate_check) std::exchange(on_gate_check, nullptr)();
    ++gate_checks;
    gate_checks.notify_all();
    return frontend_limit;
  }
  FrameworkAllocator* GetFrameworkAllocator() const override { return allocator.get(); }
  uint32_t GetPartialResultCount(const CameraId&) const override { return 1; }

  void OnFrameError(uint32_t, uint32_t, const std::vector<StreamGroupState>&, bool) override {}
  void UpdateHalMaxBuffers(const CameraId&, const absl::flat_hash_map<int32_t, int32_t>&) override {}
  void UpdateHalStreamUsage(const CameraId&, const absl::flat_hash_map<int32_t, uint64_t>&) override {}
  void UpdateHalPixelFormat(const CameraId&, int32_t, HalPixelFormat) override {}
  void LimitStreamInflightRequests(const absl::flat_hash_map<int32_t, uint32_t>&) override {}
  void LimitFrontendInflightRequests(const CameraId&, uint32_t) override {}
  DeviceContext* GetDeviceContext() const override { return nullptr; }
  GraphConfiguration* GetGraphConfiguration() const override { return nullptr; }
  std::shared_ptr<Allocator> GetGraphAllocator() const override { return nullptr; }
  const CameraId& GetCameraId() const override { return kCamera; }
  StatusOr<ThreadPool*> GetThreadPool() const override { return nullptr; }
  uint64_t GetSessionOpenArgument() const override { return 0; }
  bool IsSoleOpenSession() const override { return true; }
  int32_t GetStreamBufferPrefetchSize() const override { return 0; }
  std::shared_ptr<InternalCameraIdMap> GetInternalCameraIdMap() const override { return nullptr; }

  std::vector<std::string> TakeEvents() {
    MutexLock lock(mutex_);
    return std::exchange(events_, {});
  }

  const std::shared_ptr<FrameworkAllocator> allocator = *FrameworkAllocator::Create(nullptr, nullptr);
  uint32_t stream_limit = kNoInflightLimit;
  uint32_t frontend_limit = kNoInflightLimit;
  Status answer;
  ShutterInfo last_shutter;
  std::vector<int32_t> last_fds;
  mutable std::atomic<int> gate_checks = 0;
  mutable std::function<void()> on_gate_check;  // the next time only

 private:
  Status Note(char kind, uint32_t request) {
    MutexLock lock(mutex_);
    events_.push_back(StrCat(kind, request));
    return answer;
  }

  Mutex mutex_;
  std::vector<std::string> events_ ABSL_GUARDED_BY(mutex_);
};

struct FlushCountingAllocator : HeapAllocator {
  FlushCountingAllocator() : HeapAllocator("graph") {}
  void Flush() override { ++flushes; }
  int flushes = 0;
};

// The test stands for all nodes between the outputs of the retiming node and its inputs.
class RetimingNodeTest : public ::testing::Test {
 protected:
  void Start(RetimingNodeOptions options = {}) {
    GraphConfiguration configuration;
    ASSERT_OK(configuration.AddStream(
        kCamera, {.stream_id = kStream, .format = HalPixelFormat::BLOB, .width = 64, .height = 1}));
    ASSERT_OK_AND_ASSIGN(node_,
                         RetimingNode::Make("retiming", configuration, &session_, &translator_, allocator_, options));
    graph_.AddNode(node_);
    requests_ = graph_.AddSink(node_->request());
    modes_ = graph_.AddSink(node_->dpm_mode());
    shutters_ = graph_.Add<SourceNode<ShutterNotification>>("shutters", domain());
    metadata_ = graph_.Add<SourceNode<Metadata>>("metadata", domain());
    images_ = graph_.Add<SourceNode<Image>>("images", domain());
    PortProxy::ConnectOrDie(node_->shutter_notification(), shutters_->output());
    PortProxy::ConnectOrDie({node_->metadata_response(), node_->early_metadata_response()}, metadata_->output());
    PortProxy::ConnectOrDie(node_->GetInputStreamIndex(kStream), images_->output());
    graph_.StartAll();
  }

  const std::shared_ptr<TimeDomain>& domain() { return node_->request().port()->GetTimeDomain(); }

  static GraphRequestParam Request(uint32_t id) {
    return {.frame_number = id, .physical_camera_id = kCamera, .requested_output_streams = {kStream}};
  }

  template <typename T>
  static GraphRequestParam Request(uint32_t id, uint32_t tag, const T& value) {
    const auto settings = std::make_shared<CameraMetadataImplementation>();
    UpdateMetadataOrDie(tag, value, settings.get());
    GraphRequestParam request = Request(id);
    request.request_settings = settings;
    return request;
  }

  // Returns once the request is queued, and the node has looked at the limits.
  std::future<Status> InjectAside(std::vector<GraphRequestParam> params) {
    const int checks = session_.gate_checks;
    auto result = std::async(std::launch::async, [this, params] { return node_->InjectRequest(params); });
    session_.gate_checks.wait(checks);
    return result;
  }

  void SendShutter(int64_t number) {
    const auto shutter =
        std::make_shared<ShutterNotification>(0, kCamera, Nanoseconds(100), SensorFrameTiming(), -1, -1);
    shutter->SetTimestampsAndSignal(1000, 0, false, 0, 0);
    shutters_->port.SendPayload(number, shutter);
  }

  void SendMetadata(int64_t number) {
    const auto metadata = std::make_shared<CameraMetadataImplementation>();
    UpdateMetadataOrDie(ANDROID_SENSOR_TIMESTAMP, int64_t{900}, metadata.get());
    metadata_->port.SendPayload(number, Metadata(kCamera, metadata));
  }

  // All responses of a frame, with the image lost.
  void Answer(int64_t number) {
    SendShutter(number);
    SendMetadata(number);
    images_->port.SendDrop(number);
    graph_.RunUntilIdle();
  }

  // The ids of the requests that entered the graph; -1 for a dropped frame.
  std::vector<int64_t> SentRequests() {
    graph_.RunUntilIdle();
    std::vector<int64_t> ids;
    for (const auto& frame : requests_->frames) {
      ids.push_back(frame->IsFrameDrop() ? int64_t{-1} : (*frame->GetPayload<RequestPayload>())->request_id());
    }
    return ids;
  }

  const LogCapture log_;
  Session session_;
  RequestTranslator translator_;
  const std::shared_ptr<FlushCountingAllocator> allocator_ = std::make_shared<FlushCountingAllocator>();
  ManualGraph graph_;
  std::shared_ptr<RetimingNode> node_;
  std::shared_ptr<SinkNode> requests_, modes_;
  std::shared_ptr<SourceNode<ShutterNotification>> shutters_;
  std::shared_ptr<SourceNode<Metadata>> metadata_;
  std::shared_ptr<SourceNode<Image>> images_;
};

TEST_F(RetimingNodeTest, ServesOneCamera) {
  EXPECT_THAT(RetimingNode::Make("retiming", {}, &session_, nullptr, nullptr),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("configuration has: 0")));
  Start();
  EXPECT_DEATH(node_->InjectRequest({GraphRequestParam()}).IgnoreError(), "");
  EXPECT_EQ(domain()->GetId(), 2u);
}

TEST_F(RetimingNodeTest, ReturnsTheFrameworksBufferAndForgetsThatOfALostImage) {
  Start();
  FreeImageBuffer buffer;
  ASSERT_EQ(android::GraphicBufferAllocator::get().allocate(64, 1, 33, 1, 0, &buffer.native_handle, nullptr, "test"),
            0);
  buffer.fds = {buffer.native_handle->data[0]};
  buffer.size = {64, 1};
  buffer.hal_image_format = HalPixelFormat::BLOB;
  EXPECT_THAT(node_->InjectFreeImageBuffer(40, buffer), StatusIs(StatusCode::kNotFound));
  buffer.stream_id = kStream;
  const auto allocate = [&](uint32_t id) {
    return AllocateImage(*session_.allocator, {}, AllocationSpec(FrameworkImageRequest{id, kStream}), {});
  };

  ASSERT_OK(node_->InjectFreeImageBuffer(40, buffer));
  ASSERT_OK(node_->InjectRequest({Request(40)}));
  EXPECT_EQ(translator_.GetRequestId(domain(), 0, false), 40u);
  {
    ASSERT_OK_AND_ASSIGN(const std::shared_ptr<Image> image, allocate(40));
    images_->port.SendPayload(0, image);
    image->SignalFences(OkStatus());
  }
  graph_.RunUntilIdle();
  EXPECT_THAT(session_.TakeEvents(), IsEmpty()) << "before the shutter";
  SendShutter(0);
  graph_.RunUntilIdle();
  SendMetadata(0);
  graph_.RunUntilIdle();
  EXPECT_EQ(session_.last_fds, buffer.fds);
  EXPECT_EQ(session_.last_shutter.soe_timestamp, 900);
  EXPECT_EQ(session_.last_shutter.readout_timestamp, 1000);
  EXPECT_EQ(translator_.GetRequestId(domain(), 0, false), std::nullopt);

  ASSERT_OK(node_->InjectFreeImageBuffer(41, buffer));
  ASSERT_OK(node_->InjectRequest({Request(41)}));
  Answer(1);
  EXPECT_THAT(allocate(41), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(session_.TakeEvents(), ElementsAre("S40", "I40", "M40", "S41", "M41", "i41"));
  session_.allocator->Flush();
  android::GraphicBufferAllocator::get().free(buffer.native_handle);
}

// Or else the watchdog takes a long frame for a hang.
TEST_F(RetimingNodeTest, KnowsHowLongAManualFrameMayKeepTheSensor) {
  constexpr Tag<int64_t> kTimes[] = {ANDROID_SENSOR_EXPOSURE_TIME, ANDROID_SENSOR_FRAME_DURATION};
  Start();
  for (int64_t number = 0; const Tag<int64_t> time : kTimes) {
    const auto ask = [&](uint8_t ae_mode) {
      const auto settings = std::make_shared<CameraMetadataImplementation>();
      UpdateMetadataOrDie(ANDROID_CONTROL_AE_MODE, ae_mode, settings.get());
      UpdateMetadataOrDie(time, int64_t{500}, settings.get());
      GraphRequestParam request = Request(number);
      request.request_settings = settings;
      EXPECT_OK(node_->InjectRequest({request}));
      const std::optional<int64_t> longest = node_->GetMaxInflightManualExposureTime();
      Answer(number++);
      return longest;
    };
    EXPECT_EQ(ask(ANDROID_CONTROL_AE_MODE_ON), std::nullopt);
    EXPECT_EQ(ask(ANDROID_CONTROL_AE_MODE_OFF), 500);
    EXPECT_EQ(ask(ANDROID_CONTROL_AE_MODE_ON), 500);  // waits for the frame before
    EXPECT_EQ(ask(ANDROID_CONTROL_AE_MODE_ON), std::nullopt);
  }
}

TEST_F(RetimingNodeTest, RetiresOldestFirstAndShowsWhatIsMissing) {
  Start();
  GraphRequestParam manual = Request(41);
  const auto settings = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_MODE, uint8_t{ANDROID_CONTROL_AE_MODE_OFF}, settings.get());
  UpdateMetadataOrDie(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{500}, settings.get());
  manual.request_settings = settings;
  manual.requested_output_streams.clear();
  ASSERT_OK(node_->InjectRequest({Request(40, ANDROID_SENSOR_EXPOSURE_TIME, int64_t{900}), manual}));
  for (const int64_t number : {0, 1}) {
    SendShutter(number);
    SendMetadata(number);
  }
  graph_.RunUntilIdle();
  EXPECT_EQ(node_->GetInflightRequestCount(), 2u);
  EXPECT_EQ(node_->GetOldestInflightRequestId(), 40u);
  EXPECT_EQ(node_->GetMaxInflightManualExposureTime(), 500);
  std::ostringstream dump;
  node_->DumpInflightRequests(dump);
  EXPECT_THAT(dump.str(), HasSubstr(" Framework request id: 40\n - Image stream id 3 : not Received\n"));

  images_->port.SendDrop(0);
  graph_.RunUntilIdle();
  EXPECT_EQ(node_->GetInflightRequestCount(), 0u);
}

TEST_F(RetimingNodeTest, AShutterMakesRoomInTheFrontEnd) {
  session_.frontend_limit = 2;
  Start();
  ASSERT_OK(node_->InjectRequest({Request(40)}));
  ASSERT_OK(node_->InjectRequest({Request(41)}));
  auto third = InjectAside({Request(42)});
  SendMetadata(0);
  EXPECT_THAT(SentRequests(), ElementsAre(40, 41));
  SendShutter(0);
  EXPECT_THAT(SentRequests(), ElementsAre(40, 41, 42));
  EXPECT_OK(third.get());
}

TEST_F(RetimingNodeTest, LostMetadataDoesNotOvertakeTheShutter) {
  session_.frontend_limit = 1;
  Start();
  ASSERT_OK(node_->InjectRequest({Request(40)}));
  auto second = InjectAside({Request(41)});
  session_.on_gate_check = [&] {  // the shutter makes room before it goes out
    metadata_->port.SendDrop(0);
    graph_.RunUntilIdle();
  };
  SendShutter(0);
  graph_.RunUntilIdle();
  EXPECT_OK(second.get());
  EXPECT_THAT(session_.TakeEvents(), ElementsAre("S40", "m40"));
}

TEST_F(RetimingNodeTest, ABatchWaitsUntilItsStreamHasRoomForAllOfIt) {
  session_.stream_limit = 2;
  session_.frontend_limit = 0;
  Start();
  ASSERT_OK(node_->InjectRequest({Request(40)}));
  auto batch = InjectAside({Request(41), Request(42)});
  SendShutter(0);
  SendMetadata(0);
  EXPECT_THAT(SentRequests(), ElementsAre(40));
  images_->port.SendDrop(0);
  EXPECT_THAT(SentRequests(), ElementsAre(40, 41, 42));
  EXPECT_OK(batch.get());
}

TEST_F(RetimingNodeTest, AFlushLetsEverythingInAndEndsItWithErrors) {
  session_.frontend_limit = 1;
  Start();
  EXPECT_EQ(domain()->GetFlushMark(0, 0), (std::pair<int64_t, uint32_t>(-1, UINT32_MAX)));
  ASSERT_OK(node_->WaitFlushedRequestsDone(kCamera));

  ASSERT_OK(node_->InjectRequest({Request(40)}));
  auto blocked = InjectAside({Request(41)});
  EXPECT_EQ(domain()->GetFlushMark(0, 0), (std::pair<int64_t, uint32_t>(0, 40)));
  EXPECT_OK(blocked.get());
  ASSERT_OK(node_->InjectRequest({Request(42)}));
  EXPECT_THAT(SentRequests(), ElementsAre(40, 41, -1));

  auto drained = std::async(std::launch::async, [&] {
    EXPECT_OK(node_->WaitFlushedRequestsDone(kCamera));
    return session_.TakeEvents();
  });
  for (const int64_t number : {0, 1, 2}) Answer(number);
  EXPECT_THAT(drained.get(), ElementsAre("m40", "i40", "m41", "i41", "m42", "i42"));

  ASSERT_OK(node_->InjectRequest({Request(43)}));
  Answer(3);
  EXPECT_THAT(session_.TakeEvents(), ElementsAre("S43", "M43", "i43"));
}

TEST_F(RetimingNodeTest, AFlushDoesNotEndWhileARequestIsOnItsWayIn) {
  struct Analyzer : CameraPerformanceAnalyzer {
    void RecordRequestReceived(uint32_t, int64_t) override { on_received(); }
    std::function<void()> on_received;
  } analyzer;
  Start();
  node_->SetPerformanceAnalyzer(&analyzer);
  domain()->GetFlushMark(0, 0);
  std::future<Status> drained;
  analyzer.on_received = [&] {
    drained = std::async(std::launch::async, [&] { return node_->WaitFlushedRequestsDone(kCamera); });
    EXPECT_EQ(drained.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
  };
  EXPECT_OK(node_->InjectRequest({Request(40)}));
  Answer(0);
  EXPECT_OK(drained.get());
  EXPECT_THAT(session_.TakeEvents(), ElementsAre("m40", "i40"));
  node_->SetPerformanceAnalyzer(nullptr);
}

// The camera has taken other frames with their numbers.
TEST_F(RetimingNodeTest, PerformanceRecordsTakeNoFrameThatComesBackForTheCameras) {
  struct Analyzer : CameraPerformanceAnalyzer {
    void RecordRequestReceived(uint32_t camera, int64_t) override { cameras.insert(camera); }
    void RecordFrameworkResponse(uint32_t camera, int64_t, uint32_t, const MetadataSizes&) override {
      cameras.insert(camera);
    }
    void RecordPortDrop(uint32_t camera, int64_t, std::string_view, std::string_view, uint64_t, bool) override {
      cameras.insert(camera);
    }
    std::set<uint32_t> cameras;
  } analyzer;
  Start({.is_reprocessing = true});
  node_->SetPerformanceAnalyzer(&analyzer);
  ASSERT_OK(node_->InjectRequest({Request(40)}));
  Answer(0);
  EXPECT_THAT(analyzer.cameras, ElementsAre(2 | TimeDomain::kReturnedFrames));
  node_->SetPerformanceAnalyzer(nullptr);
}

TEST_F(RetimingNodeTest, TheShutterOfAFillerFrameNeedsNoTimes) {
  Start({.batch_size = 2, .pad_batches = true});
  ASSERT_OK(node_->InjectRequest({Request(40)}));
  Answer(0);
  const auto shutter = std::make_shared<ShutterNotification>(
      0, kCamera, ExposureSet<Duration>(rezaz_api::ExposureMode::kTripleExposure), SensorFrameTiming(), -1, -1);
  shutter->SignalWithCurrentTimeIfPending();
  ASSERT_FALSE(shutter->GetStartOfExposureTimestamp().ok());
  shutters_->port.SendPayload(1, shutter);
  graph_.RunUntilIdle();
  EXPECT_THAT(session_.TakeEvents(), ElementsAre("S40", "M40", "i40"));
}

TEST_F(RetimingNodeTest, ARefusedResultHoldsNothingUp) {
  session_.answer = InternalError("unknown request");
  Start();
  ASSERT_OK(node_->InjectRequest({Request(40), Request(41)}));
  Answer(0);
  Answer(1);
  EXPECT_EQ(session_.TakeEvents().size(), 6u);
  EXPECT_EQ(node_->GetInflightRequestCount(), 0u);
  EXPECT_THAT(log_.text(), HasSubstr("unknown request"));
}

TEST_F(RetimingNodeTest, AStopReleasesAllWhoWaitAndLeavesNothingForTheNextStart) {
  session_.frontend_limit = 1;
  Start();
  ASSERT_OK(node_->InjectRequest({Request(40)}));
  auto blocked = InjectAside({Request(41)});
  auto drained = std::async(std::launch::async, [&] { return node_->WaitFlushedRequestsDone(kCamera); });
  graph_.StopAll();
  EXPECT_THAT(blocked.get(), StatusIs(StatusCode::kCancelled, "RetimingNode stopped"));
  EXPECT_OK(drained.get());
  EXPECT_EQ(translator_.GetRequestId(domain(), 0, false), std::nullopt);

  graph_.StartAll();
  ASSERT_OK(node_->InjectRequest({Request(0)}));
  Answer(0);
  EXPECT_THAT(SentRequests(), ElementsAre(0));
  EXPECT_THAT(session_.TakeEvents(), ElementsAre("S0", "M0", "i0"));
  EXPECT_EQ(GetPowerModeFromFrame(*modes_->frames.at(0)), PowerMode::kNormal);
}

TEST_F(RetimingNodeTest, AnnouncesEachChangeOfThePowerMode) {
  using enum PowerMode;
  using enum ThrottlingSeverity;
  const struct {
    ThrottlingSeverity severity;
    int32_t requested;
    PowerMode announced;
  } steps[] = {
      {kNone, -1, kNormal},  // there is no mode to keep
      {kNone, 1, kUndefined},         {kLight, 0, kLowPowerLight},
      {kEmergency, -1, kUndefined},   {kEmergency, 0, kLowPowerExtreme},
      {kNone, 4, kStandby},           {kLight, 4, kUndefined},
      {kNone, 99, kNormal},           {kNone, -7, kUndefined},
      {kModerate, 5, kLowPowerUltra},
  };
  Start();
  uint32_t id = 0;
  for (const auto& [severity, requested, announced] : steps) {
    GraphRequestParam request = Request(++id, rezaz_vendor_tags::kDpmMode, requested);
    request.throttling_state.severity = severity;
    ASSERT_OK(node_->InjectRequest({request}));
    graph_.RunUntilIdle();
    EXPECT_EQ(GetPowerModeFromFrame(*modes_->frames.back()), announced) << id;
    EXPECT_EQ(GetPowerModeUpdateInfo(*modes_->frames.back()).framework_request_id, id);
  }
}

TEST_F(RetimingNodeTest, StandbyReleasesMemoryUnlessTheCameraIsAboutToReturn) {
  Start();
  const auto standby = [](uint32_t id) { return Request(id, rezaz_vendor_tags::kDpmMode, PowerMode::kStandby); };
  ASSERT_OK(
      node_->InjectRequest({standby(40), Request(41, rezaz_vendor_tags::kDpmMode, PowerMode::kNormal), standby(42)}));
  Answer(0);
  Answer(1);
  EXPECT_EQ(allocator_->flushes, 0);
  Answer(2);
  EXPECT_EQ(allocator_->flushes, 1);
}

TEST_F(RetimingNodeTest, FillerFramesHaveNumbersButNoResponses) {
  Start({.batch_size = 4, .response_window = 2});
  const auto at_rates = [](uint32_t id, int32_t low, int32_t high) {
    return Request(id, ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{low, high});
  };
  ASSERT_OK(node_->InjectRequest({at_rates(40, 30, 120), at_rates(41, 120, 120), at_rates(42, 0, 120)}));
  EXPECT_THAT(SentRequests(), ElementsAre(40, -1, -1, -1, 41, 42));
  EXPECT_EQ(modes_->frames.size(), 6u);
  for (int64_t number = 0; number < 5; ++number) Answer(number);
  EXPECT_THAT(session_.TakeEvents(), ElementsAre("i40", "S40", "M40", "i41"));
  Answer(5);
  EXPECT_EQ(node_->GetInflightRequestCount(), 0u);

  ASSERT_OK(node_->InjectRequest({at_rates(43, 1, INT32_MAX)}));
  EXPECT_LT(SentRequests().size(), 100u);
}

TEST_F(RetimingNodeTest, ABatchIsFilledUpByItsFrames) {
  Start({.batch_size = 4, .pad_batches = true});
  ASSERT_OK(node_->InjectRequest({Request(40, ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{15, 30})}));
  ASSERT_OK(node_->InjectRequest({Request(41, ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{30, 30})}));
  EXPECT_THAT(SentRequests(), ElementsAre(40, -1, -1, -1, 41, -1, -1, -1));
}

TEST_F(RetimingNodeTest, ABatchCanBeAnsweredAsSoonAsItsFirstFrameIsOut) {
  struct Analyzer : CameraPerformanceAnalyzer {
    void RecordPortDrop(uint32_t, int64_t frame_number, std::string_view, std::string_view port, uint64_t,
                        bool) override {
      if (port == "request" && frame_number == 0) on_first_request();
    }
    std::function<void()> on_first_request;
  } analyzer;
  Start({.batch_size = 2});
  node_->SetPerformanceAnalyzer(&analyzer);
  analyzer.on_first_request = [&] {
    for (const int64_t number : {0, 1}) Answer(number);
  };
  ASSERT_OK(node_->InjectRequest({Request(40), Request(41)}));
  EXPECT_THAT(session_.TakeEvents(), ElementsAre("S40", "M40", "i40", "S41", "M41", "i41"));
  EXPECT_EQ(node_->GetInflightRequestCount(), 0u);
  node_->SetPerformanceAnalyzer(nullptr);
}

TEST_F(RetimingNodeTest, FramesOfALogicalCameraCarryItsStateAlsoWhenTheyPadABatch) {
  Start({.batch_size = 2, .pad_batches = true});
  MulticamState state = {
      .lead_camera_id = 2, .num_followers = 1, .multicam_frame_number = 77, .fps_decimation_factor = 2};
  state.followers[0].camera_id = state.requested_camera_ids[4] = state.virtual_transitions[0].to = 5;
  ASSERT_OK(node_->InjectRequest({Request(40, rezaz_vendor_tags::kMulticamState, state.bytes())}));
  EXPECT_THAT(SentRequests(), ElementsAre(40, -1));
  for (const auto& frame : {requests_->frames[0], requests_->frames[1], modes_->frames[0], modes_->frames[1]}) {
    ASSERT_OK_AND_ASSIGN(const Frame::MulticamState* carried, frame->GetMulticamState());
    EXPECT_EQ(carried->follower_camera_id, 5u);
    EXPECT_EQ(carried->multicam_frame_number, 77);
    EXPECT_THAT(carried->active_camera_ids, ElementsAre(5));
  }
  EXPECT_EQ(GetVirtualTransitionCameraInfo(*modes_->frames[0])[0].to, 5);
  EXPECT_THAT(log_.text(), HasSubstr("decimation factor from 1 to 2 at frame number 0"));
}

TEST_F(RetimingNodeTest, AnswersEveryRequestOnceUnderSeveralWorkersAndFlushes) {
  constexpr int64_t kRequests = 1500;
  session_.frontend_limit = 2;
  session_.stream_limit = 3;
  Start();
  std::atomic<bool> done = false;
  std::vector<std::jthread> threads;
  const auto repeat = [&](auto step) {
    threads.emplace_back([&done, step]() mutable {
      while (!done) {
        step();
        std::this_thread::yield();
      }
    });
  };
  for (int worker = 0; worker < 3; ++worker) repeat([&] { graph_.RunOne(); });
  repeat([&, number = int64_t{0}]() mutable {
    if (number > node_->request().port()->GetCounters().last_frame_produced) return;
    images_->port.SendDrop(number);
    SendMetadata(number);
    SendShutter(number++);
    node_->HasResponsesBeingSent();
  });
  for (uint32_t id = 0; id < kRequests; ++id) {
    EXPECT_OK(node_->InjectRequest({Request(id)}));
    if (id % 100 == 50) domain()->GetFlushMark(0, 0);
    if (id % 100 == 55) EXPECT_OK(node_->WaitFlushedRequestsDone(kCamera));
  }
  EXPECT_OK(node_->WaitFlushedRequestsDone(kCamera));
  done = true;
  threads.clear();

  int64_t next_metadata = 0, next_image = 0;
  for (const std::string& event : session_.TakeEvents()) {
    if (event[0] == 'i') EXPECT_EQ(event.substr(1), StrCat(next_image++));
    if (std::tolower(event[0]) == 'm') EXPECT_EQ(event.substr(1), StrCat(next_metadata++));
  }
  EXPECT_EQ(next_metadata, kRequests);
  EXPECT_EQ(next_image, kRequests);
}

}  // namespace
}  // namespace rezaz
