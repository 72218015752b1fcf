/*
 * Drives one camera session from both ends and compares what it says in return. Requests go in
 * through Submit, the fake session manager records what reaches the graph, and Shutter, Part and
 * Image report back through that manager's observer. The fixture's callbacks turn the answers into
 * short texts such as "5 part 1" in one shared list, so a test checks content and order together,
 * and reading the list with Heard empties it. Configure has to come before a buffer is made for a
 * stream, because the buffer is sized from the streams it stores. Hooks on the fake let a test act
 * in the middle of a stop, an injection or a flush.
 */
#include "rezaz_hwl/session/camera_device_session_hwl_impl.h"
#include "rezaz/api/thread/mutex.h"

#include <future>
#include <thread>

#include "platform/android/mapper5.h"
#include "platform/camera_framework/buffer_allocator.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/utils/active_camera_count.h"
#include "rezaz_hwl/session/active_camera_device_tracker.h"
#include "rezaz_hwl/session/power_hal_slot.h"
#include "rezaz_hwl/test_support/fake_session_manager.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using ::testing::UnorderedElementsAre;
using Request = zch::HwlPipelineRequest;

constexpr uint32_t kCamera = 0;
// Stream ids. A bare {kYuv} in a request sets the stream id alone, so that output starts without a
// buffer and is described with buffer id 0.
constexpr int32_t kYuv = 0;
constexpr int32_t kJpeg = 1;

std::string Describe(const zch::NotifyMessage& message) {
  if (const auto* shutter = std::get_if<zch::ShutterMessage>(&message))
    return StrCat(shutter->frame_number, " shutter");
  // The error code is the index, so the words must keep the order of the enum: code 2 reads
  // "request". A code above 4 would read past the table.
  constexpr const char* kLost[] = {"", "device", "request", "result", "buffer"};
  const auto& error = std::get<zch::ErrorMessage>(message);
  return StrCat(error.frame_number, " lost ", kLost[static_cast<int>(error.error_code)]);
}

// Metadata is optional in a result, and buffers follow it in a fixed order, outputs before inputs.
// A result for frame 5 with output buffer 3 and input buffer 2 reads "5 image 3 input 2".
std::string Describe(const std::unique_ptr<zch::HwlPipelineResult>& result) {
  std::string text = StrCat(result->frame_number);
  if (result->result_metadata != nullptr) StrAppend(&text, " part ", result->partial_result);
  for (const auto& buffer : result->output_buffers) {
    StrAppend(&text, buffer.status == zch::BufferStatus::kOk ? " image " : " unfilled ", buffer.buffer_id);
  }
  for (const auto& buffer : result->input_buffers) StrAppend(&text, " input ", buffer.buffer_id);
  return text;
}

// The test plays both the framework and the graph.
class SessionTest : public ::testing::Test {
 protected:
  SessionTest() {
    auto manager = std::make_unique<FakeSessionManager>();
    // Taken before the move: the session owns the fake from then on, and this plain pointer is
    // valid until session_ is reset.
    manager_ = manager.get();
    session_ = CameraDeviceSessionHwlImpl::Create(kCamera, std::move(manager), nullptr, [] { return 0; });
    // A fetch is answered with one newly allocated buffer, whose id then shows in the texts which
    // fetch it came from. A return is described by the first buffer of its list.
    session_->SetSessionCallbacks({
        .buffer_request =
            [this](int32_t stream_id, uint32_t, std::vector<zch::StreamBuffer>* buffers, uint32_t) {
              buffers->push_back(NewBuffer(stream_id));
              return OK;
            },
        .buffer_return = [this](const auto& buffers) { Hear(StrCat("returned ", buffers.at(0).buffer_id)); },
    });
  }

  ~SessionTest() override {
    // Closing the session can still answer open requests, which needs the list and its mutex, so
    // it happens here while the members exist and before the buffers are freed.
    session_.reset();
    allocator_.FreeBuffers(handles_);
  }

  // Returns the first status that is not OK. The build runs only after an accepted configuration,
  // and hal_streams_ is filled only after a successful build.
  status_t Configure(const zch::StreamConfiguration& config) {
    // Generic, so that it serves lists of results and lists of messages alike. The brackets tell a
    // list of one from a single callback.
    const auto hear_batch = [this](const auto& batch) {
      std::vector<std::string> texts;
      for (const auto& item : batch) texts.push_back(Describe(item));
      Hear("[" + StrJoin(texts, ", ") + "]");
    };
    const zch::HwlPipelineCallback callback = {
        [this](auto result) { Hear(Describe(result)); }, hear_batch,
        [this](uint32_t, const auto& message) { Hear(Describe(message)); }, hear_batch,
        [this](uint32_t frame, const auto&) { Hear(StrCat(frame, " override")); }};
    // Stored before the session is called, and kept even when it refuses, because NewBuffer looks
    // up size and format here.
    streams_ = config.streams;
    uint32_t id = 0;
    status_t status = session_->ConfigurePipeline(kCamera, callback, config, config, &id);
    if (status == OK) status = session_->BuildPipelines();
    return status == OK ? session_->GetConfiguredHalStream(id, &hal_streams_) : status;
  }

  void ConfigureHighSpeedBatchesOf4() {
    // The session was created in the constructor, so this capability has to be picked up during
    // configuration, not at creation.
    Put<uint8_t>(manager_->characteristics, ANDROID_REQUEST_AVAILABLE_CAPABILITIES,
                 {ANDROID_REQUEST_AVAILABLE_CAPABILITIES_CONSTRAINED_HIGH_SPEED_VIDEO});
    zch::StreamConfiguration config = {
        {YuvStream(kYuv)}, zch::StreamConfigurationMode::kConstrainedHighSpeed, MakeZchMetadata()};
    config.streams[0].usage = kVideoEncoderUsage;
    Put<int32_t>(*config.session_params, ANDROID_CONTROL_AE_TARGET_FPS_RANGE, {120, 120});
    ASSERT_EQ(Configure(config), OK);
  }

