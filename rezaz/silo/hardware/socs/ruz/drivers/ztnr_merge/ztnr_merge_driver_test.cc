#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_driver.h"

#include <cerrno>
#include <chrono>
#include <cmath>
#include <cstring>
#include <random>
#include <thread>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "platform/imaging_driver/pacer.h"
#include "platform/test_support/rounds.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using enum HalPixelFormat;

constexpr char kDevice[] = "ztnr-merge";
constexpr uint32_t kFrameStart = 0, kFrameEnd = 1, kCmdqError = 10;
constexpr Size kSize{256, 128};
constexpr Size kRawSize{1920, 1080};
constexpr int kGrey = 512;  // of 1023
constexpr Yuv kColor{100, 50, 200};

using Paint = std::function<int(int x, int y)>;  // 10 bits

MATCHER_P(Near, color, "") { return IsNear(arg, color); }
MATCHER_P2(Near, color, tolerance, "") { return IsNear(arg, color, tolerance); }

std::vector<int> LumaOf(const Image& image) {
  const auto mapped = *Image::MappedImage::Make(image);
  const auto& luma = image.format().components()[0];
  std::vector<int> samples;
  for (int y = 0; y < luma.size.height; ++y) {
    for (int x = 0; x < luma.size.width; ++x) {
      uint16_t sample;
      std::memcpy(&sample, mapped->GetPointer(0) + int64_t{y} * luma.row_stride_bytes + 2 * x, sizeof(sample));
      samples.push_back(sample >> 6);
    }
  }
  return samples;
}

struct Spread {
  double mean = 0;
  double deviation = 0;
};
// Of the difference from what should be there, without the edges.
Spread Measure(const Image& image, const Paint& expected) {
  const std::vector<int> samples = LumaOf(image);
  double sum = 0, squares = 0, count = 0;
  for (int y = 32; y < kSize.height - 32; ++y) {
    for (int x = 32; x < kSize.width - 32; ++x) {
      const double error = samples[y * kSize.width + x] - expected(x, y);
      sum += error;
      squares += error * error;
      ++count;
    }
  }
  return {sum / count, std::sqrt(squares / count - std::pow(sum / count, 2))};
}

class ZtnrMergeDriverTest : public testing::Test, public BackEndRig {
 protected:
  ZtnrMergeDriverTest() { Open(); }

  void Open() {
    driver_.reset();
    auto client = OpenClientWithEventThread(kDevice);
    client_ = client.get();
    driver_.emplace(std::move(client), dpm(), ChipRevision::kRuzProA0);
  }

  static ZtnrMergeRequirement Stream() {
    return {.dpm_mode = PowerMode::kNormal, .async = true, .input_size = kSize, .max_frame_rate = 30};
  }
  static ZtnrMergeRequirement SharpenOnly() {
    ZtnrMergeRequirement requirement = Stream();
    requirement.bypass_luma_denoise = requirement.bypass_chroma_denoise = true;
    return requirement;
  }
  static ZtnrMergeRequirement Linked() {
    ZtnrMergeRequirement requirement = Stream();
    requirement.votf_enabled = true;
    return requirement;
  }
  ZtnrMergeProcessingContext* Acquire(const ZtnrMergeRequirement& requirement = Stream()) {
    return *driver_->AcquireProcessingContext(requirement);
  }

