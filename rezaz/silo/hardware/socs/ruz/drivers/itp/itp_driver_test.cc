#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_driver.h"

#include <cerrno>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "platform/android/trusty.h"
#include "platform/imaging_driver/pacer.h"
#include "platform/test_support/rounds.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/memory/two_stage_software_fence_helper.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using ::testing::IsEmpty;
using enum ColorFilterArrangement;

constexpr char kDevice[] = "itp";
constexpr uint32_t kFrameStart = 0x00;
constexpr uint32_t kFrameEnd = 0xA1;
constexpr uint32_t kWatchedFrameEnd = 0x01;
constexpr uint32_t kItpReady = 0x05;
constexpr uint32_t kDnsReady = 0x45;
constexpr Size kSize{256, 128};
constexpr Rgb kOrange{8192, 4096, 2048};

// Of kOrange without gamma.
constexpr Yuv kWithDefaultMatrix{85, 88, 182};
constexpr Yuv kWithIdentity{79, 101, 163};
constexpr Yuv kWithRedAndBlueSwapped{62, 165, 107};

const rezaz_api::ColorCorrectionTransformParams kIdentity;
const rezaz_api::ColorCorrectionTransformParams kSwapRedAndBlue{{0, 0, 1, 0, 1, 0, 1, 0, 0}};

MATCHER_P(Near, color, "") { return IsNear(arg, color); }

TonemapConfig StraightCurve(float gain) {
  const std::vector<PointF> points = {{0, 0}, {1, gain}};
  return {TonemapMode::kContrastCurve, {points, points, points}};
}

class ItpDriverTest : public testing::Test, public BackEndRig {
 protected:
  ItpDriverTest() {
    linear_->AddBlock(SampleBlock("GammaTuning", "enable: false"));
    Open();
  }

  void Open(SecureOperationController* secure = nullptr, std::optional<uint32_t> merge_block = std::nullopt) {
    driver_.reset();
    auto client = OpenClientWithEventThread(kDevice);
    client_ = client.get();
    driver_.emplace(std::move(client), dpm(), ChipRevision::kRuzProA0, secure, merge_block);
  }

  static ItpRequirements Stream(Size size = kSize) {
    return {.dpm_mode = PowerMode::kNormal, .bayer_input_size = size, .output_size = size, .fps = 30};
  }
  ItpProcessingContext* Acquire(const ItpRequirements& requirements = Stream()) {
    return *driver_->AcquireProcessingContext(requirements);
  }

  std::shared_ptr<Image> Flat(Rgb color = kOrange, Size size = kSize) const {
    return PaintRaw(size, [color](int, int) { return color; });
  }

  ItpFrame FrameOf(std::shared_ptr<Image> input, std::optional<Size> output = {}, bool linked = false) {
    const Size size = input->GetSize();
    return {.frame_numbers = {next_number_++},
            .in_images = {std::move(input)},
            .out_images = {NewYuv(output.value_or(size), HalPixelFormat::YCBCR_420_888, linked)},
            .crop = {0, 0, size.width, size.height},
            .tuning = {.bundle = linear_},
            .votf_output_enabled = linked};
  }

  Status Process(ItpProcessingContext* context, const ItpFrame& frame) {
    return driver_->Process(context, /*async=*/true, frame, result_);
  }

  std::shared_ptr<Image> Queue(ItpProcessingContext* context, const ItpFrame& frame) {
    EXPECT_OK(Process(context, frame));
    return frame.out_images.front();
  }
  std::shared_ptr<Image> Queue(ItpProcessingContext* context) { return Queue(context, FrameOf(Flat())); }

  // A frame of a context of its own that holds up all behind it until its consumer answers.
  std::shared_ptr<Image> QueueGate(const ItpRequirements& requirements = Stream()) {
    const auto gate = Queue(Acquire(requirements), FrameOf(Flat(), {}, /*linked=*/true));
    imaging_driver::WaitUntilIdle();
    return gate;
  }
  static void Answer(Image& gate, const Status& status) {
    ASSERT_OK(TwoStageSoftwareFenceHelper::SignalReadyToStart(gate, status));
  }

  static Yuv ColorOf(const std::shared_ptr<Image>& image) {
    EXPECT_OK(WaitFor(image));
    return YuvReader(*image).At(image->GetWidth() / 2, image->GetHeight() / 2);
  }

