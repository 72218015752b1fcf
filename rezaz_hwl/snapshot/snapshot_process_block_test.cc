/*
 * Drives the block through the calls its interface offers and checks which messages come back, in
 * what order, and what the finished pictures show. The fixture creates the block from the factory
 * on top of a session with a fake manager, and gives it a processor that writes into an `Answers`
 * of the fixture. Input frames are painted with a chart, so an output can be judged by its
 * distance from that chart. Answers arrive from the block's own thread without a lock, so a test
 * reads them only after Finish() has destroyed the block. Each test runs with software denoising
 * and without.
 */
#include "rezaz_hwl/snapshot/snapshot_process_block.h"

#include <cerrno>
#include <cstring>
#include <string>

#include "platform/camera_framework/hwl_library.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/jpeg_compressor/test_support/jpeg_checks.h"
#include "rezaz_hwl/session/camera_device_session_hwl_impl.h"
#include "rezaz_hwl/session/power_hal_slot.h"
#include "rezaz_hwl/snapshot/locked_buffer.h"
#include "rezaz_hwl/snapshot/snapshot_test_util.h"
#include "rezaz_hwl/test_support/fake_session_manager.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Both sizes are 4:3, as is the 160 x 120 thumbnail asked for below, so a scaled picture can be
// compared with the chart without cropping or distortion.
constexpr Size kInputSize = {1000, 750};
constexpr Size kSmallSize = {400, 300};
// The values are also indices into `config_.streams`, where NewBuffer() looks them up, so both
// lists must keep the same order.
enum StreamId : int32_t { kFullYuv, kSmallYuv, kFullJpeg, kSmallJpeg, kCrampedJpeg, kTinyJpeg };

// Lives in the fixture rather than in the processor, because the block owns the processor and
// takes it along when it is destroyed.
struct Answers {
  std::vector<std::string> heard;
  std::vector<std::unique_ptr<zch::CaptureResult>> results;
};

// Turns each message into a short text such as "7 shutter 300 20000300", so one comparison covers
// the kind, the frame number, the time stamps and the order of arrival.
class RecordingProcessor : public zch::ResultProcessor {
 public:
  explicit RecordingProcessor(Answers& answers) : answers_(answers) {}

  status_t AddPendingRequest(const zch::ProcessBlockRequest&, const zch::CaptureRequest&) override { return OK; }
  void ProcessResult(zch::ProcessBlockResult result) override {
    // The frame number is read before the next line moves the result away.
    answers_.heard.push_back(StrCat(result.result->frame_number, " result"));
    answers_.results.push_back(std::move(result.result));
  }
  void Notify(const zch::ProcessBlockNotifyMessage& notification) override {
    if (const auto* shutter = std::get_if<zch::ShutterMessage>(&notification.message)) {
      answers_.heard.push_back(
          StrCat(shutter->frame_number, " shutter ", shutter->soe_timestamp, " ", shutter->readout_timestamp));
    } else {
      // std::get insists on the type, so a message that is neither a shutter nor an error cannot
      // pass unnoticed.
      const auto& error = std::get<zch::ErrorMessage>(notification.message);
      answers_.heard.push_back(StrCat(error.frame_number, " error ", error.error_code));
    }
  }
  // The block answers request by request, so any batch call or buffer override fails the test.
  void ProcessBatchResult(std::vector<zch::ProcessBlockResult>) override { ADD_FAILURE(); }
  void NotifyBatch(const std::vector<zch::ProcessBlockNotifyMessage>&) override { ADD_FAILURE(); }
  void NotifyOverridePendingBuffer(uint32_t, const std::vector<zch::StreamGroupState>&) override { ADD_FAILURE(); }
  status_t FlushPendingRequests() override { return OK; }

 private:
  Answers& answers_;
};