  // Their ids count from 1.
  zch::StreamBuffer NewBuffer(int32_t stream_id, uint32_t compression = 0) {
    // The stream must be part of the latest configuration. An unknown id would dereference the end
    // iterator.
    const zch::Stream& stream = *std::ranges::find(streams_, stream_id, &zch::Stream::id);
    zch::BufferDescriptor descriptor = {stream.width, stream.height, stream.format, 0, 1};
    // A BLOB buffer is a single row of buffer_size bytes; the picture's width and height do not
    // describe its memory.
    if (stream.format == PixelFormat::BLOB) descriptor = {stream.buffer_size, 1, PixelFormat::BLOB, 0, 1};
    if (compression != 0) descriptor.vendor_options = {{"orlex.gralloc.compression", compression}};
    return NewBuffer(stream_id, descriptor);
  }

  zch::StreamBuffer NewBuffer(int32_t stream_id, const zch::BufferDescriptor& descriptor) {
    // The id is the number of handles after this allocation, so the buffer with id n is handles_[n
    // - 1]. That holds as long as a descriptor yields one handle.
    CHECK_EQ(allocator_.AllocateBuffers(descriptor, &handles_), OK);
    return {.stream_id = stream_id, .buffer_id = handles_.size(), .buffer = handles_.back()};
  }

  static Request MakeRequest(uint32_t frame, std::vector<zch::StreamBuffer> outputs) {
    Request request = {.frame_number = frame, .settings = MakeZchMetadata(), .output_buffers = std::move(outputs)};
    // The scene mode is a marker that the first test looks for in the settings the graph receives.
    // Tests that need a request without settings build it by hand.
    Put<uint8_t>(*request.settings, ANDROID_CONTROL_SCENE_MODE, {3});
    return request;
  }

  status_t Submit(Request request) { return session_->SubmitRequest(request); }
  // The time matters: a shutter at time 0 is answered as a lost request, as the short batch shows.
  Status Shutter(uint32_t frame, int64_t time = 1) {
    return manager_->observer->OnShutterNotify(frame, kCamera, time, time, {});
  }
  // Requests here have two parts of metadata, and part 2 is the last.
  Status Part(uint32_t frame, uint32_t part, bool dropped = false) {
    return manager_->observer->OnMetadataFrameDone(dropped, frame, kCamera,
                                                   std::make_shared<CameraMetadataImplementation>(), part, {});
  }
  Status Image(uint32_t frame, int32_t stream, bool dropped = false) {
    // The 77 is read back from the metadata of the filled buffer in the first test.
    return manager_->observer->OnImageFrameDone(dropped, frame, stream, {}, 77);
  }

  void Hear(std::string text) {
    // Reports come from several threads at once in some tests, so the list is guarded.
    MutexLock lock(mutex_);
    heard_.push_back(std::move(text));
  }
  // Looks without emptying, for hooks that wait until a certain number of answers has arrived.
  size_t CountHeard() {
    MutexLock lock(mutex_);
    return heard_.size();
  }
  std::vector<std::string> Heard() {
    MutexLock lock(mutex_);
    // Leaves an empty list behind, so the next check sees only what came after this one.
    return std::exchange(heard_, {});
  }

  LogCapture log_;
  Mutex mutex_;
  std::vector<std::string> heard_ ABSL_GUARDED_BY(mutex_);
  zch::PlatformBufferAllocator allocator_;
  std::vector<buffer_handle_t> handles_;
  std::vector<zch::Stream> streams_;
  std::vector<zch::HalStream> hal_streams_;
  // Owned by session_, so it must not be used once a test has reset the session.
  FakeSessionManager* manager_;
  std::unique_ptr<CameraDeviceSessionHwlImpl> session_;
};