  // With grey chroma.
  std::shared_ptr<Image> PaintDeep(const Paint& luma) const {
    const auto image = NewYuv(kSize, YCBCR_P010);
    const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kWrite);
    const auto samples = std::span(reinterpret_cast<uint16_t*>(mapped->GetPointer(0)), image->GetSizeInBytes() / 2);
    std::ranges::fill(samples, kGrey << 6);
    const int stride = image->format().components()[0].row_stride_bytes / 2;
    for (int y = 0; y < kSize.height; ++y) {
      for (int x = 0; x < kSize.width; ++x) samples[y * stride + x] = luma(x, y) << 6;
    }
    image->Signal(OkStatus());
    return image;
  }

  template <typename Entry>
  std::shared_ptr<Buffer> NewMap(int block, Entry entry) const {
    const uint64_t size =
        AlignUp(DivideRoundUp(kSize.width, block) * sizeof(Entry), 32) * DivideRoundUp(kSize.height, block);
    auto buffer = *AllocateBuffer(*allocator_, size, kAllocDefault, GetDoneFenceFactory(), {"test"});
    auto* const entries = reinterpret_cast<Entry*>((*buffer->Map(0, size, BufferAccessMode::kWrite))->GetData());
    std::fill_n(entries, size / sizeof(Entry), entry);
    return buffer;
  }
  std::shared_ptr<AlignmentMap> NewAlignmentMap(int x, int y) const {
    const uint32_t entry = static_cast<uint32_t>(x) << 20 | (static_cast<uint32_t>(y) & 0xFFF) << 8;
    return AlignmentMap::Make(kSize, NewMap<uint32_t>(64, entry), AlignmentMap::EntryType::kPacked, 2, 16);
  }

  // One frame that is merged with the one before it.
  struct Frame {
    ZtnrMergeInputs inputs;
    ZtnrMergeOutputs outputs;

    const std::shared_ptr<Image>& sharpened() const { return outputs.sharpener_dma_outputs.front(); }
    const std::shared_ptr<Image>& denoised() const { return outputs.denoise_outputs.front(); }
  };
  Frame FrameOf(std::shared_ptr<Image> current, std::shared_ptr<Image> previous,
                HalPixelFormat format = YCBCR_420_888) {
    return {{.frame_number = next_number_++,
             .previous_images = {std::move(previous)},
             .current_images = {std::move(current)},
             .alignment_maps = {still_},
             .noise_maps = {noise_map_},
             .tuning = tuning_,
             .merge_input = {10, 10, kRawSize}},
            {.sharpener_dma_outputs = {NewYuv(kSize, format)}, .denoise_outputs = {NewYuv(kSize, format)}}};
  }
  Frame Flat() { return FrameOf(flat_, flat_); }
  Frame BatchOf(std::shared_ptr<Image> first, std::shared_ptr<Image> second) {
    Frame batch = FrameOf(std::move(first), flat_);
    batch.inputs.current_images.push_back(std::move(second));
    batch.inputs.previous_images.push_back(flat_);
    batch.inputs.alignment_maps.push_back(still_);
    batch.inputs.noise_maps.push_back(noise_map_);
    batch.outputs.sharpener_dma_outputs.push_back(NewYuv(kSize));
    batch.outputs.denoise_outputs.push_back(NewYuv(kSize));
    return batch;
  }

  Frame Queue(ZtnrMergeProcessingContext* context, Frame frame) {
    EXPECT_OK(driver_->Process(context, frame.inputs, frame.outputs));
    return frame;
  }
  Frame Queue(ZtnrMergeProcessingContext* context) { return Queue(context, Flat()); }

  static Yuv ColorOf(const std::shared_ptr<Image>& image) {
    EXPECT_OK(WaitFor(image));
    return YuvReader(*image).At(image->GetWidth() / 2, image->GetHeight() / 2);
  }
  void ExpectMerged(const Frame& frame) {
    EXPECT_THAT(ColorOf(frame.sharpened()), Near(kColor));
    EXPECT_THAT(ColorOf(frame.denoised()), Near(kColor));
  }

  // Keeps the block busy until it is flushed or gets a frame over the link.
  Frame QueueLinked(ZtnrMergeProcessingContext* context) {
    Frame frame = Queue(context, FrameOf(NewYuv(kSize, YCBCR_420_888, /*two_stage_fence=*/true), flat_));
    EXPECT_OK(Fence::WaitWithTimeout(frame.inputs.current_images[0]->GetReadyToStartFence(), kTestTimeout));
    return frame;
  }

  void SendOverLink() {
    imaging_driver::YuvFrame frame{kSize.width, kSize.height, imaging_driver::Pixels(kSize.area(), 400),
                                   imaging_driver::Pixels(kSize.area() / 2, 512)};
    machine().PutLink(4, 0, std::make_shared<imaging_driver::YuvFrame>(std::move(frame)));
  }

  const platform::ScopedProperty patience_{"vendor.camera.sim.timeout_scale", "500"};
  const std::unique_ptr<QmisClient> allocator_ = OpenClient("top");
  const std::unique_ptr<QmisClient> cache_ = OpenEnabledClient("slc");
  const std::shared_ptr<Image> flat_ = PaintYuv(kSize, [](int, int) { return kColor; });
  const std::shared_ptr<AlignmentMap> still_ = NewAlignmentMap(0, 0);
  const std::shared_ptr<Buffer> noise_map_ = NewMap<uint16_t>(16, 64);
  const std::shared_ptr<TuningBundle> tuning_ = MakeSampleTuningBundle();
  QmisClientWithEventThread* client_ = nullptr;
  std::optional<ZtnrMergeDriver> driver_;
  int64_t next_number_ = 0;
};

TEST_F(ZtnrMergeDriverTest, TwentyFramesHaveHalfTheNoiseAndNoTrail) {
  const LogCapture warnings(android::base::WARNING);
  constexpr int kFrames = 20;
  constexpr double kNoise = 8;
  const Paint texture = [](int x, int y) {
    return static_cast<int>(512 + 150 * std::sin(x / 9.0) * std::cos(y / 7.0));
  };
  const struct {
    std::string_view what;
    Point motion;  // of the picture, in pixels a frame
    Point vector;
    bool textured = false;
    std::string_view weights = "0.4, 0.4, 0.5, 0.5, 0.5";
    bool sharpen_only = false;
    double least = 0;  // of the input's noise
    double most = 10;
  } kCases[] = {
      {.what = "still grey", .least = 0.4, .most = 0.6},
      {.what = "only the current frame counts", .weights = "1, 1, 1, 1, 1", .least = 0.9, .most = 1.1},
      {.what = "only sharpened", .sharpen_only = true, .least = 0.9, .most = 1.1},
      {.what = "moving", .motion = {8, -4}, .vector = {-8, 4}, .textured = true, .least = 0.4, .most = 0.6},
      {.what = "moving, but said to be still", .motion = {8, -4}, .textured = true, .least = 0.9},
  };
  std::mt19937 random(1);
  std::vector<double> noise(4 * kSize.area());
  std::ranges::generate(noise, [&, normal = std::normal_distribution(0., kNoise)]() mutable { return normal(random); });
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    tuning_->AddBlock(
        SampleBlock("ZtnrTuning", "dynamic_param { min_curr_weights: [" + std::string(c.weights) + "] }"));
    ZtnrMergeProcessingContext* const context = Acquire(c.sharpen_only ? SharpenOnly() : Stream());
    const auto map = NewAlignmentMap(c.vector.x, c.vector.y);
    std::shared_ptr<Image> previous, result;
    Paint expected;
    for (int k = 0; k < kFrames; ++k) {
      // A white square moves over the first case's grey.
      const auto in_square = [k](int x, int y) { return x / 16 == 2 + k / 2 && y / 16 == 3; };
      expected = [=](int x, int y) {
        if (c.textured) return texture(x - k * c.motion.x, y - k * c.motion.y);
        return in_square(x, y) ? 1000 : kGrey;
      };
      const double* const grain = &noise[random() % (3 * kSize.area())];
      const auto current = PaintDeep([&](int x, int y) {
        return std::clamp(static_cast<int>(std::lround(expected(x, y) + grain[y * kSize.width + x])), 0, 1023);
      });
      Frame frame = FrameOf(current, previous != nullptr ? previous : current, YCBCR_P010);
      frame.inputs.alignment_maps = {map};
      frame = Queue(context, std::move(frame));
      ASSERT_OK(WaitFor(frame.sharpened()));
      result = frame.sharpened();
      previous = c.sharpen_only ? current : frame.denoised();
      EXPECT_EQ(WaitFor(frame.denoised()).ok(), !c.sharpen_only);
    }
    const Spread spread = Measure(*result, expected);
    EXPECT_NEAR(spread.mean, 0, c.textured ? 20 : 1);
    EXPECT_GE(spread.deviation, c.least * kNoise);
    EXPECT_LE(spread.deviation, c.most * kNoise);
    ASSERT_OK(driver_->ReleaseProcessingContext(context));
  }
  EXPECT_EQ(warnings.text(), "");
}