  const platform::ScopedProperty patience_{"vendor.camera.sim.timeout_scale", "500"};
  const std::shared_ptr<TuningBundle> linear_ = std::make_shared<TuningBundle>();
  const std::unique_ptr<QmisClient> cache_ = OpenEnabledClient("slc");
  SecureOperationController secure_operation_{{}};
  QmisClientWithEventThread* client_ = nullptr;
  std::optional<ItpDriver> driver_;
  ItpResult result_;
  int64_t next_number_ = 0;
};

TEST_F(ItpDriverTest, AFlatImageHasItsColourInEveryOrderPackingAndOutput) {
  const LogCapture warnings(android::base::WARNING);
  ItpProcessingContext* const context = Acquire();
  for (const ColorFilterArrangement order : {kRggb, kGrbg, kGbrg, kBggr}) {
    for (const HalPixelFormat packing : {HalPixelFormat::RAW16, HalPixelFormat::RAW10, HalPixelFormat::RAW12}) {
      for (const auto& [size, format] : {std::pair(kSize, HalPixelFormat::YCBCR_420_888),
                                         {{192, 96}, HalPixelFormat::YCBCR_P010},
                                         {{32, 16}, HalPixelFormat::YCBCR_10_PACKED}}) {
        SCOPED_TRACE(ColorFilterArrangementToString(order) + " " + FormatToString(packing) + " " +
                     FormatToString(format));
        ItpFrame frame = FrameOf(PaintRaw(kSize, [](int, int) { return kOrange; }, order, packing));
        frame.out_images = {NewYuv(size, format)};
        EXPECT_THAT(ColorOf(Queue(context, frame)), Near(kWithDefaultMatrix));
        const YuvReader output(*frame.out_images[0]);
        EXPECT_THAT(output.At(0, 0), Near(kWithDefaultMatrix));
        EXPECT_THAT(output.At(size.width - 1, size.height - 1), Near(kWithDefaultMatrix));
      }
    }
  }
  EXPECT_THAT(warnings.text(), IsEmpty());
}

TEST_F(ItpDriverTest, TheCropIsScaledIntoTheOutput) {
  ItpProcessingContext* const context = Acquire();
  const auto ramps = PaintRaw(kSize, [](int x, int y) {
    const auto level = static_cast<uint16_t>(32 * x + 64 * y);
    return Rgb{level, level, level};
  });
  for (const Size size : {Size(128, 64), Size(96, 48), Size(64, 32), Size(16, 16)}) {
    ItpFrame frame = FrameOf(ramps, size);
    frame.crop = {100, 40, 228, 104};
    ASSERT_OK(WaitFor(Queue(context, frame)));
    for (const Point at : {Point(2, 2), Point(size.width - 3, size.height - 3)}) {
      const double x = 100 + (at.x + 0.5) * 128 / size.width - 0.5, y = 40 + (at.y + 0.5) * 64 / size.height - 0.5;
      EXPECT_NEAR(YuvReader(*frame.out_images[0]).At(at.x, at.y).y, x / 2 + y, 1.5) << size << at;
    }
  }
}

TEST_F(ItpDriverTest, QueuedFramesShowTheirOwnMatrixAndCurve) {
  ItpProcessingContext* const context = Acquire();
  const auto gate = QueueGate();
  const auto input = Flat();
  std::vector<std::shared_ptr<Image>> outputs;
  for (int k = 0; k < 30; ++k) {
    ItpFrame frame = FrameOf(input);
    frame.tuning.color_matrix = k / 2 % 2 == 0 ? kIdentity : kSwapRedAndBlue;
    frame.settings.tonemap = StraightCurve(k / 3 % 2 == 0 ? 1 : 0.5);
    outputs.push_back(Queue(context, frame));
    EXPECT_EQ(result_.applied, frame.settings);
  }
  EXPECT_THAT(Process(context, FrameOf(input)), StatusIs(StatusCode::kInvalidArgument, "ITP hung"));
  EXPECT_TRUE(result_.is_hung);

  Answer(*gate, OkStatus());
  for (int k = 0; k < 30; ++k) {
    const Yuv full = k / 2 % 2 == 0 ? kWithIdentity : kWithRedAndBlueSwapped;
    const Yuv halved{full.y / 2, 64 + full.u / 2, 64 + full.v / 2};
    EXPECT_THAT(ColorOf(outputs[k]), Near(k / 3 % 2 == 0 ? full : halved)) << k;
  }
}

TEST_F(ItpDriverTest, AMatrixBeyondItsRegistersSaturates) {
  ItpFrame frame = FrameOf(Flat());
  frame.tuning.color_matrix = kIdentity;
  frame.tuning.color_matrix->matrix[0] = 20;  // in 16 bits it would be negative
  EXPECT_GT(ColorOf(Queue(Acquire(), frame)).v, kWithIdentity.v);
}