// `bytes` is the capacity of the output buffer, independent of the picture's size; NewBuffer()
// allocates by it.
zch::Stream Jpeg(int32_t id, Size size, uint32_t bytes) {
  zch::Stream stream = JpegStream(id);
  stream.width = size.width;
  stream.height = size.height;
  stream.buffer_size = bytes;
  return stream;
}

// Calls `visit(sample, value in the chart)` for each sample of a YUV buffer.
void VisitSamples(const zch::StreamBuffer& buffer, auto visit) {
  // `visit` gets the sample itself, not a copy, so the same walk serves to paint a buffer and to
  // compare one.
  const LockedBuffer locked = *LockedBuffer::LockYCbCr(buffer.buffer, kAllCpuUsage);
  const android_ycbcr& planes = locked.planes();
  const Size size = locked.size();
  for (int y = 0; y < size.height; ++y) {
    for (int x = 0; x < size.width; ++x) {
      const auto [luma, cb, cr] = ChartPixel(size, x, y);
      visit(locked.data()[y * planes.ystride + x], luma);
      // Chroma has one sample for each 2 x 2 pixels, taken from the chart at the upper left one.
      // Pixel (6, 4) maps to chroma row 2, column 3, at 2 * cstride + 3 * chroma_step; the step
      // lets planar and interleaved layouts work alike.
      if (x % 2 != 0 || y % 2 != 0) continue;
      const size_t at = y / 2 * planes.cstride + x / 2 * planes.chroma_step;
      visit(static_cast<uint8_t*>(planes.cb)[at], cb);
      visit(static_cast<uint8_t*>(planes.cr)[at], cr);
    }
  }
}

int LargestErrorAgainstChart(const zch::StreamBuffer& buffer) {
  int largest = 0;
  // The difference of two uint8_t is computed as int, so a sample darker than the chart gives a
  // negative number and not a wrapped one.
  VisitSamples(buffer, [&](uint8_t sample, uint8_t chart) { largest = std::max(largest, std::abs(sample - chart)); });
  return largest;
}

// As far as the trailer says; empty without one.
std::string JpegIn(const zch::StreamBuffer& buffer) {
  // A BLOB buffer is one row of bytes, so its width is its capacity and the trailer fills the last
  // 8 bytes. The buffer must therefore hold at least 8.
  const LockedBuffer locked = *LockedBuffer::Lock(buffer.buffer, kCpuReadUsage);
  const uint8_t* const trailer = locked.data() + locked.size().width - 8;
  if (std::memcmp(trailer, "\xFF\0\0\0", 4) != 0) return "";
  // The length is little-endian: the bytes 00 20 01 give 0x012000, or 73728. Three bytes reach
  // just below 16 MiB, enough for the buffers here, which hold 1 MiB at most.
  const std::string jpeg(locked.data(), locked.data() + (trailer[4] | trailer[5] << 8 | trailer[6] << 16));
  // FF D9 is the marker that ends a JPEG, so this shows that the stated length stops exactly at
  // the end of the picture.
  EXPECT_TRUE(jpeg.ends_with("\xFF\xD9"));
  return jpeg;
}

// The parameter: whether the camera denoises in software.
class SnapshotProcessBlockTest : public ::testing::TestWithParam<bool> {
 protected:
  SnapshotProcessBlockTest() {
    auto manager = std::make_unique<FakeSessionManager>();
    // Must come before the next line, which sets a vendor tag.
    MakeZchMetadata();  // registers the vendor tags
    Put<uint8_t>(manager->characteristics, zch::kSwDenoiseEnabled, {GetParam()});
    // Keeps a share of the power HAL before the manager is moved into the session, so that a test
    // can still read the recorded calls.
    power_hal_ = manager->power_hal;
    session_ = CameraDeviceSessionHwlImpl::Create(0, std::move(manager), nullptr, [] { return 0; });
    block_ = GetSnapshotProcessBlockFactory()->Create(session_.get());
  }

  ~SnapshotProcessBlockTest() override {
    // Accepted requests still use the buffers until the block is gone, so it goes before they are
    // freed.
    block_.reset();
    allocator_.FreeBuffers(handles_);
  }

