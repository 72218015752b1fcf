#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/common_gdc_driver.h"

#include <cerrno>
#include <cmath>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "platform/imaging_driver/pacer.h"
#include "platform/test_support/rounds.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using enum HalPixelFormat;
using enum StatusCode;
using Images = std::vector<std::shared_ptr<Image>>;

constexpr char kDevice[] = "gdc1";
constexpr char kTimeoutScale[] = "vendor.camera.sim.timeout_scale";
constexpr uint32_t kFrameEnd = 1;
constexpr Size kSize{320, 240};

Yuv Pattern(int x, int y) { return {(7 * x + 13 * y) % 251, (3 * x + y) % 241, (x + 5 * y) % 239}; }

// `displace` gets a vertex's offset from the centre; both in the units of the mesh.
std::shared_ptr<WarpMesh> MakeMesh(const std::function<PointF(float x, float y)>& displace) {
  std::vector<float> values(2 * 33 * 33);
  for (int k = 0; k < 33 * 33; ++k) {
    const PointF shift = displace((k % 33 - 16) * 256, (k / 33 - 16) * 192);
    values[k] = shift.x;
    values[33 * 33 + k] = shift.y;
  }
  return std::make_shared<WarpMesh>(kGdcMeshSize, values);
}

int CountDifferences(const std::shared_ptr<Image>& image, const std::function<Yuv(int, int)>& expected,
                     int tolerance = 0) {
  EXPECT_OK(WaitFor(image));
  const YuvReader reader(*image);
  int count = 0;
  for (int y = 0; y < image->GetHeight(); ++y) {
    for (int x = 0; x < image->GetWidth(); ++x) count += !IsNear(reader.At(x, y), expected(x, y), tolerance);
  }
  return count;
}

class CommonGdcDriverTest : public testing::Test, public BackEndRig {
 protected:
  CommonGdcDriverTest() { Open(); }

  void Open() {
    driver_.reset();
    auto client = OpenClientWithEventThread(kDevice);
    client_ = client.get();
    driver_.emplace(std::move(client), dpm(), ChipRevision::kRuzProA0, 1);
    context_ = *driver_->AcquireProcessingContext(Stream());
  }

  static GdcRequirement Stream(Size size = kSize, int32_t fps = 30) {
    return {.dpm_mode = PowerMode::kNormal, .fps = fps, .input_size = size};
  }
  GdcProcessInput Whole(Images images, std::shared_ptr<WarpMesh> mesh = nullptr) const {
    const Rect all(0, 0, images.front()->GetWidth(), images.front()->GetHeight());
    return {std::move(images), mesh != nullptr ? mesh : still_, all, all};
  }
  Status Process(const GdcProcessInput& input, const Images& outputs, bool async = true) {
    return driver_->Process(context_, async, /*hw_dma_sync=*/false, input, outputs);
  }
  std::shared_ptr<Image> Queue(GdcProcessingContext* context) {
    const Images outputs = {NewYuv(kSize)};
    EXPECT_OK(driver_->Process(context, /*async=*/true, /*hw_dma_sync=*/false, Whole({input_}), outputs));
    return outputs.front();
  }
  // It has been written, but the engine's frame end is lost.
  std::shared_ptr<Image> QueueStuck() {
    machine().HoldEvent(kDevice, kFrameEnd);
    const auto output = Queue(context_);
    imaging_driver::WaitUntilIdle();
    return output;
  }
  bool IsInput(const std::shared_ptr<Image>& output) const {
    const YuvReader original(*input_);
    return CountDifferences(output, [&](int x, int y) { return original.At(x, y); }) == 0;
  }

  const platform::ScopedProperty patience_{kTimeoutScale, "500"};
  const std::unique_ptr<QmisClient> cache_ = OpenEnabledClient("slc");
  const std::shared_ptr<Image> input_ = PaintYuv(kSize, Pattern);
  const std::shared_ptr<WarpMesh> still_ = MakeMesh([](float, float) { return PointF(); });
  QmisClient* client_ = nullptr;
  std::optional<CommonGdcDriver> driver_;
  GdcProcessingContext* context_ = nullptr;
};