TEST_F(ItpDriverTest, AMatrixCanMakeThePictureBlackAndWhite) {
  constexpr float r = 0.299, g = 0.587, b = 0.114;
  ItpFrame frame = FrameOf(Flat());
  frame.tuning.color_matrix.emplace().matrix = {r, g, b, r, g, b, r, g, b};
  EXPECT_THAT(ColorOf(Queue(Acquire(), frame)), Near(Yuv{kWithIdentity.y, 128, 128}));
}

TEST_F(ItpDriverTest, InterleavedContextsKeepTheirOwnSizeOrderAndMatrix) {
  constexpr Size kOther{320, 64};
  ItpProcessingContext* const contexts[] = {Acquire(), Acquire(Stream(kOther))};
  const std::shared_ptr<Image> inputs[] = {Flat(), PaintRaw(kOther, [](int, int) { return kOrange; }, kBggr)};
  std::vector<std::shared_ptr<Image>> outputs;
  for (int k = 0; k < 12; ++k) {
    ItpFrame frame = FrameOf(inputs[k % 2]);
    if (k % 2 == 1) frame.tuning.color_matrix = kIdentity;
    outputs.push_back(Queue(contexts[k % 2], frame));
  }
  for (int k = 0; k < 12; ++k) {
    EXPECT_THAT(ColorOf(outputs[k]), Near(k % 2 == 1 ? kWithIdentity : kWithDefaultMatrix)) << k;
  }
  EXPECT_EQ(Register(kDevice, 0, 0x2088), kOther.width);
}

TEST_F(ItpDriverTest, AFullTuningIsAppliedAndRecorded) {
  ItpProcessingContext* const context = Acquire();
  const auto tone_mapping = *HeapAllocateLocalToneMappingDataV1();
  tone_mapping->SetIdentity();
  const auto& grid = tone_mapping->grid().GetDesc();
  constexpr uint16_t kTwoInHalfPrecision = 0x4000;
  for (int k = 0; k < grid.sizes[0] / 2 * grid.sizes[1] * grid.sizes[2]; ++k) {  // the left half
    const int x = k % 8, y = k / 8 % grid.sizes[1], bin = k / 8 / grid.sizes[1];
    static_cast<uint16_t*>(
        tone_mapping->grid().GetData())[x * grid.strides[0] + y * grid.strides[1] + bin * grid.strides[2]] =
        kTwoInHalfPrecision;
  }
  CamDataDump dump;
  for (int k = 0; k < 2; ++k) {  // both table sets
    ItpFrame frame = FrameOf(Flat({2048, 2048, 2048}));
    frame.tuning = {.bundle = MakeSampleTuningBundle(), .tone_mapping = tone_mapping.get()};
    frame.dump = &dump;
    ASSERT_OK(WaitFor(Queue(context, frame)));
    const YuvReader output(*frame.out_images[0]);
    EXPECT_THAT(output.At(20, 64), Near(Yuv{136, 128, 128}));  // 1/4 and 1/8 to the power 1 / 2.2
    EXPECT_THAT(output.At(236, 64), Near(Yuv{99, 128, 128}));
    EXPECT_EQ(result_.applied.tonemap.curve.red.size(), 64);
  }

  std::vector<std::string> names;
  for (const NamedTuningRecord& record : dump.tuning_records) names.push_back(record.name);
  EXPECT_THAT(names, testing::ElementsAre("LtmTuning", "LtmItpOutputName", "HqdnsTuning", "RgbYuvConversionTuning",
                                          "DmscTuning", "LtmGamma", "StkTuning", "EdgedetTuning", "NfltrTuning",
                                          "SharpTuning", "NsmixTuning", "GammaTuning", "PrcTuning", "SnaddTuning",
                                          "SkindTuning", "ClutTuning", "RawToYuvScalerSetting",
                                          // Nothing has changed for the second frame.
                                          "LtmTuning", "LtmItpOutputName", "RawToYuvScalerSetting"));
}

TEST_F(ItpDriverTest, EachFrameOfABatchHasItsOwnBuffers) {
  ItpProcessingContext* const context = Acquire();
  ItpFrame batch = FrameOf(Flat());
  batch.in_images = batch.out_images = {nullptr};
  for (uint16_t k = 0; k < 16; ++k) {
    const uint16_t level = 1024 * k;
    batch.frame_numbers.push_back(k);
    batch.in_images.push_back(Flat({level, level, level}));
    batch.out_images.push_back(NewYuv(kSize));
  }
  ASSERT_OK(driver_->Process(context, /*async=*/false, batch, result_));
  for (int k = 0; k < 16; ++k) EXPECT_THAT(ColorOf(batch.out_images[k + 1]), Near(Yuv{16 * k, 128, 128}));
}