  // RefusesRequestsItCannotAnswerAndASecondSetUp makes these two calls the other way round; either
  // order works.
  void Connect() {
    ASSERT_EQ(block_->ConfigureStreams(config_, config_), OK);
    ASSERT_EQ(block_->SetResultProcessor(std::make_unique<RecordingProcessor>(answers_)), OK);
  }

  zch::StreamBuffer NewBuffer(int32_t id, uint32_t compression = 0) {
    const zch::Stream& stream = config_.streams.at(id);
    zch::BufferDescriptor descriptor = {stream.width, stream.height, stream.format, kAllCpuUsage, 1};
    // For a BLOB the width is the byte capacity and the height is 1, whatever size the picture
    // has.
    if (stream.format == PixelFormat::BLOB) descriptor = {stream.buffer_size, 1, stream.format, kAllCpuUsage, 1};
    if (compression != 0) descriptor.vendor_options = {{"orlex.gralloc.compression", compression}};
    CHECK_EQ(allocator_.AllocateBuffers(descriptor, &handles_), OK);
    // The id is the count after the allocation, so ids start at 1 and do not repeat within a test.
    // The handle stays owned by `handles_`.
    return {.stream_id = id, .buffer_id = handles_.size(), .buffer = handles_.back()};
  }

  // Of three input frames the newest, with the time stamp 300, shows the chart.
  zch::CaptureRequest MakeRequest(uint32_t frame, std::vector<int32_t> outputs, uint32_t input_compression = 0) {
    zch::CaptureRequest request = {.frame_number = frame, .settings = MakeSnapshotSettings()};
    // The newest frame stands in the middle, so a block that simply took the first or the last
    // would be caught: those two are not painted.
    for (const int64_t timestamp : {100, 300, 200}) {
      request.input_buffers.push_back(NewBuffer(kFullYuv, input_compression));
      request.input_buffer_metadata.push_back(MakeFrameMetadata(timestamp));
    }
    VisitSamples(request.input_buffers[1], [](uint8_t& sample, uint8_t chart) { sample = chart; });
    for (const int32_t id : outputs) request.output_buffers.push_back(NewBuffer(id));
    return request;
  }

  // The clone refers to the same buffers as `request`, so a test finds the pixels through the
  // request it kept.
  status_t Submit(const zch::CaptureRequest& request) {
    return block_->ProcessRequest({.request = zch::CloneCaptureRequest(request)}, request);
  }

  // Waits for accepted requests by way of the block's destructor. `block_` is null afterwards, so
  // no Submit() may follow.
  const std::vector<std::string>& Finish() {
    block_.reset();
    return answers_.heard;
  }

  LogCapture log_;
  // In the order of StreamId. The cramped stream has the picture size of the full one but only
  // 8000 bytes, too few for the chart; the tiny one cannot even hold the 8-byte trailer.
  const zch::StreamConfiguration config_ = {
      .streams = {YuvStream(kFullYuv, kInputSize.width, kInputSize.height),
                  YuvStream(kSmallYuv, kSmallSize.width, kSmallSize.height), Jpeg(kFullJpeg, kInputSize, 1 << 20),
                  Jpeg(kSmallJpeg, kSmallSize, 1 << 20), Jpeg(kCrampedJpeg, kInputSize, 8000),
                  Jpeg(kTinyJpeg, kInputSize, 4)}};
  zch::PlatformBufferAllocator allocator_;
  std::vector<buffer_handle_t> handles_;
  Answers answers_;
  std::shared_ptr<RecordingPowerHal> power_hal_;
  std::unique_ptr<CameraDeviceSessionHwlImpl> session_;
  std::unique_ptr<zch::ProcessBlock> block_;
};

