#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/mcsc_driver.h"

#include <libyuv/scale.h>

#include <cerrno>
#include <cmath>
#include <future>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "platform/imaging_driver/pacer.h"
#include "platform/test_support/rounds.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using enum HalPixelFormat;

constexpr char kDevice[] = "mcsc";
constexpr uint32_t kFrameEnd = 1;
constexpr int kLinkPort = 8;
constexpr Size kSize{640, 480};
constexpr Rect kWhole{0, 0, 640, 480};
constexpr Yuv kColor{100, 50, 200};

MATCHER_P(Near, color, "") { return IsNear(arg, color); }

Yuv Smooth(int x, int y) {
  const auto wave = [](double phase) { return static_cast<int>(128 + 100 * std::sin(phase)); };
  return {wave(x / 37.0 + y / 53.0), wave(x / 61.0), wave(y / 47.0)};
}

// The worst of the three components.
double PsnrAgainstLibyuv(const Image& input, const Rect& crop, const Image& output) {
  const YuvReader from(input), to(output);
  double worst = 100;
  for (const auto component : {&Yuv::y, &Yuv::u, &Yuv::v}) {
    const int step = component == &Yuv::y ? 1 : 2;
    const Size source{crop.width() / step, crop.height() / step},
        target{output.GetWidth() / step, output.GetHeight() / step};
    std::vector<uint8_t> plane, expected(target.area());
    for (int k = 0; k < source.area(); ++k) {
      plane.push_back(from.At(crop.left() + k % source.width * step, crop.top() + k / source.width * step).*component);
    }
    libyuv::ScalePlane(plane.data(), source.width, source.width, source.height, expected.data(), target.width,
                       target.width, target.height, libyuv::kFilterBox);
    double squares = 0;
    for (int k = 0; k < target.area(); ++k) {
      squares += std::pow(to.At(k % target.width * step, k / target.width * step).*component - expected[k], 2);
    }
    worst = std::min(worst, 10 * std::log10(255.0 * 255 * target.area() / squares));
  }
  return worst;
}

class McscDriverTest : public testing::Test, public BackEndRig {
 protected:
  McscDriverTest() { Open(); }

  void Open(ScalerKind kind = ScalerKind::kMultiChannel) {
    driver_.reset();
    auto client = OpenClientWithEventThread(kind == ScalerKind::kMultiChannel ? kDevice : "scsc");
    client_ = client.get();
    driver_.emplace(kind, std::move(client), dpm(), ChipRevision::kRuzProA0);
  }

  static ScalerRequirement Stream(InputMedium medium = InputMedium::kDma) {
    return {.dpm_mode = PowerMode::kNormal, .input_size = kSize, .input_medium = medium, .max_frame_rate = 30};
  }
  ScalerProcessingContext* Acquire(const ScalerRequirement& requirement = Stream()) {
    return *driver_->AcquireProcessingContext(requirement);
  }

  std::shared_ptr<Image> Queue(ScalerProcessingContext* context, const std::shared_ptr<Image>& input) {
    const auto output = NewYuv({320, 240});
    EXPECT_OK(driver_->Process(context, /*async=*/true, {{input}, {{output}}, kWhole}));
    return output;
  }

  // A batch that runs until the test sends its image over the link.
  struct Linked {
    ScalerProcessingContext* context;
    std::shared_ptr<Image> input, output;
  };
  Linked StartLinked() {
    Linked batch{Acquire(Stream(InputMedium::kDmaVotf)), NewYuv(kSize, YCBCR_420_888, /*two_stage_fence=*/true)};
    batch.output = Queue(batch.context, batch.input);
    EXPECT_OK(Fence::WaitWithTimeout(batch.input->GetReadyToStartFence(), kTestTimeout));
    return batch;
  }
  void SendGrey(uint16_t grey = 100) {
    machine().PutLink(kLinkPort, 0,
                      std::make_shared<imaging_driver::YuvFrame>(imaging_driver::YuvFrame{
                          kSize.width, kSize.height, imaging_driver::Pixels(kSize.area(), 4 * grey),
                          imaging_driver::Pixels(kSize.area() / 2, 512)}));
  }