TEST_F(ZtnrMergeDriverTest, EachFrameOfABatchHasItsOwnBuffersAndContextsDoNotMix) {
  ZtnrMergeProcessingContext* const contexts[] = {Acquire(), Acquire()};
  Frame batches[2];
  for (const int of : {0, 1}) {
    Frame& batch = batches[of];
    batch = FrameOf(nullptr, nullptr);
    for (int k = 0; k < 4; ++k) {
      const auto image = PaintYuv(kSize, [=](int, int) { return Yuv{40 * k + 20 * of, 10 * k, 200 - 10 * of}; });
      Frame one = FrameOf(image, image);
      const auto append = [](auto& list, auto& other) { list.push_back(other.front()); };
      append(batch.inputs.current_images, one.inputs.current_images);
      append(batch.inputs.previous_images, one.inputs.previous_images);
      append(batch.inputs.alignment_maps, one.inputs.alignment_maps);
      append(batch.inputs.noise_maps, one.inputs.noise_maps);
      append(batch.outputs.sharpener_dma_outputs, one.outputs.sharpener_dma_outputs);
      append(batch.outputs.denoise_outputs, one.outputs.denoise_outputs);
    }
    EXPECT_OK(driver_->Process(contexts[of], batch.inputs, batch.outputs));
  }
  for (const int of : {0, 1}) {
    for (int k = 0; k < 4; ++k) {
      const Yuv expected{40 * k + 20 * of, 10 * k, 200 - 10 * of};
      EXPECT_THAT(ColorOf(batches[of].outputs.sharpener_dma_outputs[k + 1]), Near(expected));
      EXPECT_THAT(ColorOf(batches[of].outputs.denoise_outputs[k + 1]), Near(expected));
    }
  }
}

// The image pipe and the merge block, linked as in a session.
class LinkedPipeTest : public ZtnrMergeDriverTest {
 protected:
  LinkedPipeTest() { SetRegister("votf", /*block=*/4, /*offset=*/0x108, kMergeInput); }
  ~LinkedPipeTest() override { EXPECT_OK(pipe_.ReleaseProcessingContext(developing_)); }

  std::shared_ptr<Image> Develop(bool votf = true, HalPixelFormat format = YCBCR_P010) {
    const auto developed = NewYuv(kSize, format, /*two_stage_fence=*/true);
    ItpResult result;
    const ItpFrame frame{.frame_numbers = {next_number_},
                         .in_images = {raw_},
                         .out_images = {developed},
                         .crop = {0, 0, kSize.width, kSize.height},
                         .tuning = {.bundle = tuning_},
                         .votf_output_enabled = votf};
    EXPECT_OK(pipe_.Process(developing_, /*async=*/true, frame, result));
    if (!votf) EXPECT_OK(WaitFor(developed));
    return developed;
  }

  static constexpr uint32_t kMergeInput = 4 << 4;
  ItpDriver pipe_{OpenClientWithEventThread("itp"), dpm(), ChipRevision::kRuzProA0, nullptr, driver_->GetDeviceId()};
  ItpProcessingContext* const developing_ = *pipe_.AcquireProcessingContext(
      {.dpm_mode = PowerMode::kNormal, .bayer_input_size = kSize, .output_size = kSize, .fps = 30});
  const std::shared_ptr<Image> raw_ =
      PaintRaw(kSize, [](int x, int y) { return Rgb{uint16_t(20 * x), uint16_t(40 * y), 5000}; });
};