TEST_F(ItpDriverTest, ABadFrameQueuesNothing) {
  ItpProcessingContext* const context = Acquire();
  const auto raw = [&](Size size, std::optional<int> stride = {}) {
    const auto image = NewImage(*ImageFormat::Make(size, HalPixelFormat::RAW16, {}, stride));
    image->SetSideband({.color_filter_arrangement = kRggb});
    return image;
  };
  const auto grow = [&](ItpFrame& f, int frames, const std::shared_ptr<Image>& input) {
    f.frame_numbers.resize(frames);
    f.in_images.resize(frames, input);
    f.out_images.resize(frames, NewYuv(kSize));
  };
  const std::pair<std::string_view, std::function<void(ItpFrame&)>> kCases[] = {
      {"Width out of range", [&](ItpFrame& f) { f.in_images = {raw({116, 128})}; }},
      {"Width out of range", [&](ItpFrame& f) { f.in_images = {raw({5188, 32})}; }},
      {"Width must be multiples of 4", [&](ItpFrame& f) { f.in_images = {raw({258, 128})}; }},
      {"Height out of range", [&](ItpFrame& f) { f.in_images = {raw({256, 30})}; }},
      {"stride of 131072", [&](ItpFrame& f) { f.in_images = {raw(kSize, 1 << 17)}; }},
      {"frames of a batch differ", [&](ItpFrame& f) { grow(f, 2, raw(kSize, 1024)); }},
      {"batch size <= 16 but got size 17", [&](ItpFrame& f) { grow(f, 17, f.in_images[0]); }},
      {"invalid batch inputs / outputs", [&](ItpFrame& f) { f.out_images = {nullptr}; }},
      {"in_images cannot be empty", [&](ItpFrame& f) { f.in_images = f.out_images = {nullptr}; }},
      {"Only raw images", [&](ItpFrame& f) { f.in_images = {NewYuv(kSize)}; }},
      {"does not specify its CFA", [&](ItpFrame& f) { f.in_images[0]->SetSideband({}); }},
      {"at least 2 data", [&](ItpFrame& f) { f.settings.tonemap.mode = TonemapMode::kContrastCurve; }},
      {"exceeds image dimension", [&](ItpFrame& f) { f.crop = {4, 0, 260, 128}; }},
      {"up-scaling further than 1x", [&](ItpFrame& f) { f.crop = {0, 0, 252, 128}; }},
      {"up-scaling further than 1x", [&](ItpFrame& f) { f.crop = {}; }},
      {"down-scaling further than 0.125x", [&](ItpFrame& f) { f.out_images = {NewYuv({28, 16})}; }},
      {"DST_HSIZE to be multiple of 4", [&](ItpFrame& f) { f.out_images = {NewYuv({130, 64})}; }},
      {"Only support YUV420", [&](ItpFrame& f) { f.out_images = {NewYuv(kSize, HalPixelFormat::YCBCR_422_I)}; }},
  };
  for (const auto& [error, spoil] : kCases) {
    ItpFrame frame = FrameOf(Flat());
    spoil(frame);
    const int submissions = machine().CommandCount(kDevice, QMIS_CMD_ID_TRANSACTION_SUBMIT);
    EXPECT_THAT(Process(context, frame).ToString(), HasSubstr(error));
    EXPECT_EQ(machine().CommandCount(kDevice, QMIS_CMD_ID_TRANSACTION_SUBMIT), submissions) << error;
    EXPECT_THAT(ColorOf(Queue(context)), Near(kWithDefaultMatrix)) << error;
  }
}