  static Yuv ColorOf(const std::shared_ptr<Image>& image) {
    EXPECT_OK(WaitFor(image));
    return YuvReader(*image).At(image->GetWidth() / 2, image->GetHeight() / 2);
  }

  const platform::ScopedProperty patience_{"vendor.camera.sim.timeout_scale", "500"};
  const std::unique_ptr<QmisClient> cache_ = OpenEnabledClient("slc");
  const std::shared_ptr<Image> flat_ = PaintYuv(kSize, [](int, int) { return kColor; });
  QmisClientWithEventThread* client_ = nullptr;
  std::optional<McscDriver> driver_;
};

TEST_F(McscDriverTest, OneBatchGivesFiveOutputsOfTheSameCrop) {
  const LogCapture warnings(android::base::WARNING);
  ScalerProcessingContext* const context = Acquire();
  const auto input = PaintYuv(kSize, Smooth);
  const auto cb_first = ImageFormat::InterleavedChromaOrder::kCbCr;
  const Rect crop{192, 144, 448, 336};
  const std::vector<std::shared_ptr<Image>> kOutputs[] = {
      {NewImage(*ImageFormat::Make({16, 12}, YCBCR_420_888, cb_first, 64)), NewYuv({96, 72}, YV12), nullptr,
       NewYuv({256, 192}, YCBCR_422_I), NewYuv({400, 300}, {YCBCR_P010, 256}),
       NewYuv({1024, 768}, {YCBCR_420_888, 2048})},
      // These go through the first stage.
      {NewYuv({512, 384}, YCBCR_10_PACKED), NewYuv({1024, 768}, YCBCR_422_SP_16)},
  };
  for (const auto& outputs : kOutputs) {
    ASSERT_OK(driver_->Process(context, /*async=*/false, {{input}, {outputs}, crop}));
    for (const auto& output : outputs) {
      if (output == nullptr) continue;
      SCOPED_TRACE(output->format().DebugStr());
      ASSERT_OK(Fence::GetStatus(*output));
      EXPECT_GE(PsnrAgainstLibyuv(*input, crop, *output), 36);
      EXPECT_TRUE(YuvReader(*output).IsPaddingUntouched());
    }
  }
  EXPECT_EQ(Register(kDevice, 0, 0x4000), 3);
  // The second chain halved the chroma's height for the first batch only.
  EXPECT_EQ(Register(kDevice, 0, 0x6040), 1);
  EXPECT_EQ(Register(kDevice, 0, 0x6140), 0);
  EXPECT_EQ(warnings.text(), "");
}

TEST_F(McscDriverTest, EachFrameOfABatchHasItsOwnBuffersOnBothScalers) {
  for (const ScalerKind kind : {ScalerKind::kMultiChannel, ScalerKind::kSingleChannel}) {
    Open(kind);
    ScalerBatch batch{{nullptr}, {{}}, {0, 0, 64, 48}};
    for (int k = 0; k < 16; ++k) {
      batch.inputs.push_back(PaintYuv({64, 48}, [k](int, int) { return Yuv{10 * k, k, 255 - k}; }));
      batch.outputs.push_back({NewYuv({32, 24}), NewYuv({128, 96})});
    }
    ASSERT_OK(driver_->Process(Acquire(), /*async=*/true, batch));
    for (int k = 0; k < 16; ++k) {
      for (const auto& output : batch.outputs[k + 1]) EXPECT_THAT(ColorOf(output), Near(Yuv{10 * k, k, 255 - k}));
    }
  }
}