TEST_F(LinkedPipeTest, AFrameIsTheSameFromMemoryAndFromTheImagePipeCompressedOrNot) {
  const LogCapture warnings(android::base::WARNING);
  ZtnrMergeProcessingContext* const merging[] = {Acquire(), Acquire(Linked())};
  std::vector<std::vector<int>> results;
  for (const HalPixelFormat format : {YCBCR_P010, YCBCR_10_HBWC}) {
    for (const bool votf : {false, true, true}) {
      const auto developed = Develop(votf, format);
      Frame frame = FrameOf(developed, PaintDeep([](int, int) { return kGrey; }), YCBCR_P010);
      frame = Queue(merging[votf], std::move(frame));
      ASSERT_OK(WaitFor(frame.sharpened()));
      results.push_back(LumaOf(*frame.sharpened()));
      EXPECT_OK(WaitFor(developed));
    }
  }
  EXPECT_NE(results[0].front(), results[0].back());
  for (const auto& result : results) EXPECT_EQ(result, results[0]);
}

// Each would hold up the pipe until the merge block starts again, which a camera on its way to standby never asks for.
TEST_F(LinkedPipeTest, ALostStartOrAFrameThatIsGivenUpDoesNotHoldThePipe) {
  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "5");
  ZtnrMergeProcessingContext* const merging = Acquire(Linked());
  machine().HoldEvent(kDevice, kFrameStart);
  const Frame frame = Queue(merging, FrameOf(Develop(), PaintDeep([](int, int) { return kGrey; }), YCBCR_P010));
  EXPECT_OK(pipe_.UpdatePowerMode(developing_, PowerMode::kStandby, 0));
  EXPECT_OK(WaitFor(frame.sharpened()));

  EXPECT_OK(pipe_.UpdatePowerMode(developing_, PowerMode::kNormal, 0));
  const std::shared_ptr<Image> given_up[] = {Develop(), Develop()};
  for (const auto& image : given_up) image->GetReadyToStartFence()->Signal(AbortedError("dropped"));
  EXPECT_OK(pipe_.UpdatePowerMode(developing_, PowerMode::kStandby, 0));
  for (const auto& image : given_up) EXPECT_THAT(WaitFor(image), StatusIs(StatusCode::kAborted));

  EXPECT_OK(pipe_.UpdatePowerMode(developing_, PowerMode::kNormal, 0));
  EXPECT_OK(WaitFor(Queue(merging, FrameOf(Develop(), flat_, YCBCR_P010)).sharpened()));
}

TEST_F(ZtnrMergeDriverTest, AFaultLosesOnlyItsOwnFrame) {
  const platform::ScopedProperty watchdog("vendor.camera.debug.qmis_event_watchdog_enable.ztnr-merge", "true");
  Open();
  ZtnrMergeProcessingContext* const context = Acquire(Linked());
  ZtnrMergeProcessingContext* const other = Acquire();
  const struct {
    std::string_view what;
    std::function<void(const Frame& running)> strike;
    StatusCode code = StatusCode::kCancelled;
    bool needs_flush = true;
  } kFaults[] = {
      {"flush", [](const Frame&) {}},
      {"the producer gives up",
       [](const Frame& running) { running.inputs.current_images[0]->Signal(AbortedError("dropped")); }},
      {"error interrupt", [this](const Frame&) { RaiseInterrupt(kDevice, kCmdqError); }, StatusCode::kAborted, false},
      {"the flush is refused", [this](const Frame&) { machine().FailCommand(kDevice, QMIS_CMD_ID_REGISTER_IO, -EIO); }},
  };
  for (const auto& fault : kFaults) {
    SCOPED_TRACE(fault.what);
    const Frame lost = QueueLinked(context);
    const Frame behind[] = {Queue(other), Queue(other)};
    fault.strike(lost);
    if (fault.needs_flush) driver_->Flush(context).IgnoreError();
    EXPECT_THAT(WaitFor(lost.sharpened()), StatusIs(fault.code));
    EXPECT_THAT(WaitFor(lost.denoised()), StatusIs(fault.code));
    EXPECT_THAT(WaitFor(lost.inputs.current_images[0]), testing::Not(StatusIs(StatusCode::kUnknown)));
    for (const Frame& frame : behind) ExpectMerged(frame);
    EXPECT_TRUE(YuvReader(*lost.sharpened()).IsUntouched());
  }

  for (const auto& [device, refused] : {std::pair<const char*, uint32_t>(kDevice, QMIS_CMD_ID_REGISTER_IO),
                                        {kDevice, QMIS_CMD_ID_TRANSACTION_SUBMIT},
                                        {kDevice, QMIS_CMD_ID_BUFFER_ENROLL}}) {
    SCOPED_TRACE(refused);
    Frame frame = Flat();
    machine().FailCommand(device, refused, -EIO);
    EXPECT_FALSE(driver_->Process(other, frame.inputs, frame.outputs).ok());
    EXPECT_FALSE(frame.sharpened()->IsSignaled());
    ExpectMerged(Queue(other));

    const Frame running = QueueLinked(context);  // likewise when its turn comes only later
    const Frame behind[] = {Queue(other), Queue(other)};
    if (refused == QMIS_CMD_ID_BUFFER_ENROLL) continue;
    RaiseInterrupt(kDevice, kCmdqError);
    EXPECT_FALSE(WaitFor(running.sharpened()).ok());
    for (const Frame& frame : behind) ExpectMerged(frame);
  }
  ASSERT_OK(driver_->Flush(context));
  ASSERT_OK(driver_->Flush(other));
}