TEST_F(CommonGdcDriverTest, AZeroMeshGivesTheInputAlsoInAnotherChromaOrderAndThroughCompression) {
  EXPECT_TRUE(IsInput(Queue(context_)));
  CommonGdcDriver second(OpenClientWithEventThread("gdc0"), dpm(), ChipRevision::kRuzProA0, 0);
  GdcProcessingContext* const reading = *second.AcquireProcessingContext(Stream());
  constexpr auto kCbCr = ImageFormat::InterleavedChromaOrder::kCbCr;
  for (const HalPixelFormat format : {YCBCR_420_888, YCBCR_420_HBWC, YCBCR_420_HBWC_L64}) {
    const auto between = NewImage(*ImageFormat::Make(kSize, format, kCbCr)), output = NewYuv(kSize);
    ASSERT_OK(Process(Whole({input_}), {between}, /*async=*/false));
    ASSERT_OK(second.Process(reading, /*async=*/true, /*hw_dma_sync=*/false, Whole({between}), Images{output}));
    EXPECT_TRUE(IsInput(output)) << FormatToString(format);
  }
}

TEST_F(CommonGdcDriverTest, AConstantMeshShiftsThePictureAndTheOutputCropCutsIt) {
  const auto input = PaintYuv({1920, 1080}, Pattern), output = NewYuv({640, 480});
  GdcProcessInput shifted = Whole({input}, MakeMesh([](float, float) { return PointF{128, 512}; }));
  shifted.output_crop = {1280, 600, 1920, 1080};
  ASSERT_OK(Process(shifted, {output}));
  const YuvReader original(*input);
  const auto expected = [&](int x, int y) {
    return original.At(std::min(1280 + x + 30, 1919), std::min(600 + y + 90, 1079));
  };
  EXPECT_EQ(CountDifferences(output, expected), 0);
}

TEST_F(CommonGdcDriverTest, ARotatingMeshGivesTheSameThroughTheQueueAndThroughDirectWrites) {
  const auto ramp = [](float x, float y) { return Yuv{static_cast<int>(std::lround(0.4 * x + 0.5 * y)), 100, 150}; };
  const float cos = std::cos(0.1f), sin = std::sin(0.1f);
  const auto turn = [&](float x, float y) { return PointF{0.8f * (cos * x - sin * y), 0.8f * (sin * x + cos * y)}; };
  const auto mesh = MakeMesh([&](float x, float y) { return PointF{turn(x, y).x - x, turn(x, y).y - y}; });
  const auto input = PaintYuv(kSize, ramp), queued = NewYuv(kSize), written = NewYuv(kSize);
  ASSERT_OK(Process(Whole({input}, mesh), {queued}));
  const auto expected = [&](int x, int y) {
    return ramp(160 + turn(x - 160, y - 120).x, 120 + turn(x - 160, y - 120).y);
  };
  EXPECT_EQ(CountDifferences(queued, expected, 1), 0);
  EXPECT_TRUE(IsInput(Queue(context_)));  // no register keeps the mesh

  const platform::ScopedProperty direct("vendor.camera.debug.enable_ruz_pro_gdc_cmdq", "false");
  Open();
  ASSERT_OK(Process(Whole({input}, mesh), {written}));
  const YuvReader first(*queued);
  EXPECT_EQ(CountDifferences(written, [&](int x, int y) { return first.At(x, y); }), 0);
}

TEST_F(CommonGdcDriverTest, EachFrameOfABatchGoesIntoItsOwnBuffer) {
  Images inputs, outputs;
  for (int k = 0; k < 17; ++k) {
    inputs.push_back(PaintYuv({64, 48}, [k](int, int) { return Yuv{10 * k, 100, 150}; }));
    outputs.push_back(NewYuv({64, 48}));
  }
  EXPECT_THAT(Process(Whole(inputs), outputs), StatusIs(kInvalidArgument, HasSubstr("<= 16 but got size 17")));
  inputs[3] = nullptr;
  EXPECT_THAT(Process(Whole(inputs), outputs), StatusIs(kInvalidArgument, HasSubstr("invalid batch inputs")));
  outputs[3] = nullptr;
  ASSERT_OK(Process(Whole(inputs), outputs));
  for (int k = 0; k < 17; ++k) {
    if (k != 3) EXPECT_EQ(CountDifferences(outputs[k], [k](int, int) { return Yuv{10 * k, 100, 150}; }), 0) << k;
  }
}