TEST_F(McscDriverTest, TheOtherScalerReadsACompressedOutput) {
  McscDriver other(ScalerKind::kSingleChannel, OpenClientWithEventThread("scsc"), dpm(), ChipRevision::kRuzProA0);
  for (const HalPixelFormat format : {YCBCR_420_HBWC, YCBCR_10_HBWC_L96}) {
    const auto between = NewYuv(kSize, format), output = NewYuv({320, 240});
    ASSERT_OK(driver_->Process(Acquire(), /*async=*/false, {{flat_}, {{between}}, kWhole}));
    ASSERT_OK(
        other.Process(*other.AcquireProcessingContext(Stream()), /*async=*/false, {{between}, {{output}}, kWhole}));
    EXPECT_THAT(ColorOf(output), Near(kColor));
  }
}

TEST_F(McscDriverTest, ABadBatchQueuesNothing) {
  ScalerProcessingContext* const context = Acquire();
  const auto output = NewYuv({320, 240});
  const auto too_small = *Image::Make(flat_->format(), {}, output->buffers());
  const std::pair<std::string_view, ScalerBatch> kCases[] = {
      {"doesn't match the number of output frames", {{flat_}, {}, kWhole}},
      {"Filtered input images cannot be empty.", {{nullptr}, {{nullptr}}, kWhole}},
      {"input[0] is nullptr, but", {{nullptr}, {{output}}, kWhole}},
      {"input[0] is non-null, but", {{flat_}, {{nullptr}}, kWhole}},
      {"output_matrix[1] has 2 elements", {{flat_, flat_}, {{output}, {output, output}}, kWhole}},
      {"Output 1 has an image in only 1 of 2", {{flat_, flat_}, {{output, output}, {output, nullptr}}, kWhole}},
      {"frames of a batch differ", {{flat_, flat_}, {{output}, {NewYuv({160, 120})}}, kWhole}},
      {"got filtered size 17", {std::vector(17, flat_), std::vector(17, std::vector{output}), kWhole}},
      {"only supports up to 5 outputs", {{flat_}, {std::vector(6, output)}, kWhole}},
      {"exceeds image dimension", {{flat_}, {{output}}, {2, 0, 642, 480}}},
      {"is empty", {{flat_}, {{output}}, {}}},
      {"DST_HSIZE to be multiple of 4, but got 322", {{flat_}, {{NewYuv({322, 240})}}, kWhole}},
      {"stride of 131072", {{flat_}, {{NewImage(*ImageFormat::Make({320, 240}, YCBCR_420_888, {}, 1 << 17))}}, kWhole}},
      {"either YUV format or OTF", {{flat_}, {{NewYuv({320, 240}, RAW16)}}, kWhole}},
      {"ScalerYuvDataFormat for", {{flat_}, {{NewYuv({320, 240}, YCRCB_420_SP)}}, kWhole}},
      {"does NOT satisfy requirements", {{flat_}, {{too_small}}, kWhole}},
  };
  for (const auto& [error, batch] : kCases) {
    EXPECT_THAT(driver_->Process(context, /*async=*/true, batch).ToString(), HasSubstr(error));
  }
  EXPECT_THAT(ColorOf(Queue(context, flat_)), Near(kColor));
  EXPECT_FALSE(output->IsSignaled());
  EXPECT_TRUE(YuvReader(*output).IsUntouched());
}