TEST_F(ZtnrMergeDriverTest, ALostFrameEndHangsTheBlockUntilAnyContextFlushes) {
  for (const bool watched : {false, true}) {
    SCOPED_TRACE(watched);
    const platform::ScopedProperty watchdog("vendor.camera.debug.qmis_event_watchdog_enable.ztnr-merge",
                                            watched ? "true" : "false");
    Open();
    ZtnrMergeProcessingContext* const contexts[] = {Acquire(), Acquire()};
    machine().HoldEvent(kDevice, kFrameEnd);
    std::optional<platform::ScopedProperty> impatient(std::in_place, "vendor.camera.sim.timeout_scale", "1");
    const Frame lost = Queue(contexts[0]), behind = Queue(contexts[1]);
    Frame next = Flat();
    for (Status status; status.ok() || !next.outputs.require_flush;) {
      next = Flat();
      status = driver_->Process(contexts[1], next.inputs, next.outputs);
      SleepFor(Milliseconds(5));  // Each of these frames keeps its buffers, and a process may only open so many.
    }
    impatient.reset();
    EXPECT_FALSE(lost.sharpened()->IsSignaled());
    ASSERT_OK(driver_->Flush(contexts[1]));
    EXPECT_THAT(WaitFor(lost.sharpened()), StatusIs(StatusCode::kCancelled));
    EXPECT_THAT(WaitFor(behind.sharpened()), StatusIs(StatusCode::kCancelled));
    ExpectMerged(Queue(contexts[0]));
    ExpectMerged(Queue(contexts[1]));
  }

  ZtnrMergeRequirement synchronous = Stream();
  synchronous.async = false;
  ZtnrMergeProcessingContext* const context = Acquire(synchronous);
  ExpectMerged(Queue(context));
  machine().HoldEvent(kDevice, kFrameEnd);
  Frame lost = Flat();
  {
    const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "1");
    EXPECT_THAT(driver_->Process(context, lost.inputs, lost.outputs), StatusIs(StatusCode::kDeadlineExceeded));
    EXPECT_TRUE(lost.outputs.require_flush);
    bool require_flush = false;
    EXPECT_OK(driver_->UpdatePowerMode(context, PowerMode::kStandby, 0, &require_flush));
    EXPECT_TRUE(require_flush);
  }
  EXPECT_THAT(driver_->Process(context, lost.inputs, lost.outputs), StatusIs(StatusCode::kFailedPrecondition));
  ASSERT_OK(driver_->Flush(context));
  EXPECT_OK(driver_->UpdatePowerMode(context, PowerMode::kNormal, 0, nullptr));
  ExpectMerged(Queue(context));
}

// Else the frames behind it would wait for the same time-out, one after the other.
TEST_F(ZtnrMergeDriverTest, ALinkedFrameThatCannotEndAsksForAFlushAtOnce) {
  ZtnrMergeRequirement synchronous = Linked();
  synchronous.async = false;
  ZtnrMergeProcessingContext* const context = Acquire(synchronous);
  const auto process = [&](const std::function<void(Image & input)>& once_it_reads) {
    Frame frame = FrameOf(NewYuv(kSize, YCBCR_420_888, /*two_stage_fence=*/true), flat_);
    Image& input = *frame.inputs.current_images[0];
    const std::jthread producer([&] {
      EXPECT_OK(Fence::WaitWithTimeout(input.GetReadyToStartFence(), kTestTimeout));
      imaging_driver::WaitUntilIdle();
      once_it_reads(input);
    });
    const Status status = driver_->Process(context, frame.inputs, frame.outputs);
    EXPECT_TRUE(frame.outputs.require_flush);
    EXPECT_OK(driver_->Flush(context));
    return status;
  };
  EXPECT_THAT(process([](Image& input) { input.Signal(AbortedError("dropped")); }), StatusIs(StatusCode::kAborted));

  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "5");
  machine().HoldEvent(kDevice, kFrameEnd);
  EXPECT_THAT(process([this](Image&) { SendOverLink(); }), StatusIs(StatusCode::kDeadlineExceeded));
}

TEST_F(ZtnrMergeDriverTest, ACallWaitsOnlyForTheFramesThatAreNotLeftOut) {
  ZtnrMergeRequirement synchronous = Stream();
  synchronous.async = false;
  Frame batch = BatchOf(flat_, nullptr);
  ASSERT_OK(driver_->Process(Acquire(synchronous), batch.inputs, batch.outputs));
  ExpectMerged(batch);
  EXPECT_FALSE(batch.outputs.sharpener_dma_outputs[1]->IsSignaled());
}

TEST_F(ZtnrMergeDriverTest, AProducerThatGivesUpAsItBeginsLeavesNoImagePending) {
  const auto linked = [this] { return NewYuv(kSize, YCBCR_420_888, /*two_stage_fence=*/true); };
  Frame batch = BatchOf(linked(), linked());
  Image& given_up = *batch.inputs.current_images[0];
  ASSERT_OK(given_up.GetReadyToStartFence()->AddListener(
      [&given_up](const Status&) { given_up.Signal(AbortedError("dropped")); }));
  EXPECT_FALSE(driver_->Process(Acquire(Linked()), batch.inputs, batch.outputs).ok());
  EXPECT_TRUE(batch.inputs.current_images[1]->IsSignaled());
}