TEST_F(SessionTest, ARequestGoesToTheGraphAndComesBackOnce) {
  const zch::Stream input = {
      .id = 2, .stream_type = zch::StreamType::kInput, .width = 64, .height = 48, .format = PixelFormat::RAW10};
  ASSERT_EQ(Configure({{YuvStream(kYuv), JpegStream(kJpeg), input}}), OK);
  EXPECT_EQ(manager_->streams[0].stream_type, rezaz_api::StreamType::kOutput);
  EXPECT_EQ(manager_->streams[2].stream_type, rezaz_api::StreamType::kInput);
  EXPECT_EQ(hal_streams_[1].override_data_space, android::ui::Dataspace::JFIF);

  // Buffer ids follow the order of creation: the YUV output gets 1, the input gets 2, and the JPEG
  // output, which has no buffer yet, gets 3 when the graph fetches it.
  Request request = MakeRequest(5, {NewBuffer(kYuv), {.stream_id = kJpeg}});
  request.input_buffers = {NewBuffer(input.id)};
  Put<uint8_t>(*request.settings, zch::kOutputIntent, {1});
  // Removing the buffer before the submission makes the next request carry its file descriptor to
  // the graph.
  session_->RemoveBuffer(handles_[1]);
  ASSERT_EQ(Submit(std::move(request)), OK);
  const CaptureRequestRecord& record = manager_->injections.at(0).at(0);
  // The input stream, id 2, is not among the outputs.
  EXPECT_THAT(record.output_stream_ids, UnorderedElementsAre(kYuv, kJpeg));
  EXPECT_THAT(record.removed_buffer_fds, ElementsAre(handles_[1]->data[0]));
  EXPECT_THAT(record.settings->GetEntryData<uint8_t>(rezaz_vendor_tags::kRequestedSceneMode), ElementsAre(3));
  // For 64 by 48 pixels, luma takes 64 * 48 = 3072 bytes and the interleaved chroma, at half the
  // height, 64 * 24 = 1536.
  EXPECT_THAT(manager_->free_buffers.at(0).plane_sizes, ElementsAre(64 * 48, 64 * 24));
  EXPECT_EQ(manager_->free_buffers[0].chroma_order, ImageFormat::InterleavedChromaOrder::kCrCb);

  EXPECT_OK(Shutter(5));
  EXPECT_OK(Part(5, 1));
  EXPECT_OK(Image(5, kYuv));
  // The stream has had its picture for this frame. The second report is refused and leaves no
  // trace in the list.
  EXPECT_FALSE(Image(5, kYuv).ok());
  EXPECT_OK(Part(5, 2));
  EXPECT_OK(manager_->buffer_provider->RequestSingleStreamBuffer(kJpeg, 5));
  EXPECT_OK(Image(5, kJpeg));
  // The JPEG picture was the last thing owed, so the request is closed and a further part finds
  // nothing to belong to.
  EXPECT_FALSE(Part(5, 2).ok());
  session_->DestroyPipelines();
  // The input buffer comes back with the last picture, not with the first.
  EXPECT_THAT(Heard(), ElementsAre("5 shutter", "5 part 1", "5 image 1", "5 part 2", "5 image 3 input 2"));
  EXPECT_EQ(platform::BufferMetadataValue(handles_[0]), 77u);
  EXPECT_THAT(manager_->power_hal->calls, ElementsAre("CAMERA_SHOT 300", "CAMERA_SHOT off"));
  EXPECT_THAT(manager_->steps, ElementsAre("build", "start", "stop", "destroy"));
}

TEST_F(SessionTest, ARequestThatFindsTheGraphStoppedForAFrontCameraWaitsForItsRestart) {
  manager_->physical_ids = {2};
  manager_->lens_type = LensType::kTele;
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  manager_->on_inject = [&](const auto&) {
    // An injection into the stopped graph would be cancelled, so the submission can return OK only
    // if it was held back until the graph started again.
    return manager_->steps.back() == "stop" ? CancelledError("stopped") : OkStatus();
  };
  std::future<status_t> submission;
  manager_->on_step = [&](std::string_view step) {
    // Acts on the first stop alone. The future is valid from then on, which keeps a second stop
    // from launching another request.
    if (step != "stop" || submission.valid()) return;
    submission = std::async(std::launch::async, [&] { return Submit(MakeRequest(1, {{kYuv}})); });
    // The limit is essential: the restart comes after this hook returns, so waiting here for the
    // result would block both sides. The time lets the other thread reach the stopped graph.
    submission.wait_for(std::chrono::milliseconds(100));  // in vain
  };
  FakeSessionManager front;
  ActiveCameraDeviceTracker& tracker = ActiveCameraDeviceTracker::GetInstance();
  EXPECT_EQ(tracker.AddCamera(1, {.session_manager = &front, .is_front_camera = true}), OK);
  EXPECT_EQ(submission.get(), OK);
  // The hook refers to the local future, which is gone by the time the fixture closes the session.
  manager_->on_step = nullptr;  // the fixture stops the graph once more
  // The tracker outlives the test and holds the address of the local front manager, so the entry
  // has to go first.
  tracker.RemoveCamera(1);
}

TEST_F(SessionTest, BadRequestsAreRefusedAndTheNextGoodOneIsServed) {
  EXPECT_EQ(Submit(MakeRequest(1, {{kYuv}})), -ENODEV);
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  EXPECT_EQ(Submit({.frame_number = 1, .output_buffers = {{kYuv}}}), -EINVAL) << "the first needs settings";
  ASSERT_EQ(Submit(MakeRequest(1, {{kYuv}})), OK);

  // A valid native handle that did not come from the graphics allocator, for the case below that
  // needs one.
  const std::unique_ptr<native_handle_t, decltype(&native_handle_delete)> foreign(native_handle_create(2, 0),
                                                                                  native_handle_delete);
  // Each entry spoils one thing in an otherwise good request, so a refusal can be traced to that
  // one fault.
  const std::pair<const char*, std::function<void(Request&)>> kFaults[] = {
      {"no buffers", [](Request& r) { r.output_buffers.clear(); }},
      {"unknown stream", [](Request& r) { r.output_buffers.push_back({7}); }},
      {"stream twice", [](Request& r) { r.output_buffers.push_back({kYuv}); }},
      {"output as input", [](Request& r) { r.input_buffers.push_back({kYuv}); }},
      {"unknown pipeline", [](Request& r) { r.pipeline_id = 1; }},
      {"repeated frame", [](Request& r) { r.frame_number = 1; }},
      {"reserved frame", [](Request& r) { r.frame_number = UINT32_MAX; }},
      {"no graphics buffer", [&](Request& r) { r.output_buffers[0].buffer = foreign.get(); }},
      {"broken settings",
       [](Request& r) { std::memset(const_cast<camera_metadata_t*>(r.settings->GetRawCameraMetadata()), 0, 8); }},
  };
  for (const auto& [name, spoil] : kFaults) {
    // All of them use frame 2, except where the fault is the frame number itself. A refused
    // request must not use up its number, since frame 2 is submitted again afterwards.
    Request request = MakeRequest(2, {{kYuv}});
    spoil(request);
    EXPECT_EQ(Submit(std::move(request)), -EINVAL) << name;
  }

  ASSERT_EQ(Submit({.frame_number = 2, .output_buffers = {{kYuv}}}), OK);
  ASSERT_THAT(manager_->injections, SizeIs(2));
  // A request without settings takes over those of the last accepted request. The comparison is of
  // the pointers, so both records share one object.
  EXPECT_EQ(manager_->injections[1].at(0).settings, manager_->injections[0][0].settings);
  // A refusal is told by the status alone; no callback follows.
  EXPECT_THAT(Heard(), IsEmpty());
}