TEST_F(McscDriverTest, AFaultLosesAtMostItsOwnBatch) {
  ScalerProcessingContext* const context = Acquire();
  machine().FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, -EIO);
  EXPECT_THAT(ColorOf(Queue(context, flat_)), Near(kColor));

  imaging_driver::WaitUntilIdle();
  machine().FailCommand(kDevice, QMIS_CMD_ID_REGISTER_IO, -EIO);
  EXPECT_FALSE(WaitFor(Queue(context, flat_)).ok());
  EXPECT_THAT(ColorOf(Queue(context, flat_)), Near(kColor));

  // The picture of a linked batch is on its way by then, and must not reach another.
  constexpr uint32_t kCmdqError = 10;
  for (const uint8_t grey : {100, 200}) {
    const Linked interrupted = StartLinked();
    const auto behind = Queue(context, flat_);
    ScalerProcessingContext* const released = Acquire();
    RaiseInterrupt(kDevice, kCmdqError);
    imaging_driver::WaitUntilIdle();
    EXPECT_OK(driver_->ReleaseProcessingContext(released));
    EXPECT_OK(driver_->ResetAfterLinkTimeout());  // of an earlier batch
    SendGrey(grey);
    EXPECT_THAT(ColorOf(interrupted.output), Near(Yuv{grey, 128, 128}));
    EXPECT_THAT(ColorOf(behind), Near(kColor));
  }

  {
    const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "1");
    machine().HoldEvent(kDevice, kFrameEnd);
    EXPECT_THAT(driver_->Process(context, /*async=*/false, {{flat_}, {{NewYuv(kSize)}}, kWhole}),
                StatusIs(StatusCode::kDeadlineExceeded, HasSubstr("ruz-mcsc: DMA timed out after 75ms")));
    machine().HoldEvent(kDevice, kFrameEnd, 0);
  }
  EXPECT_THAT(ColorOf(Queue(context, flat_)), Near(kColor));
}

TEST_F(McscDriverTest, ALinkedBatchTellsItsProducerToBegin) {
  const Linked batch = StartLinked();
  SendGrey();
  EXPECT_THAT(ColorOf(batch.output), Near(Yuv{100, 128, 128}));

  const auto failed = NewYuv(kSize, YCBCR_420_888, /*two_stage_fence=*/true);
  failed->Signal(AbortedError("dropped"));
  EXPECT_THAT(WaitFor(Queue(batch.context, failed)), StatusIs(StatusCode::kCancelled));
  EXPECT_THAT(WaitFor(Queue(batch.context, flat_)), StatusIs(StatusCode::kFailedPrecondition));
}

TEST_F(McscDriverTest, WhatComesBehindABatchThatItsCallerWaitsForRunsAfterIt) {
  ScalerProcessingContext* const context = Acquire(Stream(InputMedium::kDmaVotf));
  const auto input = NewYuv(kSize, YCBCR_420_888, /*two_stage_fence=*/true);
  const auto output = NewYuv({320, 240});
  auto ended = std::async(std::launch::async,
                          [&] { return driver_->Process(context, /*async=*/false, {{input}, {{output}}, kWhole}); });
  ASSERT_OK(Fence::WaitWithTimeout(input->GetReadyToStartFence(), kTestTimeout));
  const auto behind = Queue(Acquire(), flat_);
  SendGrey();
  EXPECT_OK(ended.get());
  EXPECT_THAT(ColorOf(output), Near(Yuv{100, 128, 128}));
  EXPECT_THAT(ColorOf(behind), Near(kColor));
}

TEST_F(McscDriverTest, AnImageThatComesAfterItsBatchIsGoneIsNotWritten) {
  for (const bool timed_out : {false, true}) {
    const platform::ScopedProperty scale("vendor.camera.sim.timeout_scale", timed_out ? "1" : "500");
    const Linked batch = StartLinked();
    if (timed_out) EXPECT_THAT(WaitFor(batch.output), StatusIs(StatusCode::kDeadlineExceeded));
    ASSERT_OK(driver_->Flush(batch.context));
    EXPECT_FALSE(Fence::GetStatus(*batch.output).ok());
    SendGrey();
    const platform::ScopedProperty patient("vendor.camera.sim.timeout_scale", "500");
    EXPECT_THAT(ColorOf(Queue(Acquire(), flat_)), Near(kColor));
    EXPECT_TRUE(YuvReader(*batch.output).IsUntouched());
    machine().FlushLink(kLinkPort, 0);
  }
}