// The first frame behind the gate brings a matrix on which the others rely.
TEST_F(ItpDriverTest, AFrameThatIsGivenUpGetsItsErrorAndThoseBehindItStayInStep) {
  const struct {
    std::string_view device;
    uint32_t refused;
    std::string_view error;  // of the first frame behind the gate
  } kCases[] = {
      {kDevice, QMIS_CMD_ID_ECHO, ""},
      {"dpm", QMIS_CMD_ID_UPDATE_QOS, "Failed to update qos settings"},
      {kDevice, QMIS_CMD_ID_REGISTER_IO, "SLC SSMT failed"},
      {kDevice, QMIS_CMD_ID_TRANSACTION_CANCEL, "Cancelling a ITP transaction failed"},
      {kDevice, QMIS_CMD_ID_TRANSACTION_SUBMIT, "Replacing shadow transaction id"},
  };
  for (const auto& [device, refused, error] : kCases) {
    SCOPED_TRACE(error);
    Open();
    ItpRequirements cached = Stream();
    cached.output0_slc_partition = *cache_->AllocateBuffer(4096);
    const auto gate = QueueGate(cached);
    ItpProcessingContext* const context = Acquire();
    std::vector<std::shared_ptr<Image>> outputs;
    for (int k = 0; k < 4; ++k) {
      ItpFrame frame = FrameOf(Flat());
      frame.tuning.color_matrix = k < 3 ? kSwapRedAndBlue : kIdentity;
      outputs.push_back(Queue(context, frame));
    }
    ASSERT_OK(driver_->UpdatePowerMode(Acquire(), PowerMode::kStandby, 0));  // which changes the next vote

    machine().FailCommand(device, refused, -EIO);
    Answer(*gate, CancelledError("flushed"));
    EXPECT_THAT(WaitFor(gate), StatusIs(StatusCode::kAborted, HasSubstr("DMA HW sync failed")));
    EXPECT_EQ(WaitFor(outputs[0]).ok(), error.empty());
    EXPECT_THAT(WaitFor(outputs[0]).ToString(), HasSubstr(error));
    EXPECT_THAT(ColorOf(outputs[1]), Near(kWithRedAndBlueSwapped));
    EXPECT_THAT(ColorOf(outputs[2]), Near(kWithRedAndBlueSwapped));
    EXPECT_THAT(ColorOf(outputs[3]), Near(kWithIdentity));
    EXPECT_THAT(ColorOf(Queue(context)), Near(kWithDefaultMatrix));
    EXPECT_EQ(YuvReader(*outputs[0]).IsUntouched(), !error.empty());
  }
}

TEST_F(ItpDriverTest, ARefusedSubmissionLosesOneFrame) {
  ItpProcessingContext* const context = Acquire();
  const auto gate = QueueGate();
  const auto behind = Queue(context);

  ItpFrame refused = FrameOf(Flat());
  refused.tuning.color_matrix = kIdentity;
  machine().FailCommand(kDevice, QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO);
  EXPECT_THAT(Process(context, refused).ToString(), HasSubstr("shadow transaction failed"));
  const auto repeated = Queue(context, refused);

  machine().FailCommand(kDevice, QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO);
  Answer(*gate, OkStatus());
  EXPECT_THAT(WaitFor(gate).ToString(), HasSubstr("Submitting a transaction failed"));
  EXPECT_THAT(ColorOf(behind), Near(kWithDefaultMatrix));
  EXPECT_THAT(ColorOf(repeated), Near(kWithIdentity));
}

TEST_F(ItpDriverTest, AConsumerThatIsNeverReadyLosesItsFrame) {
  ItpProcessingContext* const context = Acquire();
  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "1");
  EXPECT_THAT(WaitFor(Queue(context, FrameOf(Flat(), {}, /*linked=*/true))), StatusIs(StatusCode::kAborted));
  const platform::ScopedProperty patient("vendor.camera.sim.timeout_scale", "500");
  EXPECT_THAT(ColorOf(Queue(context)), Near(kWithDefaultMatrix));
}

TEST_F(ItpDriverTest, ALinkedFrameWaitsForTheMergeBlockAndIsLeftToIt) {
  const auto merge = OpenEnabledClient("ztnr-merge");
  ASSERT_OK(merge->EventControlSet(merge->GetDeviceId(), HwEvent(0), kEventIrqEnable));
  Open(nullptr, merge->GetDeviceId());
  const auto output = QueueGate();
  Answer(*output, OkStatus());
  imaging_driver::WaitUntilIdle();
  EXPECT_EQ(machine().TakeLink(0, 0, {}), nullptr);

  RaiseInterrupt("ztnr-merge", 0);
  const auto sent = machine().TakeLink(0, 0, std::chrono::milliseconds(50));
  ASSERT_NE(sent, nullptr);
  EXPECT_NEAR(sent->y[0], 4 * kWithDefaultMatrix.y, 4);
  EXPECT_THAT(ColorOf(Queue(Acquire())), Near(kWithDefaultMatrix));
  EXPECT_FALSE(output->IsSignaled());
  EXPECT_FALSE(YuvReader(*output).IsUntouched());  // the next frame may be merged with it
}