TEST_F(ZtnrMergeDriverTest, ARefusedVoteLosesAFrameAtItsStartButNotAtItsEnd) {
  ZtnrMergeProcessingContext* const context = Acquire(SharpenOnly());
  Frame refused = Flat();
  machine().FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, -EIO);
  EXPECT_FALSE(driver_->Process(context, refused.inputs, refused.outputs).ok());
  EXPECT_FALSE(refused.sharpened()->IsSignaled());

  machine().HoldEvent(kDevice, kFrameEnd);
  const Frame frame = Queue(context);  // with more clocks than merging
  imaging_driver::WaitUntilIdle();
  machine().FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, -EIO);
  RaiseInterrupt(kDevice, kFrameEnd);
  EXPECT_THAT(ColorOf(frame.sharpened()), Near(kColor));
  ExpectMerged(Queue(Acquire()));
}

// Of 8 bits, while the tuning merges with 10.
TEST_F(ZtnrMergeDriverTest, ASharpenedFrameLeavesTheTuningOfMergedOnesAlone) {
  ZtnrMergeProcessingContext* const merging = Acquire();
  ExpectMerged(Queue(merging));
  EXPECT_THAT(ColorOf(Queue(Acquire(SharpenOnly())).sharpened()), Near(kColor));
  Frame next = Flat();
  next.inputs.reuse_tuning = true;
  ExpectMerged(Queue(merging, std::move(next)));
}

// The end of a frame that a flush has lost is on its way when the next one starts.
TEST_F(ZtnrMergeDriverTest, AnEndFromBeforeAFlushDoesNotCompleteTheNextFrame) {
  ZtnrMergeProcessingContext* const context = Acquire(Linked());
  const Frame lost = QueueLinked(context);
  ASSERT_OK(driver_->Flush(context));
  Frame given_up = FrameOf(NewYuv(kSize, YCBCR_420_888, /*two_stage_fence=*/true), flat_);
  given_up.inputs.current_images[0]->Signal(AbortedError("dropped"));
  EXPECT_THAT(driver_->Process(context, given_up.inputs, given_up.outputs), StatusIs(StatusCode::kAborted));
  machine().HoldEvent(kDevice, kFrameStart);  // until the old end has come
  const Frame next = QueueLinked(context);
  RaiseInterrupt(kDevice, kFrameEnd);
  imaging_driver::WaitUntilIdle();
  EXPECT_FALSE(next.sharpened()->IsSignaled());
  RaiseInterrupt(kDevice, kFrameStart);
  std::this_thread::sleep_for(std::chrono::milliseconds(1));  // no frame is shorter; a sooner end would be an old one
  SendOverLink();
  EXPECT_THAT(ColorOf(next.sharpened()), Near(Yuv{100, 128, 128}, 40));
  EXPECT_OK(WaitFor(next.inputs.current_images[0]));
}

TEST_F(ZtnrMergeDriverTest, TwoThreadsComeAndGoWithFramesQueuedAndRunning) {
  const LogCapture warnings(android::base::WARNING);
  const auto come_and_go = [this](int seed) {
    for (int round = 0; round < platform::Rounds(100); ++round) {
      ZtnrMergeProcessingContext* const context = Acquire();
      std::vector<Frame> frames;
      for (int k = 0; k < 3; ++k) {
        Frame frame{.inputs = {.frame_number = k,
                               .previous_images = {flat_},
                               .current_images = {flat_},
                               .alignment_maps = {still_},
                               .noise_maps = {noise_map_},
                               .tuning = tuning_,
                               .merge_input = {10, 10, kRawSize}},
                    .outputs = {.sharpener_dma_outputs = {NewYuv(kSize)}, .denoise_outputs = {NewYuv(kSize)}}};
        frames.push_back(Queue(context, std::move(frame)));
      }
      if (round % 3 == seed) ASSERT_OK(driver_->Flush(context, 1));
      if (round % 3 == 2) ASSERT_OK(WaitFor(frames[0].sharpened()));
      ASSERT_OK(driver_->ReleaseProcessingContext(context));
      for (const Frame& frame : frames) {
        ASSERT_TRUE(frame.sharpened()->IsSignaled() && frame.denoised()->IsSignaled());
        if (WaitFor(frame.sharpened()).ok()) ExpectMerged(frame);
      }
    }
  };
  std::thread second(come_and_go, 1);
  come_and_go(0);
  second.join();
  EXPECT_FALSE(IsPowered(kDevice));
  EXPECT_EQ(warnings.text(), "");
}