// A buffer of the wrong size or format does not fail the submission. It reaches the graph with an
// acquire fence that carries the error. The good buffer stands between bad ones to show that
// neither side affects it.
TEST_F(SessionTest, ABufferThatDoesNotFitItsStreamIsNeverAcquiredAndSpoilsNoOther) {
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  const struct {
    zch::BufferDescriptor descriptor;
    bool usable;
  } kBuffers[] = {
      {{32, 24, PixelFormat::YCBCR_420_888, 0, 1}, false},
      {{64, 48, PixelFormat::RAW10, 0, 1}, false},
      {{64, 48, PixelFormat::YCBCR_420_888, 0, 1}, true},
      {{64, 24, PixelFormat::YCBCR_420_888, 0, 1}, false},
  };
  for (uint32_t frame = 0; const auto& [descriptor, usable] : kBuffers) {
    ASSERT_EQ(Submit(MakeRequest(++frame, {NewBuffer(kYuv, descriptor)})), OK);
    const FreeImageBuffer& buffer = manager_->free_buffers.back();
    // Waits for no time at all, so the verdict has to be there as soon as Submit returns.
    EXPECT_EQ(buffer.acquire_fence->WaitForDone(ZeroDuration())->ok(), usable) << frame;
    // The size is that of the buffer, not of the stream: 32 by 24 for the first, though the stream
    // is 64 by 48.
    EXPECT_EQ(buffer.size, Size(descriptor.width, descriptor.height)) << frame;
  }
}

TEST_F(SessionTest, RefusesAForeignCameraAndASecondBuild) {
  const zch::StreamConfiguration config = {{YuvStream(kYuv)}};
  uint32_t id = 0;
  EXPECT_EQ(session_->ConfigurePipeline(kCamera + 1, {}, config, config, &id), -EINVAL);
  ASSERT_EQ(Configure(config), OK);
  // The refused second build leaves the first graph running, which the submission below relies on.
  EXPECT_EQ(session_->BuildPipelines(), -EEXIST);
  EXPECT_EQ(Submit(MakeRequest(1, {{kYuv}})), OK);
}

TEST_F(SessionTest, AFailedConfigurationOrBuildLeavesTheSessionUsable) {
  zch::Stream odd = YuvStream(kYuv);
  odd.data_space = android::ui::Dataspace{3};
  EXPECT_EQ(Configure({{odd}}), -EINVAL);
  // An odd width; in 4:2:0 the chroma has half the width of the luma.
  EXPECT_EQ(Configure({{YuvStream(kYuv, 63, 48)}}), -EINVAL);
  EXPECT_EQ(Configure({{YuvStream(kYuv)}, zch::StreamConfigurationMode::kConstrainedHighSpeed}), -EINVAL);
  // Here the configuration is accepted and the graph fails as it starts. The request below then
  // finds no graph to go to.
  manager_->failing_step = "start";
  EXPECT_EQ(Configure({{YuvStream(kYuv)}}), -EINVAL);
  EXPECT_EQ(Submit(MakeRequest(1, {{kYuv}})), -ENODEV);

  // Clears away what the failed build left before the streams are configured anew.
  session_->DestroyPipelines();
  manager_->failing_step = "";
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  EXPECT_EQ(Submit(MakeRequest(1, {{kYuv}})), OK);
  // The count belongs to the process. The session is in it once, however many configurations were
  // tried.
  EXPECT_EQ(active_camera_count, 1u);
  session_.reset();
  EXPECT_EQ(active_camera_count, 0u);
  // The request never had a shutter, so one request error covers it. Its output never had a buffer
  // either, hence id 0.
  EXPECT_THAT(Heard(), ElementsAre("1 lost request", "1 unfilled 0")) << "closing ends what is open";
}

TEST_F(SessionTest, SnapshotsKeepTheirPowerBoostWhenAnotherCameraCloses) {
  auto other = std::make_unique<FakeSessionManager>();
  other->power_hal = manager_->power_hal;
  // Both sessions share one power HAL. The second is created and closed in the same statement, and
  // the slot of the process must still hold the HAL for the first.
  CameraDeviceSessionHwlImpl::Create(kCamera + 1, std::move(other), nullptr, [] { return 0; }).reset();
  EXPECT_EQ(GetProcessPowerHal(), manager_->power_hal);
}

TEST_F(SessionTest, StreamsThatWereNeverBuiltEndWithTheirPipelines) {
  const zch::StreamConfiguration config = {{YuvStream(kYuv)}};
  uint32_t id = 0;
  ASSERT_EQ(session_->ConfigurePipeline(kCamera, {}, config, config, &id), OK);
  session_->DestroyPipelines();
  // The streams are released without a stop or destroy, as there was no graph.
  EXPECT_THAT(manager_->steps, ElementsAre("release"));
}