// As when it has missed its own start, and was flushed: it would merge this frame in place of its next one.
TEST_F(ItpDriverTest, AFrameThatTheMergeBlockHasGivenUpIsNotSentToIt) {
  const auto merge = OpenEnabledClient("ztnr-merge");
  ASSERT_OK(merge->EventControlSet(merge->GetDeviceId(), HwEvent(0), kEventIrqEnable));
  Open(nullptr, merge->GetDeviceId());
  const auto given_up = QueueGate();
  ItpFrame next = FrameOf(Flat(), {}, /*linked=*/true);
  next.tuning.color_matrix = kSwapRedAndBlue;
  const auto output = Queue(Acquire(), next);
  Answer(*given_up, OkStatus());
  given_up->SignalFences(CancelledError("flushed"));

  Answer(*output, OkStatus());
  RaiseInterrupt("ztnr-merge", 0);
  const auto sent = machine().TakeLink(0, 0, std::chrono::seconds(5));
  ASSERT_NE(sent, nullptr);
  EXPECT_NEAR(sent->y[0], 4 * kWithRedAndBlueSwapped.y, 4);
}

// Those behind it wait for its count, and the last frame has none behind it that would notice.
TEST_F(ItpDriverTest, ALostInterruptLosesNoPicture) {
  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "3");
  ItpProcessingContext* const context = Acquire();
  for (const uint32_t lost : {kFrameStart, kFrameEnd}) {
    for (const int frames : {1, 4, 1}) {
      SCOPED_TRACE(testing::Message() << lost << ", " << frames);
      machine().HoldEvent(kDevice, lost);
      std::vector<std::shared_ptr<Image>> outputs;
      for (int k = 0; k < frames; ++k) {
        ItpFrame frame = FrameOf(Flat());
        frame.tuning.color_matrix = k % 2 == 0 ? kIdentity : kSwapRedAndBlue;
        outputs.push_back(Queue(context, frame));
      }
      for (int k = 0; k < frames; ++k) {
        EXPECT_THAT(ColorOf(outputs[k]), Near(k % 2 == 0 ? kWithIdentity : kWithRedAndBlueSwapped)) << k;
      }
    }
  }
}

TEST_F(ItpDriverTest, APipeWhoseStartIsNotAnsweredStartsAnew) {
  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "1");
  for (const uint32_t answer : {kItpReady, kDnsReady}) {
    SCOPED_TRACE(answer);
    Open();
    machine().HoldEvent(kDevice, answer, /*times=*/2);
    EXPECT_THAT(ColorOf(Queue(Acquire())), Near(kWithDefaultMatrix));
    Open();
    machine().HoldEvent(kDevice, answer, /*times=*/3);
    EXPECT_FALSE(driver_->AcquireProcessingContext(Stream()).ok());
    EXPECT_THAT(ColorOf(Queue(Acquire())), Near(kWithDefaultMatrix));
  }
}

TEST_F(ItpDriverTest, AHangEndsTheFramesInWorkAndTheNextOneIsRight) {
  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "3");
  for (const char* const has_watchdog : {"false", "true"}) {
    SCOPED_TRACE(has_watchdog);
    const platform::ScopedProperty watchdog("vendor.camera.debug.qmis_event_watchdog_enable.itp", has_watchdog);
    Open();
    ItpProcessingContext* const context = Acquire();
    for (const uint32_t lost : {kWatchedFrameEnd, kFrameEnd}) machine().HoldEvent(kDevice, lost);
    const auto hanging = Queue(context), behind = Queue(context);
    ASSERT_OK(driver_->UpdatePowerMode(context, PowerMode::kStandby, 0));
    EXPECT_THAT(WaitFor(hanging), StatusIs(StatusCode::kDeadlineExceeded));
    EXPECT_THAT(WaitFor(behind), StatusIs(StatusCode::kAborted));
    ASSERT_OK(driver_->UpdatePowerMode(context, PowerMode::kNormal, 1));
    EXPECT_THAT(ColorOf(Queue(context)), Near(kWithDefaultMatrix));
  }
}