TEST_F(ZtnrMergeDriverTest, ABadBatchQueuesNothing) {
  ZtnrMergeProcessingContext* const context = Acquire();
  ExpectMerged(Queue(context));
  const auto small = PaintYuv({128, 64}, [](int, int) { return kColor; });
  const std::pair<std::string_view, std::function<void(Frame&)>> kCases[] = {
      {"No valid current images", [](Frame& frame) { frame.inputs.current_images = {nullptr}; }},
      {"previous image size 2 does not equal", [](Frame& frame) { frame.inputs.previous_images.push_back(nullptr); }},
      {"invalid alignment map drop requests", [](Frame& frame) { frame.inputs.alignment_maps = {nullptr}; }},
      {"without denoise outputs", [](Frame& frame) { frame.outputs.denoise_outputs.clear(); }},
      {"outputs of the previous image", [](Frame& frame) { frame.inputs.previous_images.clear(); }},
      {"noise map of size 512, expected size is 256",
       [this](Frame& frame) { frame.inputs.noise_maps = {NewMap<uint32_t>(16, 0)}; }},
      {"frame of different sizes", [&](Frame& frame) { frame.inputs.current_images = {small}; }},
      {"previous image of size", [&](Frame& frame) { frame.inputs.previous_images = {small}; }},
      {"num pending ack = 0", [](Frame& frame) { frame.outputs.sharpener_dma_outputs.clear(); }},
      {"size greater than 16",
       [](Frame& frame) {
         const auto repeat = [](auto& list) { list.resize(17, list.front()); };
         repeat(frame.inputs.current_images);
         repeat(frame.inputs.previous_images);
         repeat(frame.inputs.alignment_maps);
         repeat(frame.inputs.noise_maps);
         repeat(frame.outputs.sharpener_dma_outputs);
         repeat(frame.outputs.denoise_outputs);
       }},
      {"format not supported", [this](Frame& frame) { frame.outputs.denoise_outputs = {NewYuv(kSize, YCBCR_422_I)}; }},
  };
  for (const auto& [error, spoil] : kCases) {
    Frame frame = Flat();
    spoil(frame);
    EXPECT_THAT(driver_->Process(context, frame.inputs, frame.outputs).ToString(), HasSubstr(error));
  }
  ExpectMerged(Queue(context));
}

TEST_F(ZtnrMergeDriverTest, AFailedAcquisitionLeavesNothingAndContextsVoteWhileActive) {
  for (const auto& [device, refused] : {std::pair<const char*, uint32_t>(kDevice, QMIS_CMD_ID_DEVICE_ENABLE),
                                        {kDevice, QMIS_CMD_ID_REGISTER_IO},
                                        {kDevice, QMIS_CMD_ID_EVENT_CONTROL_SET},
                                        {"dpm", QMIS_CMD_ID_UPDATE_QOS}}) {
    SCOPED_TRACE(refused);
    machine().FailCommand(device, refused, -EIO);
    EXPECT_FALSE(driver_->AcquireProcessingContext(Stream()).ok());
    EXPECT_FALSE(IsPowered(kDevice));
    ZtnrMergeProcessingContext* const context = Acquire();
    ExpectMerged(Queue(context));
    ASSERT_OK(driver_->ReleaseProcessingContext(context));
    EXPECT_EQ(WaitingTransactions(*client_), 7);  // of the clean-up
  }
  EXPECT_THAT(driver_->AcquireProcessingContext({}), StatusIs(StatusCode::kInvalidArgument));

  const auto clock = [&] { return machine().votes().VotedFrequency(static_cast<int32_t>(ClockFamily::kTnr)); };
  constexpr int64_t kFullHdAt30 = 42'608'220;
  ZtnrMergeRequirement full_hd = Stream();
  full_hd.input_size = {1920, 1080};
  Acquire({.power_up_only = true});
  std::vector<ZtnrMergeProcessingContext*> contexts;
  for (int k = 0; k < 14; ++k) contexts.push_back(Acquire(full_hd));
  EXPECT_EQ(clock(), 14 * kFullHdAt30);
  EXPECT_THAT(driver_->AcquireProcessingContext(full_hd), StatusIs(StatusCode::kResourceExhausted));
  ASSERT_OK(driver_->UpdatePowerMode(contexts[0], PowerMode::kStandby, 0, nullptr));
  EXPECT_EQ(clock(), 13 * kFullHdAt30);
  for (ZtnrMergeProcessingContext* context : contexts) ASSERT_OK(driver_->ReleaseProcessingContext(context));
  EXPECT_EQ(clock(), 0);
  EXPECT_TRUE(IsPowered(kDevice));
}

TEST_F(ZtnrMergeDriverTest, APathThroughTheCacheHasOnePartitionWhileSomeoneNamesIt) {
  constexpr int kCurrentImageStreams = 4;
  constexpr uint32_t kReadPartition = 0;
  ZtnrMergeRequirement cached[] = {Stream(), Stream()};
  for (ZtnrMergeRequirement& requirement : cached) requirement.cur_rdma_slc_buffer = *cache_->AllocateBuffer(4096);
  ZtnrMergeProcessingContext* const first = Acquire(cached[0]);
  const auto partition = [&] { return Register(kDevice, kCurrentImageStreams, kReadPartition); };
  EXPECT_EQ(partition(), cached[0].cur_rdma_slc_buffer->GetPartitionId());
  EXPECT_THAT(driver_->AcquireProcessingContext(cached[1]).status().ToString(), HasSubstr("only accept one SLC"));
  EXPECT_EQ(partition(), cached[0].cur_rdma_slc_buffer->GetPartitionId());

  Acquire();
  ASSERT_OK(driver_->ReleaseProcessingContext(first));
  EXPECT_EQ(partition(), 0);
  Acquire(cached[1]);
  EXPECT_EQ(partition(), cached[1].cur_rdma_slc_buffer->GetPartitionId());
}