TEST_F(CommonGdcDriverTest, TheRegistersThatLeaveNoTraceInThePictureAreRight) {
  context_ = *driver_->AcquireProcessingContext(Stream(kSize, 60));
  ASSERT_OK(Process(Whole({NewYuv({4096, 64}, YCBCR_P010)}), {NewYuv({4096, 64}, YCBCR_10_PACKED)}, /*async=*/false));
  const std::pair<uint32_t, uint32_t> expected[] = {{0x1C04, 1 | 1 << 1 | 3 << 3},
                                                    {0x1C5C, 49152u << 16 | 32768},
                                                    {0x1C60, 0x16},
                                                    {0x1C64, 85 << 16 | 4096},
                                                    {0x1C7C, 0x22},
                                                    {0x1C8C, 4},
                                                    {0x30, 0}};
  for (const auto& [offset, value] : expected) EXPECT_EQ(Register(kDevice, 0, offset), value) << std::hex << offset;
}

TEST_F(CommonGdcDriverTest, WhatTheEngineCannotTakeIsRefusedAndQueuesNothing) {
  const auto with_crop = [&](Rect crop) { return GdcProcessInput{{input_}, still_, {0, 0, 320, 240}, crop}; };
  const struct {
    GdcProcessInput input;
    std::shared_ptr<Image> output;
    const char* text;
  } cases[] = {
      {Whole({input_}), NewYuv(kSize, YCBCR_422_I), "only supports YUV 420"},
      {Whole({input_}), NewYuv(kSize, YV12), "chroma order"},
      {Whole({input_}), NewYuv(kSize, YCBCR_P010), "bit depth"},
      {Whole({input_}), NewImage(*ImageFormat::Make(kSize, {YCBCR_420_888, 8}, std::nullopt, 328)), "16-byte aligned"},
      {Whole({input_}), NewYuv({240, 320}), "cannot take the crops"},
      {with_crop({2, 0, 322, 240}), NewYuv(kSize), "cannot take the crops"},
      {Whole({NewYuv({8208, 2})}), NewYuv({8208, 2}), "maximum allowed width"},
      {Whole({input_}, std::make_shared<WarpMesh>(kGdcMeshSize)), NewYuv(kSize), "filled mesh"},
  };
  for (const auto& c : cases) {
    EXPECT_THAT(Process(c.input, {c.output}), StatusIs(kInvalidArgument, HasSubstr(c.text)));
    EXPECT_TRUE(IsInput(Queue(context_)));
    EXPECT_FALSE(c.output->IsDone());
  }
}

TEST_F(CommonGdcDriverTest, ABatchThatCannotStartFailsAloneAndSparesTheOneBefore) {
  for (const auto& [device, command] :
       {std::pair("dpm", QMIS_CMD_ID_UPDATE_QOS), std::pair(kDevice, QMIS_CMD_ID_REGISTER_IO)}) {
    const auto before = QueueStuck();
    GdcProcessingContext* const other = *driver_->AcquireProcessingContext(Stream());
    const auto failed = Queue(other), after = Queue(context_);
    machine().FailCommand(device, command, -EIO,
                          /*times=*/device == std::string_view(kDevice) ? 2 : 1);  // the gate first
    RaiseInterrupt(kDevice, kFrameEnd);
    EXPECT_TRUE(IsInput(before));
    EXPECT_FALSE(WaitFor(failed).ok()) << device;
    EXPECT_TRUE(IsInput(after));
    EXPECT_TRUE(YuvReader(*failed).IsUntouched());
  }

  // Whoever hands it to an idle engine is told so by the call alone.
  const auto refused = NewYuv(kSize);
  machine().FailCommand(kDevice, QMIS_CMD_ID_REGISTER_IO, -EIO);
  EXPECT_FALSE(Process(Whole({input_}), {refused}).ok());
  EXPECT_FALSE(refused->IsDone());
  EXPECT_TRUE(IsInput(Queue(context_)));
}