TEST_F(ItpDriverTest, AFlushOrReleaseReturnsEveryBufferForGood) {
  constexpr Size kLarge{1024, 768};
  const auto input = Flat(kOrange, kLarge);
  ItpProcessingContext* const bystander = Acquire();
  for (int round = 0; round < platform::Rounds(40) + 2; ++round) {
    ItpProcessingContext* const context = Acquire(Stream(kLarge));
    std::vector<ItpFrame> frames;
    for (int k = 0; k < 4; ++k) frames.push_back(FrameOf(input));
    std::vector<std::shared_ptr<Image>> of_bystander;  // which notices nothing
    for (const ItpFrame& frame : frames) {
      Queue(context, frame);
      if (round % 4 < 2) continue;
      ItpFrame other = FrameOf(Flat());
      other.tuning.color_matrix = kSwapRedAndBlue;
      of_bystander.push_back(Queue(bystander, other));
    }
    if (round % 3 == 0) ASSERT_OK(WaitFor(frames[0].out_images[0]));
    ASSERT_OK(round % 2 == 0 ? driver_->Flush(context) : driver_->ReleaseProcessingContext(context));

    for (const auto& output : of_bystander) EXPECT_THAT(ColorOf(output), Near(kWithRedAndBlueSwapped));
    std::vector<bool> untouched;
    for (const ItpFrame& frame : frames) {
      const auto& output = frame.out_images[0];
      ASSERT_TRUE(output->IsSignaled());
      if (WaitFor(output).ok()) EXPECT_THAT(ColorOf(output), Near(kWithDefaultMatrix));
      untouched.push_back(YuvReader(*output).IsUntouched());
    }
    ItpFrame next = FrameOf(Flat());
    next.tuning.color_matrix = kIdentity;
    EXPECT_THAT(ColorOf(Queue(bystander, next)), Near(kWithIdentity));
    for (int k = 0; k < 4; ++k) EXPECT_EQ(YuvReader(*frames[k].out_images[0]).IsUntouched(), untouched[k]);
    if (round % 2 == 0) ASSERT_OK(driver_->ReleaseProcessingContext(context));
  }

  for (const bool has_frame_behind : {false, true}) {
    ItpProcessingContext* const context = Acquire();
    const auto gate = Queue(context, FrameOf(Flat(), {}, /*linked=*/true));
    imaging_driver::WaitUntilIdle();
    const auto behind = has_frame_behind ? Queue(bystander) : nullptr;
    ASSERT_OK(driver_->Flush(context));
    EXPECT_THAT(WaitFor(gate), StatusIs(StatusCode::kAborted));
    EXPECT_EQ(gate.use_count(), 1);
    if (has_frame_behind) EXPECT_THAT(ColorOf(behind), Near(kWithDefaultMatrix));
  }
}

// Both are held back for the merge block, one after the other.
TEST_F(ItpDriverTest, AFlushOfLinkedFramesCostsAnotherCameraNothing) {
  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "3");
  const auto merge = OpenEnabledClient("ztnr-merge");
  ASSERT_OK(merge->EventControlSet(merge->GetDeviceId(), HwEvent(0), kEventIrqEnable));
  Open(nullptr, merge->GetDeviceId());
  ItpProcessingContext* const context = Acquire();
  ItpProcessingContext* const bystander = Acquire();
  for (const bool starts_behind_bystander : {false, true}) {
    std::vector<std::shared_ptr<Image>> of_bystander;
    if (starts_behind_bystander) of_bystander.push_back(Queue(bystander, FrameOf(Flat(kOrange, {1024, 768}))));
    const auto first = Queue(context, FrameOf(Flat(), {}, /*linked=*/true));
    const auto second = Queue(context, FrameOf(Flat(), {}, /*linked=*/true));
    of_bystander.push_back(Queue(bystander));
    if (!starts_behind_bystander) imaging_driver::WaitUntilIdle();
    ASSERT_OK(driver_->Flush(context));
    for (const auto& output : {first, second}) EXPECT_THAT(WaitFor(output), StatusIs(StatusCode::kAborted));
    for (const auto& output : of_bystander) EXPECT_THAT(ColorOf(output), Near(kWithDefaultMatrix));
  }
}

// Nothing tells that the turn of the first has come.
TEST_F(ItpDriverTest, FramesWhoseRegistersAreNotWrittenEnd) {
  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "3");
  ItpProcessingContext* const context = Acquire();
  const auto gate = QueueGate();
  const auto first = Queue(context), second = Queue(context);
  machine().FailCommand(kDevice, imaging_driver::FaultPlan::kTransactionRun, -EIO, 2);
  Answer(*gate, CancelledError("flushed"));
  ASSERT_OK(driver_->UpdatePowerMode(context, PowerMode::kStandby, 0));
  for (const auto& output : {first, second}) EXPECT_THAT(WaitFor(output), StatusIs(StatusCode::kAborted));
  ASSERT_OK(driver_->UpdatePowerMode(context, PowerMode::kNormal, 1));
  EXPECT_THAT(ColorOf(Queue(context)), Near(kWithDefaultMatrix));
}