TEST_F(SessionTest, ABufferThatIsFetchedAgainDisplacesTheFirstWithoutLosingIt) {
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  ASSERT_EQ(Submit(MakeRequest(1, {{kYuv}})), OK);
  EXPECT_OK(manager_->buffer_provider->RequestSingleStreamBuffer(kYuv, 1));
  EXPECT_OK(manager_->buffer_provider->RequestSingleStreamBuffer(kYuv, 1));
  EXPECT_OK(Image(1, kYuv));
  // The second fetch hands buffer 1 back unused, and the picture is delivered in buffer 2. Both
  // are accounted for.
  EXPECT_THAT(Heard(), ElementsAre("returned 1", "1 image 2"));
}

TEST_F(SessionTest, DropsBecomeErrorsAndWhatIsOpenEndsWithThePipelines) {
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  for (const uint32_t frame : {1, 2, 3}) ASSERT_EQ(Submit(MakeRequest(frame, {NewBuffer(kYuv)})), OK);
  EXPECT_OK(Shutter(1));
  EXPECT_OK(Part(1, 1, /*dropped=*/true));
  // Both parts are dropped, but the framework hears of one error for the metadata.
  EXPECT_OK(Part(1, 2, /*dropped=*/true));
  EXPECT_OK(Image(1, kYuv, /*dropped=*/true));
  EXPECT_OK(Shutter(2));
  EXPECT_THAT(Heard(), ElementsAre("1 shutter", "1 lost request", "1 lost buffer", "1 unfilled 1", "2 shutter"));

  session_->DestroyPipelines();
  // Frame 2 had its shutter, so its metadata and its buffer are reported lost one by one. Frame 3
  // had none, and a single request error stands for everything, followed by its unfilled buffer.
  EXPECT_THAT(Heard(), ElementsAre("2 lost result", "2 lost buffer", "2 unfilled 2", "3 lost request", "3 unfilled 3"));
  EXPECT_EQ(Submit(MakeRequest(4, {{kYuv}})), -ENODEV);
}

TEST_F(SessionTest, ABatchIsAnsweredAsListsEvenWhenItIsShortOrLosesAMember) {
  ConfigureHighSpeedBatchesOf4();
  std::vector<Request> batch;
  for (const uint32_t frame : {1, 2, 3}) batch.push_back(MakeRequest(frame, {NewBuffer(kYuv)}));
  ASSERT_EQ(session_->SubmitRequests(batch), OK);
  // Three requests, one fewer than the batch size, go in as one injection without waiting for a
  // fourth.
  EXPECT_THAT(manager_->injections, ElementsAre(SizeIs(3)));

  for (const uint32_t frame : {1, 2, 3}) {
    EXPECT_OK(Shutter(frame, frame == 3 ? 0 : 1));
    EXPECT_OK(Part(frame, 2));
    EXPECT_OK(Image(frame, kYuv));
  }
  // A list is held until the last member has reported. Frame 3 has a shutter at time 0, so the
  // shutter list closes with frames 1 and 2, and frame 3 gets an error of its own. Its metadata
  // and picture still appear in the lists.
  EXPECT_THAT(Heard(), ElementsAre("[1 shutter, 2 shutter]", "3 lost request", "[1 part 2, 2 part 2, 3 part 2]",
                                   "[1 image 1, 2 image 2, 3 image 3]"));
}

TEST_F(SessionTest, ABatchThatFailsHalfWayEndsItsAcceptedMembers) {
  ConfigureHighSpeedBatchesOf4();
  std::vector<Request> batch;
  batch.push_back(MakeRequest(1, {NewBuffer(kYuv)}));
  // Has no outputs and is refused, after the first member has already been accepted.
  batch.push_back(MakeRequest(2, {}));
  EXPECT_EQ(session_->SubmitRequests(batch), -EINVAL);
  EXPECT_THAT(Heard(), ElementsAre("1 lost request", "1 unfilled 1"));
  ASSERT_EQ(Submit(MakeRequest(3, {{kYuv}})), OK);
  // The only injection is frame 3: the accepted member of the failed batch never entered the
  // graph.
  EXPECT_THAT(manager_->injections, ElementsAre(SizeIs(1)));
}

TEST_F(SessionTest, VendorBatchesEnterTheGraphWholeOrEndWithAFlush) {
  zch::StreamConfiguration config = {.streams = {YuvStream(kYuv)}, .session_params = MakeZchMetadata()};
  Put<int32_t>(*config.session_params, ANDROID_CONTROL_AE_TARGET_FPS_RANGE, {60, 60});
  Put<int32_t>(*config.session_params, rezaz_vendor_tags::kHfrRawBatchSize, {2});
  ASSERT_EQ(Configure(config), OK);
  for (const uint32_t frame : {1, 2, 3}) ASSERT_EQ(Submit(MakeRequest(frame, {NewBuffer(kYuv)})), OK);
  // With a batch size of 2, frames 1 and 2 enter together. Frame 3 was accepted too, but waits for
  // a partner.
  EXPECT_THAT(manager_->injections, ElementsAre(SizeIs(2)));
  EXPECT_EQ(session_->Flush(), OK);
  // Frame 3 never reached the graph, so the session ends it itself. Frames 1 and 2 are with the
  // graph, which reports nothing in this test.
  EXPECT_THAT(Heard(), ElementsAre("3 lost request", "3 unfilled 3"));
}