TEST_F(CommonGdcDriverTest, StuckBatchesAreGivenUpAndThoseOfOthersGoOn) {
  GdcProcessingContext* const other = *driver_->AcquireProcessingContext(Stream());
  const std::function<Status()> ways[] = {[&] { return driver_->Flush(context_); },
                                          [&] { return driver_->ReleaseProcessingContext(context_); }};
  for (const auto& give_up : ways) {
    const auto running = QueueStuck(), waiting = Queue(context_), foreign = Queue(other);
    {
      const platform::ScopedProperty impatient(kTimeoutScale, "1");
      EXPECT_OK(give_up());
    }
    EXPECT_THAT(WaitFor(running), StatusIs(kUnavailable, HasSubstr("inflight frame abandoned")));
    EXPECT_THAT(WaitFor(waiting), StatusIs(kUnavailable, HasSubstr("pending frame abandoned")));
    EXPECT_TRUE(IsInput(foreign));
    EXPECT_TRUE(YuvReader(*waiting).IsUntouched());
  }
  context_ = other;
  driver_->SetInFlushing(context_, true);
  EXPECT_THAT(Process(Whole({input_}), {NewYuv(kSize)}), StatusIs(kCancelled));
  driver_->SetInFlushing(context_, false);

  const auto late = QueueStuck();
  driver_->TimeOut(*late);
  EXPECT_THAT(WaitFor(late), StatusIs(kDeadlineExceeded));
  EXPECT_TRUE(IsInput(Queue(context_)));
}

TEST_F(CommonGdcDriverTest, AFlushOrReleaseReturnsEveryBufferForGood) {
  constexpr Size kLarge{1024, 768};
  const auto input = PaintYuv(kLarge, Pattern);
  const auto shifted = MakeMesh([](float, float) { return PointF{64, 0}; });
  for (int round = 0; round < platform::Rounds(40); ++round) {
    GdcProcessingContext* const context = *driver_->AcquireProcessingContext(Stream(kLarge));
    Images outputs;
    for (int k = 0; k < 4; ++k) {
      outputs.push_back(NewYuv(kLarge));
      ASSERT_OK(driver_->Process(context, /*async=*/true, /*hw_dma_sync=*/false, Whole({input}, shifted),
                                 Images{outputs.back()}));
    }
    if (round % 3 == 0) ASSERT_OK(WaitFor(outputs[0]));
    if (round % 2 == 0) ASSERT_OK(driver_->Flush(context));
    {
      const platform::ScopedProperty impatient(kTimeoutScale, "0.001");  // or the release would wait for them
      ASSERT_OK(driver_->ReleaseProcessingContext(context));
    }

    std::vector<bool> untouched;
    for (const auto& output : outputs) {
      ASSERT_TRUE(output->IsSignaled());
      untouched.push_back(YuvReader(*output).IsUntouched());
      if (WaitFor(output).ok()) EXPECT_TRUE(IsNear(YuvReader(*output).At(500, 300), Pattern(508, 300), 0));
    }
    EXPECT_TRUE(IsInput(Queue(context_)));
    for (int k = 0; k < 4; ++k) EXPECT_EQ(YuvReader(*outputs[k]).IsUntouched(), untouched[k]);
  }
}

TEST_F(CommonGdcDriverTest, AConsumerThatIsNeverReadyOrDeclinesCostsOnlyItsFrame) {
  const Images ignored = {NewYuv(kSize, YCBCR_420_888, true)}, declined = {NewYuv(kSize, YCBCR_420_888, true)};
  declined.front()->buffers().front()->GetReadyToStartFence()->Signal(InternalError("no"));
  {
    const platform::ScopedProperty impatient(kTimeoutScale, "1");
    EXPECT_THAT(driver_->Process(context_, true, true, Whole({input_}), ignored), StatusIs(kFailedPrecondition));
    EXPECT_THAT(driver_->Process(context_, true, true, Whole({input_}), declined), StatusIs(kCancelled));
  }
  EXPECT_TRUE(IsInput(Queue(context_)));
}