TEST_P(SnapshotProcessBlockTest, MakesAJpegOfTheNewestFrame) {
  Connect();
  zch::CaptureRequest request = MakeRequest(7, {kFullJpeg});
  Put<int32_t>(*request.settings, ANDROID_JPEG_THUMBNAIL_SIZE, {160, 120});
  Put<int32_t>(*request.settings, ANDROID_JPEG_ORIENTATION, {90});
  ASSERT_EQ(Submit(request), OK);
  // The readout time is the frame's time stamp plus its exposure: 300 + 20,000,000 ns.
  ASSERT_THAT(Finish(), ElementsAre("7 shutter 300 20000300", "7 result")) << log_.text();

  const zch::CaptureResult& result = *answers_.results[0];
  EXPECT_EQ(result.partial_result, 2U);
  EXPECT_EQ(result.input_buffers.size(), 3U);
  EXPECT_THAT(ValuesOf<int64_t>(*result.result_metadata, ANDROID_SENSOR_TIMESTAMP), ElementsAre(300));
  EXPECT_THAT(ValuesOf<int32_t>(*result.result_metadata, ANDROID_JPEG_ORIENTATION), ElementsAre(90));
  // The hint is given with the time stamp of the chosen frame and withdrawn again by the end of
  // the request.
  EXPECT_THAT(power_hal_->calls, ElementsAre("CAMERA_SHOT 300", "CAMERA_SHOT off"));

  const std::string jpeg = JpegIn(result.output_buffers.at(0));
  // The size is still 1000 x 750 despite the orientation of 90: the pixels are not turned, and
  // only the Exif tag checked below tells a viewer to do so.
  EXPECT_GE(PsnrAgainstChart(jpeg, kInputSize), 40);
  EXPECT_GE(PsnrAgainstChart(RunExiftool(jpeg, "-b -ThumbnailImage"), {160, 120}), 35);
  // The exposure of 20 ms reads as 1/50 s. Warnings and errors would add lines, so the exact match
  // also shows that the tool found none.
  EXPECT_EQ(RunExiftool(jpeg, "-s3 -Orientation -ExposureTime -Warning -Error"), "Rotate 90 CW\n1/50\n");
}

TEST_P(SnapshotProcessBlockTest, FillsEveryOutputAlsoFromAFrameThatMustBeLocked) {
  Connect();
  std::vector<zch::CaptureRequest> requests;
  for (const uint32_t compression : {0, 6}) {
    // The compression value doubles as the frame number, which keeps the two requests apart.
    // Repeating the full JPEG checks that the input still serves after a first one was made from
    // it.
    requests.push_back(MakeRequest(compression, {kSmallJpeg, kSmallYuv, kFullJpeg, kFullYuv, kFullJpeg}, compression));
    ASSERT_EQ(Submit(requests.back()), OK);
  }
  // Two requests with a shutter and a result each.
  ASSERT_EQ(Finish().size(), 4U) << log_.text();

  for (const zch::CaptureRequest& request : requests) {
    const std::vector<zch::StreamBuffer>& outputs = request.output_buffers;
    // Without the library a small JPEG stream still gets a picture in the input's size; with it
    // the picture is scaled to the stream.
    EXPECT_GE(PsnrAgainstChart(JpegIn(outputs[0]), GetParam() ? kSmallSize : kInputSize), 35);
    EXPECT_LE(LargestErrorAgainstChart(outputs[1]), 4);
    EXPECT_GE(PsnrAgainstChart(JpegIn(outputs[2]), kInputSize), 40);
    // For a full-size JPEG the library enhances the input in place, unless that is compressed.
    const int smoothing = GetParam() && &request == &requests.front() ? 1 : 0;
    // The copy shows the same deviation as the input buffer below, so it is taken after the
    // enhancement.
    EXPECT_EQ(LargestErrorAgainstChart(outputs[3]), smoothing);
    EXPECT_GE(PsnrAgainstChart(JpegIn(outputs[4]), kInputSize), 40);
    EXPECT_EQ(LargestErrorAgainstChart(request.input_buffers[1]), smoothing);
  }
}