TEST_F(SessionTest, AfterARepeatingRequestNothingWaitsForAVendorBatch) {
  zch::StreamConfiguration config = {.streams = {YuvStream(kYuv)}, .session_params = MakeZchMetadata()};
  Put<int32_t>(*config.session_params, ANDROID_CONTROL_AE_TARGET_FPS_RANGE, {60, 60});
  Put<int32_t>(*config.session_params, rezaz_vendor_tags::kHfrRawBatchSize, {2});
  ASSERT_EQ(Configure(config), OK);
  for (const uint32_t frame : {1, 2, 3}) ASSERT_EQ(Submit(MakeRequest(frame, {NewBuffer(kYuv)})), OK);
  session_->NotifyRepeatingRequestEnd(3);
  // The end of the repeating request sends frame 3 in alone, since no partner may follow.
  EXPECT_THAT(manager_->injections, ElementsAre(SizeIs(2), SizeIs(1)));
  ASSERT_EQ(Submit(MakeRequest(4, {NewBuffer(kYuv)})), OK);
  // From then on a request goes in at once, so frame 4 is an injection of one.
  EXPECT_THAT(manager_->injections, ElementsAre(SizeIs(2), SizeIs(1), SizeIs(1)));
}

TEST_F(SessionTest, AFlushFreesASubmissionThatWaitsForTheGraphAndADumpDoesNotWaitForIt) {
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  ASSERT_EQ(session_->Flush(), OK);
  session_->NotifyRepeatingRequestEnd(0);  // waits for the graph's part of that flush
  SoftwareFence entered, flushed;
  manager_->on_flush = [&] { flushed.Signal(CancelledError("flushed")); };
  // Holds the submission inside the graph until the flush signals. The limit of 20 seconds turns a
  // missing flush into a failure instead of a hang.
  manager_->on_inject = [&](const auto&) {
    entered.Signal(OkStatus());
    return Fence::WaitWithTimeout(&flushed, Seconds(20));
  };
  auto submission = std::async(std::launch::async, [&] { return Submit(MakeRequest(1, {{kYuv}})); });
  ASSERT_OK(Fence::WaitWithTimeout(&entered, Seconds(20)));
  session_->DumpState(/*fd=*/-1);
  // Still waiting after the dump, which shows that the dump returned while the injection was
  // blocked.
  EXPECT_EQ(submission.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
  EXPECT_EQ(session_->Flush(), OK);
  EXPECT_EQ(submission.get(), -ENODEV);
  session_->DestroyPipelines();
  EXPECT_THAT(Heard(), IsEmpty()) << "the error was the request's whole answer";
}

TEST_F(SessionTest, AFlushEndsARequestWithoutBuffersAtOnceAndLetsTheGraphFillTheOthers) {
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  ASSERT_EQ(Submit(MakeRequest(1, {NewBuffer(kYuv)})), OK);
  ASSERT_EQ(Submit(MakeRequest(2, {{kYuv}})), OK);
  // Waits for the two answers for frame 2 before the graph does anything, which shows that they
  // come from the session and do not depend on the graph.
  manager_->on_flush = [&] {
    while (CountHeard() < 2) std::this_thread::yield();
    // Frame 2 is already answered, so no buffer may be fetched for it any more.
    EXPECT_THAT(manager_->buffer_provider->RequestSingleStreamBuffer(kYuv, 2), StatusIs(StatusCode::kAborted));
    // The graph still reports on both frames. For frame 2 the reports are accepted but not passed
    // on; for frame 1, which has its buffer, they become the normal answers.
    for (const uint32_t frame : {2, 1}) {
      EXPECT_OK(Shutter(frame));
      EXPECT_OK(Part(frame, 1));
      EXPECT_OK(Part(frame, 2));
      EXPECT_OK(Image(frame, kYuv, /*dropped=*/frame == 2));
    }
  };
  EXPECT_EQ(session_->Flush(), OK);
  EXPECT_THAT(Heard(), ElementsAre("2 lost request", "2 unfilled 0", "1 shutter", "1 part 1", "1 part 2", "1 image 1"));

  // The refusal of buffers ends with the flush: a later request can fetch one again.
  ASSERT_EQ(Submit(MakeRequest(3, {{kYuv}})), OK);
  EXPECT_OK(manager_->buffer_provider->RequestSingleStreamBuffer(kYuv, 3));
}

// Otherwise it would report the pictures that are lost for want of one as faults.
TEST_F(SessionTest, TheGraphKnowsOfAFlushOrStopBeforeItIsRefusedABuffer) {
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  int announcements = 0;
  // Runs when the flush or stop is announced, at which point buffers must still be handed out. The
  // counter doubles as the frame number: the flush of frame 1 makes the first announcement,
  // closing the pipelines with frame 2 open makes the second.
  manager_->on_announcement = [&] {
    EXPECT_OK(manager_->buffer_provider->RequestSingleStreamBuffer(kYuv, ++announcements));
  };
  ASSERT_EQ(Submit(MakeRequest(1, {{kYuv}})), OK);
  EXPECT_EQ(session_->Flush(), OK);
  ASSERT_EQ(Submit(MakeRequest(2, {{kYuv}})), OK);
  session_->DestroyPipelines();
  EXPECT_EQ(announcements, 2);
}

TEST_F(SessionTest, AFlushReturnsWithTheLastAnswerAndDoesNotWaitForTheGraph) {
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  ASSERT_EQ(Submit(MakeRequest(1, {NewBuffer(kYuv)})), OK);
  SoftwareFence returned;
  // Runs beside Flush, not within it: the hook's last step waits for a signal that is given only
  // after Flush has returned.
  manager_->on_flush = [&] {
    for (const uint32_t part : {1, 2}) EXPECT_OK(Part(1, part));
    EXPECT_OK(Image(1, kYuv));
    // The framework passes nothing on without the shutter, which may come from another thread.
    EXPECT_THAT(Fence::WaitWithTimeout(&returned, Milliseconds(20)), StatusIs(StatusCode::kDeadlineExceeded));
    // The shutter was the last thing missing. With it the held answers can go out and Flush may
    // return, although the graph's own flush is still waiting below.
    EXPECT_OK(Shutter(1));
    EXPECT_OK(Fence::WaitWithTimeout(&returned, Seconds(20)));
  };
  EXPECT_EQ(session_->Flush(), OK);
  returned.Signal(OkStatus());
  session_->NotifyRepeatingRequestEnd(0);  // waits for the graph's part of the flush
}

TEST_F(SessionTest, AFlushLeavesARequestToTheGraphThatHasAPictureButNoShutter) {
  constexpr int32_t kOtherYuv = 2;
  ASSERT_EQ(Configure({{YuvStream(kYuv), YuvStream(kOtherYuv)}}), OK);
  // Frame 1 has a buffer for one of its two streams; frame 2 has none.
  ASSERT_EQ(Submit(MakeRequest(1, {NewBuffer(kYuv), {kOtherYuv}})), OK);
  ASSERT_EQ(Submit(MakeRequest(2, {{kYuv}})), OK);
  EXPECT_OK(Image(1, kYuv));
  // Flush may return before the hook has finished. The wait on this promise keeps the list from
  // being read too early.
  std::promise<void> graph_flushed;
  manager_->on_flush = [&] {
    while (CountHeard() < 3) std::this_thread::yield();
    EXPECT_OK(Shutter(1));
    for (const uint32_t part : {1, 2}) EXPECT_OK(Part(1, part));
    EXPECT_OK(Image(1, kOtherYuv, /*dropped=*/true));
    graph_flushed.set_value();
  };
  EXPECT_EQ(session_->Flush(), OK);
  graph_flushed.get_future().wait();
  // Frame 1 already delivered a picture, so it is not written off as a whole. The graph finishes
  // it, while frame 2 is ended by the session before the graph's reports begin.
  EXPECT_THAT(Heard(), ElementsAre("1 image 1", "2 lost request", "2 unfilled 0", "1 shutter", "1 part 1", "1 part 2",
                                   "1 lost buffer", "1 unfilled 0"));
}

TEST_F(SessionTest, ReportsFromSeveralThreadsCompleteEveryRequest) {
  constexpr uint32_t kFrames = 200;
  ASSERT_EQ(Configure({{YuvStream(kYuv), JpegStream(kJpeg)}}), OK);
  // The outputs have no buffers and none are fetched; the reports alone complete a request.
  for (uint32_t frame = 0; frame < kFrames; ++frame) ASSERT_EQ(Submit(MakeRequest(frame, {{kYuv}, {kJpeg}})), OK);
  const std::function<Status(uint32_t)> kReporters[] = {
      [&](uint32_t frame) { return Shutter(frame); },
      [&](uint32_t frame) { return Part(frame, 1).ok() ? Part(frame, 2) : InternalError("early part"); },
      [&](uint32_t frame) { return Image(frame, kYuv); },
      [&](uint32_t frame) { return Image(frame, kJpeg); },
  };
  {
    // The threads join at the end of the block, so all reports are in before the pipelines are
    // destroyed.
    std::vector<std::jthread> threads;
    for (const auto& report : kReporters) {
      threads.emplace_back([&report] {
        for (uint32_t frame = 0; frame < kFrames; ++frame) EXPECT_OK(report(frame));
      });
    }
  }
  session_->DestroyPipelines();
  // A frame has five answers: one shutter, two parts and two pictures, so 200 frames give 1000.
  // The order between threads is open, so only the number is checked.
  EXPECT_THAT(Heard(), SizeIs(5 * kFrames));
}

TEST_F(SessionTest, AnOverrideMovesARequestToAnotherStreamOfItsGroup) {
  zch::StreamConfiguration config = {{YuvStream(0), YuvStream(1)}};
  for (zch::Stream& stream : config.streams) {
    // The group override applies to streams that share a group id, here 3.
    stream.is_physical_camera_stream = stream.concurrent_multi_resolution = true;
    stream.group_id = 3;
  }
  ASSERT_EQ(Configure(config), OK);
  ASSERT_EQ(Submit(MakeRequest(1, {NewBuffer(0)})), OK);
  EXPECT_FALSE(manager_->buffer_provider->RequestSingleStreamBuffer(1, 1).ok());
  // Buffer 2 was fetched for stream 1 before it turned out that the request does not use that
  // stream, so it goes straight back.
  EXPECT_THAT(Heard(), ElementsAre("returned 2"));

  // Moves group 3 to stream 1. Buffer 1, meant for stream 0, is no longer needed and is returned
  // before the override is announced.
  manager_->observer->OnOverridePendingBuffer(1, kCamera, {{3, {1}}}, /*return_unused_buffers=*/true);
  EXPECT_OK(manager_->buffer_provider->RequestSingleStreamBuffer(1, 1));
  EXPECT_OK(Image(1, 1));
  EXPECT_OK(Image(1, 0, /*dropped=*/true));
  // Stream 0 remains part of the request until its drop is reported. Its buffer is gone by then,
  // hence id 0.
  EXPECT_THAT(Heard(), ElementsAre("returned 1", "1 override", "1 image 3", "1 lost buffer", "1 unfilled 0"));
}

TEST_F(SessionTest, ACompressedStreamIsAnnouncedAndNeedsCompressedBuffers) {
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  // Changed after the configuration, so the streams have to be asked for again to see the
  // compression.
  manager_->hal_streams[0].override_format = HalPixelFormat::YCBCR_420_TILE_6;
  ASSERT_EQ(session_->GetConfiguredHalStream(0, &hal_streams_), OK);
  EXPECT_THAT(hal_streams_.back().vendor_options, ElementsAre(::testing::Pair("orlex.gralloc.compression", 6)));

  // Unlike a wrong size or format, missing compression is refused at submission. Frame 1 stays
  // free for the next try.
  EXPECT_EQ(Submit(MakeRequest(1, {NewBuffer(kYuv)})), -EINVAL);
  ASSERT_EQ(Submit(MakeRequest(1, {NewBuffer(kYuv, 6)})), OK);
  // In order: 384 = 3072 / 8, then luma with 64 * 48 = 3072, then 192 = 1536 / 8, then chroma with
  // 64 * 24 = 1536. The buffer at index 0 is the accepted one, so the refused one never got this
  // far.
  EXPECT_THAT(manager_->free_buffers.at(0).plane_sizes, ElementsAre(384, 3072, 192, 1536));
  EXPECT_EQ(manager_->free_buffers[0].stride, 0);
}

TEST_F(SessionTest, OnlyParametersThatShapeTheGraphNeedAReconfiguration) {
  const auto before = MakeZchMetadata(), after = MakeZchMetadata();
  Put<int32_t>(*before, ANDROID_CONTROL_AE_TARGET_FPS_RANGE, {15, 30});
  Put<int32_t>(*after, ANDROID_CONTROL_AE_TARGET_FPS_RANGE, {30, 30});
  Put<int32_t>(*after, rezaz_vendor_tags::kEisMode, {1});
  // Starts as true, so that the false below must have been written by the call.
  bool required = true;
  ASSERT_EQ(session_->IsReconfigurationRequired(before.get(), after.get(), &required), OK);
  EXPECT_FALSE(required);
  // Both ends of the new range are 30, so the comparison also tells the manager that the rate is
  // fixed.
  EXPECT_TRUE(manager_->fixed_frame_rate);

  Put<int32_t>(*after, rezaz_vendor_tags::kGlimwickCameraId, {1});
  ASSERT_EQ(session_->IsReconfigurationRequired(before.get(), after.get(), &required), OK);
  EXPECT_TRUE(required);
}

// The overall mode is set in the logical settings only, yet it also switches off the parts in the
// physical camera's settings. In the other two modes each part keeps the value 1 it was given.
TEST_F(SessionTest, SwitchedOffAsAWholeEachPartOf3aIsOffWhateverItsOwnModeSays) {
  constexpr Tag<uint8_t> kParts[] = {ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AF_MODE};
  ASSERT_EQ(Configure({{YuvStream(kYuv)}}), OK);
  uint32_t frame = 0;
  for (const auto& [mode, part] : {std::pair<uint8_t, uint8_t>{ANDROID_CONTROL_MODE_AUTO, 1},
                                   {ANDROID_CONTROL_MODE_USE_SCENE_MODE, 1},
                                   {ANDROID_CONTROL_MODE_OFF, 0},
                                   {ANDROID_CONTROL_MODE_OFF_KEEP_STATE, 0}}) {
    Request request = MakeRequest(++frame, {NewBuffer(kYuv)});
    Put<uint8_t>(*request.settings, ANDROID_CONTROL_MODE, {mode});
    auto& physical = request.physical_camera_settings[kCamera] = MakeZchMetadata();
    for (const uint32_t tag : kParts) {
      Put<uint8_t>(*request.settings, tag, {1});
      Put<uint8_t>(*physical, tag, {1});
    }
    ASSERT_EQ(Submit(std::move(request)), OK);
    const CaptureRequestRecord& record = manager_->injections.back().at(0);
    for (const Tag<uint8_t> tag : kParts) {
      EXPECT_EQ(record.settings->GetFirst(tag), part) << int{mode};
      EXPECT_EQ(record.physical_settings.at(kCamera)->GetFirst(tag), part) << int{mode};
    }
  }
}

TEST_F(SessionTest, VendorCoordinatesFollowTheZoom) {
  zch::CaptureResult result = {.result_metadata = MakeZchMetadata()};
  zch::HalCameraMetadata& metadata = *result.result_metadata;
  Put<float>(metadata, ANDROID_CONTROL_ZOOM_RATIO, {2});
  Put<int32_t>(metadata, rezaz_vendor_tags::kPetRectangles, {1000, 750, 2500, 1500, 9});
  Put<int32_t>(metadata, rezaz_vendor_tags::kUncoveredFaceRectangles, {1500, 1000, 2500, 2000});
  Put<float>(metadata, rezaz_vendor_tags::kFaceLandmarksXy, {3999.5, 10});
  session_->CreateZoomRatioMapperHwl()->MapResultCoordinates(&result);
  // At zoom 2 a coordinate moves away from the center to twice its distance. The values fit an
  // array of 4000 by 3000: x = 1000 gives 2 * 1000 - 2000 = 0, and y = 1500 gives 2 * 1500 - 1500
  // = 1500. The fifth value is no coordinate and stays 9.
  EXPECT_THAT(ValuesOf<int32_t>(metadata, rezaz_vendor_tags::kPetRectangles), ElementsAre(0, 0, 3000, 1500, 9));
  EXPECT_THAT(ValuesOf<int32_t>(metadata, rezaz_vendor_tags::kUncoveredFaceRectangles),
              ElementsAre(1000, 500, 3000, 2500));
  // Points are clamped to the array: 3999.5 would become 5999 and ends at 3999, and 10 would
  // become -1480 and ends at 0.
  EXPECT_THAT(ValuesOf<float>(metadata, rezaz_vendor_tags::kFaceLandmarksXy), ElementsAre(3999, 0));
}

}  // namespace
}  // namespace rezaz