TEST_F(ZtnrMergeDriverTest, APathThatNobodyNamesIsGivenBackAlsoWhileOthersKeepTheBlockBusy) {
  constexpr int kPreviousImageStreams = 2;
  constexpr uint32_t kReadPartition = 0;
  const auto partition = [&] { return Register(kDevice, kPreviousImageStreams, kReadPartition); };
  ZtnrMergeRequirement cached = Stream();
  cached.prev_rdma_slc_buffer = *cache_->AllocateBuffer(4096);
  ZtnrMergeProcessingContext* const leaving = Acquire(cached);
  ZtnrMergeProcessingContext* const busy = Acquire(Linked());
  const Frame running = QueueLinked(busy);
  const Frame next = Queue(busy, FrameOf(NewYuv(kSize, YCBCR_420_888, /*two_stage_fence=*/true), flat_));
  ASSERT_OK(driver_->ReleaseProcessingContext(leaving));
  EXPECT_EQ(partition(), cached.prev_rdma_slc_buffer->GetPartitionId());  // the running frame may use it

  SendOverLink();
  EXPECT_OK(WaitFor(running.sharpened()));
  EXPECT_FALSE(next.sharpened()->IsSignaled());
  EXPECT_EQ(partition(), 0);
  ASSERT_OK(driver_->Flush(busy));
}

TEST(LumaPyramidLayoutTest, HasTheGeometryOfTheChip) {
  const auto make = [](Size size, int32_t bits, int32_t levels, ChipRevision chip) {
    return *LumaPyramidLayout::Make(size, bits, levels, chip);
  };
  const auto pro = make({4030, 1080}, 10, 5, ChipRevision::kRuzProA0);
  EXPECT_EQ(pro.levels[0].width, 4032);
  EXPECT_EQ(pro.levels[0].height, 1088);
  EXPECT_EQ(pro.levels[0].stride, 8064);
  EXPECT_EQ(make({4030, 1080}, 10, 1, ChipRevision::kRuzProA0).levels[0].height, 1080);
  const auto older = make({784, 600}, 8, 5, ChipRevision::kRuzB0);
  EXPECT_EQ(older.levels[0].stride, 1024);  // 980 bytes
  EXPECT_EQ(older.levels[4].line_bytes, 62);
  EXPECT_EQ(older.levels[4].stride, 128);

  for (const auto& [size, bits, levels] : {std::tuple(Size{32, 600}, 10, 5),
                                           {{784, 16380}, 10, 5},
                                           {{784, 600}, 9, 5},
                                           {{784, 600}, 10, 0},
                                           {{784, 600}, 10, 6}}) {
    EXPECT_THAT(LumaPyramidLayout::Make(size, bits, levels, ChipRevision::kRuzProA0),
                StatusIs(StatusCode::kInvalidArgument));
  }
}

TEST(ZtnrMergeFrameControlTest, StartsABatchOnEachChip) {
  const auto values = [](ChipRevision chip, uint32_t frames) {
    IoEntryBuilder io;
    ZtnrMergeFrameControl(chip).AppendFrameStartEntries(io, frames);
    std::vector<uint64_t> written;
    for (const qmis_io_entry& entry : io.Take().entries) written.push_back(entry.value);
    return written;
  };
  using ::testing::ElementsAre;
  EXPECT_THAT(values(ChipRevision::kRuzB1, 1), ElementsAre(0, 0, 1));
  EXPECT_THAT(values(ChipRevision::kRuzB1, 16), ElementsAre(1, 15, 1));
  EXPECT_THAT(values(ChipRevision::kRuzProA0, 1), ElementsAre(1, 0x3000, 7, 1));
  EXPECT_THAT(values(ChipRevision::kRuzProA0, 3), ElementsAre(1, 0x3000, 5, 1, 0x3000, 0x104, 1, 0x3000, 0x206, 1));
}

TEST(ZtnrMergeEventHandlerTest, EachChipHasItsOwnErrors) {
  using enum ZtnrMergeEventHandler::Action;
  const ZtnrMergeEventHandler pro(ChipRevision::kRuzProA0), older(ChipRevision::kRuzB1);
  EXPECT_EQ(pro.GetIrqEventTable().size(), 38);
  EXPECT_EQ(pro.GetIrqEventTable().at(HwEvent(11)).name, "ZtnrMerge.Int0.CCloaderError");
  EXPECT_EQ(older.GetIrqEventTable().size(), 14);
  EXPECT_EQ(older.GetIrqEventTable().at(HwEvent(33)).name, "ZtnrMerge.SecuIntMute.Unmute");
  const struct {
    const ZtnrMergeEventHandler& handler;
    EventId id;
    ZtnrMergeEventHandler::Action action;
    std::string_view log = "";
  } kCases[] = {
      {pro, HwEvent(0), kFrameStart},
      {older, HwEvent(1), kFrameEnd},
      {pro, HwEvent(5), kNone},
      {pro, HwEvent(23), kReset, "Performing sw reset."},
      {pro, HwEvent(12), kNone, "is not handled currently."},
      {pro, HwEvent(33), kDmaError, "HbwcErrCur0"},
      {older, HwEvent(3), kDmaError, "DmaErrorStatus"},
      {older, HwEvent(4), kNone, "Received error event: "},
      {pro, TxEvent(3), kFrameDone},
      {pro, TxErrorEvent(4), kFrameDoneFailed},
  };
  for (const auto& c : kCases) {
    const LogCapture log;
    EXPECT_EQ(c.handler.HandleEvent({c.id}), c.action) << c.id;
    EXPECT_THAT(log.text(), HasSubstr(c.log));
    EXPECT_EQ(log.text().empty(), c.log.empty());
  }
}

}  // namespace
}  // namespace rezaz