TEST_F(McscDriverTest, AFlushCancelsOnlyItsOwnBatchesAlsoWhenInterruptsAreRefused) {
  const Linked running = StartLinked();
  const auto others = Queue(Acquire(), flat_);
  const auto waiting_input = NewYuv(kSize, YCBCR_420_888, /*two_stage_fence=*/true);
  const auto waiting = Queue(running.context, waiting_input);

  machine().FailCommand(kDevice, QMIS_CMD_ID_EVENT_CONTROL_SET, -EIO);
  EXPECT_FALSE(driver_->Flush(running.context).ok());
  for (const auto& output : {running.output, waiting})
    EXPECT_THAT(Fence::GetStatus(*output), StatusIs(StatusCode::kCancelled));
  EXPECT_THAT(Fence::GetStatus(*waiting_input->GetReadyToStartFence()), StatusIs(StatusCode::kCancelled));
  EXPECT_THAT(ColorOf(others), Near(kColor));
  EXPECT_OK(driver_->ReleaseProcessingContext(running.context));
}

TEST_F(McscDriverTest, AFlushOrReleaseReturnsEveryBufferForGood) {
  const LogCapture warnings(android::base::WARNING);
  ScalerProcessingContext* const bystander = Acquire();
  for (int round = 0; round < platform::Rounds(60); ++round) {
    ScalerProcessingContext* const context = Acquire();
    std::vector<std::shared_ptr<Image>> outputs;
    for (int k = 0; k < 4; ++k) outputs.push_back(Queue(context, flat_));
    if (round % 2 == 0) ASSERT_OK(driver_->Flush(context));
    ASSERT_OK(driver_->ReleaseProcessingContext(context));

    std::vector<bool> untouched;
    for (const auto& output : outputs) {
      ASSERT_TRUE(output->IsSignaled());
      if (round % 2 != 0 || WaitFor(output).ok()) EXPECT_THAT(ColorOf(output), Near(kColor));
      untouched.push_back(YuvReader(*output).IsUntouched());
    }
    EXPECT_THAT(ColorOf(Queue(bystander, flat_)), Near(kColor));
    for (int k = 0; k < 4; ++k) EXPECT_EQ(YuvReader(*outputs[k]).IsUntouched(), untouched[k]);
  }
  EXPECT_EQ(warnings.text(), "");
}

TEST_F(McscDriverTest, AFailedAcquisitionLeavesNothingAndTheCleanupIsArmedOnce) {
  for (const auto& [device, refused] : {std::pair<const char*, uint32_t>(kDevice, QMIS_CMD_ID_TRANSACTION_SUBMIT),
                                        {kDevice, QMIS_CMD_ID_DEVICE_ENABLE},
                                        {kDevice, QMIS_CMD_ID_DEVICE_RESET},
                                        {kDevice, QMIS_CMD_ID_REGISTER_IO},
                                        {kDevice, QMIS_CMD_ID_EVENT_CONTROL_SET},
                                        {"dpm", QMIS_CMD_ID_UPDATE_QOS}}) {
    SCOPED_TRACE(refused);
    machine().FailCommand(device, refused, -EIO);
    EXPECT_FALSE(driver_->AcquireProcessingContext(Stream()).ok());
    EXPECT_FALSE(IsPowered(kDevice));

    ScalerProcessingContext* const context = Acquire();
    EXPECT_THAT(ColorOf(Queue(context, flat_)), Near(kColor));
    ASSERT_OK(driver_->ReleaseProcessingContext(context));
    EXPECT_FALSE(IsPowered(kDevice));
    EXPECT_EQ(WaitingTransactions(*client_), 1);
  }
}