TEST_P(SnapshotProcessBlockTest, AnOutputThatCannotBeMadeEndsItsRequestAloneWithAnError) {
  Connect();
  const zch::CaptureRequest cramped = MakeRequest(1, {kCrampedJpeg});
  ASSERT_EQ(Submit(cramped), OK);
  ASSERT_EQ(Submit(MakeRequest(2, {kTinyJpeg})), OK);
  zch::CaptureRequest request = MakeRequest(3, {kFullYuv});
  // Frame 3 fails for its missing handle. Frame 4 keeps that and also names a stream that was not
  // configured.
  request.output_buffers[0].buffer = nullptr;
  ASSERT_EQ(Submit(request), OK);
  request.frame_number = 4;
  request.output_buffers[0].stream_id = 99;
  ASSERT_EQ(Submit(request), OK);
  request.frame_number = 5;
  // A sound output again: frame 5 must succeed, so the four failures before it leave nothing
  // behind that harms a later request.
  request.output_buffers = {NewBuffer(kFullJpeg)};
  ASSERT_EQ(Submit(request), OK);

  EXPECT_THAT(Finish(),
              ElementsAre("1 error 3", "2 error 3", "3 error 3", "4 error 3", "5 shutter 300 20000300", "5 result"));
  // A picture that did not fit must leave no trailer, or a reader would take the buffer for a
  // finished JPEG.
  EXPECT_THAT(JpegIn(cramped.output_buffers[0]), IsEmpty());
}

TEST_P(SnapshotProcessBlockTest, AnImpossibleThumbnailDoesNotCostThePicture) {
  Connect();
  zch::CaptureRequest request = MakeRequest(1, {kFullJpeg});
  // No thumbnail, the smallest, an extreme shape, a negative side, a product beyond int32_t, and a
  // width without a height.
  const std::vector<std::vector<int32_t>> sizes = {{0, 0}, {1, 1}, {3, 2047}, {-5, 9}, {INT32_MAX, INT32_MAX}, {160}};
  for (const std::vector<int32_t>& size : sizes) {
    // Earlier requests may still be in work while the settings change, so the block must not read
    // the caller's settings after ProcessRequest() returns.
    ASSERT_EQ(request.settings->Set<int32_t>(ANDROID_JPEG_THUMBNAIL_SIZE, std::span(size)), OK);
    ASSERT_EQ(Submit(request), OK);
  }
  Finish();
  EXPECT_EQ(answers_.results.size(), sizes.size()) << log_.text();
}

TEST_P(SnapshotProcessBlockTest, RefusesRequestsItCannotAnswerAndASecondSetUp) {
  zch::CaptureRequest request = MakeRequest(1, {});
  EXPECT_EQ(Submit(request), -ENODEV);
  // A null processor is refused without using up the single chance to set one: the next call
  // succeeds.
  EXPECT_EQ(block_->SetResultProcessor(nullptr), -EINVAL);
  ASSERT_EQ(block_->SetResultProcessor(std::make_unique<RecordingProcessor>(answers_)), OK);
  EXPECT_EQ(block_->SetResultProcessor(std::make_unique<RecordingProcessor>(answers_)), -EEXIST);
  EXPECT_EQ(Submit(request), -ENODEV);
  ASSERT_EQ(block_->ConfigureStreams(config_, config_), OK);
  EXPECT_EQ(block_->ConfigureStreams(config_, config_), -EEXIST);
  // The frames would fit, so the flash alone makes the selection come back empty, which the block
  // reports as -EINVAL.
  Put<uint8_t>(*request.settings, ANDROID_FLASH_MODE, {ANDROID_FLASH_MODE_SINGLE});
  EXPECT_EQ(Submit(request), -EINVAL);
  // A refused request is answered by its status alone, without a shutter, result or error message.
  EXPECT_THAT(Finish(), IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(WithAndWithoutTheLibrary, SnapshotProcessBlockTest, ::testing::Bool());

}  // namespace
}  // namespace rezaz