TEST_F(CommonGdcDriverTest, ContextsVoteShareOnePartitionAndLeaveNothingBehind) {
  ASSERT_OK(driver_->ReleaseProcessingContext(context_));
  EXPECT_THAT(driver_->Reset(), StatusIs(kFailedPrecondition));
  EXPECT_THAT(driver_->AcquireProcessingContext({}), StatusIs(kInvalidArgument));
  machine().FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, -EIO);
  EXPECT_FALSE(driver_->AcquireProcessingContext(Stream()).ok());
  EXPECT_FALSE(IsPowered(kDevice));

  const auto clock = [&] { return machine().votes().VotedFrequency(static_cast<int32_t>(ClockFamily::kIntCam)); };
  GdcRequirement large = Stream({4000, 3000}), fast = Stream({1920, 1080}, 60);
  large.slc_partition = *cache_->AllocateBuffer(1 << 18);
  fast.slc_partition = *cache_->AllocateBuffer(1 << 18);
  context_ = *driver_->AcquireProcessingContext(large);
  EXPECT_THAT(driver_->AcquireProcessingContext(fast), StatusIs(kInvalidArgument, HasSubstr("one SLC partition")));
  fast.slc_partition = nullptr;
  GdcProcessingContext* const second = *driver_->AcquireProcessingContext(fast);
  EXPECT_EQ(clock(), 121'104'000);
  GdcProcessInput hurried = Whole({input_});
  hurried.minimum_clock = true;
  ASSERT_OK(Process(hurried, {NewYuv(kSize)}, /*async=*/false));
  EXPECT_EQ(clock(), 134'835'840);
  ASSERT_OK(driver_->UpdatePowerMode(context_, PowerMode::kStandby));
  EXPECT_EQ(clock(), 31'104'000);
  EXPECT_THAT(Process(hurried, {NewYuv(kSize)}), StatusIs(kFailedPrecondition));

  EXPECT_EQ(WaitingTransactions(*client_), 1u);
  for (GdcProcessingContext* const context : {context_, second}) EXPECT_OK(driver_->ReleaseProcessingContext(context));
  EXPECT_FALSE(IsPowered(kDevice));
}

TEST_F(CommonGdcDriverTest, TheChipsDifferInStartCompressionAndEvents) {
  const auto values = [](IoEntryBuilder& io) {
    std::vector<uint64_t> written;
    for (const qmis_io_entry& entry : io.Take().entries) written.push_back(entry.value);
    return written;
  };
  const auto older = GdcAdapter::Make(ChipRevision::kRuzB0), pro = GdcAdapter::Make(ChipRevision::kRuzProA0);
  IoEntryBuilder io;
  older->AddFrameStart(16, io);
  ASSERT_OK(older->AddCompression({}, {}, BufferCompression::kNone, BufferCompression::kHbwcLossless, io));
  EXPECT_THAT(values(io), testing::ElementsAre(1, 15, 0, 1, 0x100, 2));
  EXPECT_FALSE(
      pro->AddCompression({}, YCBCR_420_888, BufferCompression::kNone, BufferCompression::kHbwcLossy64, io).ok());
  pro->AddFrameStart(3, io);
  EXPECT_THAT(values(io), testing::ElementsAre(0x3000, 13, 1, 0x3000, 0x10C, 1, 0x3000, 0x20E, 1));
  EXPECT_THAT(older->HandleEvent(HwEvent(5), *client_), StatusIs(kUnknown, HasSubstr("Unrecognized ")));
  EXPECT_EQ(pro->HandleEvent(HwEvent(5), *client_).value_or(true), false);
}

}  // namespace
}  // namespace rezaz