TEST_F(McscDriverTest, ContextsAreLimitedAndVoteWhileActive) {
  const auto clock = [&] { return machine().votes().VotedFrequency(static_cast<int32_t>(ClockFamily::kIntCam)); };
  ScalerRequirement wrong = Stream();
  wrong.num_outputs = 6;
  EXPECT_THAT(driver_->AcquireProcessingContext(wrong), StatusIs(StatusCode::kOutOfRange));
  EXPECT_THAT(driver_->AcquireProcessingContext({}), StatusIs(StatusCode::kInvalidArgument));

  ScalerProcessingContext* const power = Acquire({.power_up_only = true});
  std::vector<ScalerProcessingContext*> contexts;
  for (int k = 0; k < 14; ++k) contexts.push_back(Acquire());
  EXPECT_THAT(driver_->AcquireProcessingContext(Stream()), StatusIs(StatusCode::kResourceExhausted));
  constexpr int64_t kOne = 640 * 480 * 30 / 4;
  EXPECT_EQ(clock(), 14 * kOne);
  ASSERT_OK(WaitFor(Queue(contexts[0], flat_)));
  EXPECT_EQ(clock(), 15 * kOne);
  ASSERT_OK(driver_->UpdatePowerMode(contexts[0], PowerMode::kStandby));
  EXPECT_EQ(clock(), 13 * kOne);

  for (ScalerProcessingContext* context : contexts) ASSERT_OK(driver_->ReleaseProcessingContext(context));
  EXPECT_TRUE(IsPowered(kDevice));
  ASSERT_OK(driver_->ReleaseProcessingContext(power));
  EXPECT_FALSE(IsPowered(kDevice));
}

TEST_F(McscDriverTest, TheInputIsReadThroughTheLargestPartition) {
  ScalerRequirement cached = Stream();
  Acquire();
  cached.slc_partition = *cache_->AllocateBuffer(32768);  // of a context that is refused, so it does not count
  machine().FailCommand(kDevice, QMIS_CMD_ID_REGISTER_IO, -EIO);
  ASSERT_FALSE(driver_->AcquireProcessingContext(cached).ok());

  int32_t largest = 0;
  for (const uint64_t size : {4096, 16384, 8192}) {
    cached.slc_partition = *cache_->AllocateBuffer(size);
    if (size != 8192) largest = cached.slc_partition->GetPartitionId();
    Acquire(cached);
    EXPECT_EQ(Register(kDevice, 1, 0x4), largest);
  }
}

TEST(ScalerEventHandlerTest, EachScalerHasItsOwnErrors) {
  using enum ScalerEventHandler::Action;
  const ScalerEventHandler mcsc(ScalerKind::kMultiChannel, ChipRevision::kRuzProA0);
  const ScalerEventHandler scsc(ScalerKind::kSingleChannel, ChipRevision::kRuzProA0);
  const ScalerEventHandler older(ScalerKind::kMultiChannel, ChipRevision::kRuzB1);
  EXPECT_EQ(mcsc.GetIrqEventTable().size(), 62);
  EXPECT_EQ(scsc.GetIrqEventTable().size(), 47);
  EXPECT_EQ(older.GetIrqEventTable().size(), 19);
  EXPECT_EQ(mcsc.GetIrqEventTable().at(HwEvent(56)).name, "Mcsc.Int1.Conv4204Finish");
  const struct {
    const ScalerEventHandler& handler;
    EventId id;
    ScalerEventHandler::Action action;
    std::string_view log = "";
  } kCases[] = {
      {mcsc, HwEvent(28), kNone},
      {scsc, HwEvent(28), kReset, "Performing sw reset."},
      {mcsc, HwEvent(40), kReset, "Performing sw reset."},
      {scsc, HwEvent(40), kNone},
      {mcsc, HwEvent(66), kNone, "is not handled currently."},
      {scsc, HwEvent(36), kNone, "Received unrecognized IRQ event"},
      {scsc, {QMIS_EVENT_HW | QMIS_EVENT_ERROR, 10}, kNone, "Received unrecognized IRQ event"},
      {older, HwEvent(0), kFrameEnd},
      {older, HwEvent(24), kNone, "Mcsc.ScalerInterrupt0.StallTimeoutInt"},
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