TEST_F(ItpDriverTest, AFailedAcquisitionLeavesNothingAndCleanupsAreArmedOnce) {
  ItpRequirements cached = Stream();
  cached.output0_slc_partition = *cache_->AllocateBuffer(4096);
  for (const auto& [device, refused] : {std::pair<const char*, uint32_t>(kDevice, QMIS_CMD_ID_DEVICE_ENABLE),
                                        {kDevice, QMIS_CMD_ID_DEVICE_RESET},
                                        {kDevice, QMIS_CMD_ID_EVENT_CONTROL_SET},
                                        {kDevice, QMIS_CMD_ID_TRANSACTION_SUBMIT},
                                        {"dpm", QMIS_CMD_ID_UPDATE_QOS}}) {
    SCOPED_TRACE(refused);
    machine().FailCommand(device, refused, -EIO);
    EXPECT_FALSE(driver_->AcquireProcessingContext(cached).ok());
    EXPECT_FALSE(IsPowered(kDevice));

    ItpProcessingContext* const context = Acquire(cached);
    EXPECT_THAT(ColorOf(Queue(context)), Near(kWithDefaultMatrix));
    ASSERT_OK(driver_->ReleaseProcessingContext(context));
    EXPECT_FALSE(IsPowered(kDevice));
    EXPECT_EQ(WaitingTransactions(*client_), 4);
    EXPECT_EQ(machine().votes().VotedBandwidth(client_->GetDeviceId()).read, 0);
  }
  EXPECT_THAT(driver_->AcquireProcessingContext({}), StatusIs(StatusCode::kInvalidArgument, HasSubstr("fps 0")));

  Acquire(cached);
  cached.output0_slc_partition = *cache_->AllocateBuffer(4096);
  EXPECT_THAT(driver_->AcquireProcessingContext(cached).status().ToString(), HasSubstr("only accept one SLC"));
}

TEST_F(ItpDriverTest, TheVoteFollowsTheActiveContextsAndTheirBacklog) {
  const auto clock = [&] { return machine().votes().VotedFrequency(static_cast<int32_t>(ClockFamily::kIntCam)); };
  Acquire({.power_up_only = true});
  EXPECT_EQ(clock(), std::nullopt);
  ItpRequirements near_step = Stream({3990, 2000});  // 66.5 MHz
  ItpProcessingContext* const context = Acquire(near_step);
  EXPECT_NEAR(*clock(), 67'165'000, 100);

  const auto gate = QueueGate();
  const int64_t both = *clock();
  std::shared_ptr<Image> last;
  for (int k = 0; k < 9; ++k) last = Queue(context);
  Answer(*gate, OkStatus());
  ASSERT_OK(WaitFor(last));
  ASSERT_OK(driver_->UpdatePowerMode(context, PowerMode::kStandby, 0));
  EXPECT_EQ(clock(), 5 * both);
  EXPECT_THAT(Process(context, FrameOf(Flat())), StatusIs(StatusCode::kFailedPrecondition));
}

TEST_F(ItpDriverTest, ASecureContextSwitchesBothBlocks) {
  ItpRequirements secure = Stream();
  secure.security = BufferSecurity::kSecure;
  EXPECT_THAT(driver_->AcquireProcessingContext(secure), StatusIs(StatusCode::kFailedPrecondition));
  Open(&secure_operation_);
  platform::TakeSecureCameraRequests();
  ItpProcessingContext* const context = Acquire(secure);
  ASSERT_OK(WaitFor(Queue(context)));
  EXPECT_EQ(Register(kDevice, 1, 0xB00), 1);
  EXPECT_EQ(Register(kDevice, 2, 0xB00), 1);
  ASSERT_OK(driver_->ReleaseProcessingContext(context));
  EXPECT_EQ(platform::TakeSecureCameraRequests().size(), 4);
}

TEST_F(ItpDriverTest, TheRegisterDumpIsFilledWhenTheFrameHasEnded) {
  const platform::ScopedProperty dumps("vendor.camera.debug.force_cam_data_dump_on", "16");
  Open();
  CamDataDump dump;
  ItpFrame frame = FrameOf(Flat());
  frame.frame_numbers = {7};
  frame.dump = &dump;
  Queue(Acquire(), frame);
  const StringDumpEntry& entry = dump.string_dumps.at(0);
  EXPECT_EQ(entry.name + entry.suffix, "ruz-itp_frame_7.txt");
  ASSERT_OK(Fence::WaitWithTimeout(&entry.text->fence, kTestTimeout));
  EXPECT_THAT(entry.text->text, testing::AllOf(HasSubstr("(CRC values for frame 7 ) << Start"),
                                               HasSubstr("dns::blc_stream_crc: 0x37\n"), HasSubstr("Itsc")));
}

}  // namespace
}  // namespace rezaz
