/*
 * Calls the driver on the machine that AlignRig provides and checks motion and noise in the maps,
 * registers, fences, power and votes. Several tests finish with a frame that must come out right,
 * which shows that the refused, lost or flushed batches before it left nothing behind. To cause
 * trouble they make a command fail, or hold the interrupt of a batch so that others pile up behind
 * it. Properties that the driver reads in its constructor must be set before Open.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_driver.h"

#include <unistd.h>

#include <cerrno>
#include <functional>
#include <thread>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "platform/imaging_driver/pacer.h"
#include "platform/test_support/rounds.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/align_rig.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_test_util.h"

namespace rezaz {
namespace {

using ::testing::AllOf;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

constexpr char kDevice[] = "ztnr-align";
// The event that ends an exposure. Tests hold it to keep a batch in the block, or raise it
// themselves.
constexpr uint32_t kFroDone = 2;
constexpr uint16_t kNoise = 64;

struct TunedBatch : AlignRig::Batch {
  std::vector<ZtnrAlignTuningInputs> tuning;
};

class ZtnrAlignDriverTest : public testing::Test, public AlignRig {
 protected:
  using Batch = TunedBatch;

  ZtnrAlignDriverTest() { Open(); }

  // The old driver is destroyed before the new client is opened, and its destructor checks that no
  // context is left. Tests call this again after setting a property.
  void Open() {
    driver_.reset();
    driver_.emplace(OpenClientWithEventThread(kDevice), dpm(), ChipRevision::kRuzProA0);
  }

  std::unique_ptr<RuzZtnrAlignDriverContext> Acquire(Size size = kSize) {
    return *driver_->AcquireProcessingContext({.dpm_mode = PowerMode::kNormal, .max_input_size = size, .fps = 30});
  }

  // The single tuning entry makes it a batch of one exposure, however many frames it has.
  Batch NewBatch(Point motion = {}, size_t frames = 1, Size size = kSize) const {
    return {AlignRig::NewBatch(motion, frames, size), {NewAlignTuning(size)}};
  }

  Status Process(RuzZtnrAlignDriverContext& context, Batch& batch) const {
    return context.Process(batch.input, batch.tuning, batch.output, memory());
  }

  static bool IsPending(const Batch& batch) {
    return !batch.output.alignment_maps.front()->IsSignaled() && !batch.output.noise_maps.front()->IsSignaled();
  }

  // Declared before driver_, so it is set before the driver exists and outlives it. The fault test
  // puts a small scale in its place for a flush that has to time out.
  const platform::ScopedProperty patience_{"vendor.camera.sim.timeout_scale", "500"};
  std::optional<RuzZtnrAlignDriver> driver_;
};

TEST_F(ZtnrAlignDriverTest, MapsSayWhereTheContentWas) {
  for (const char* const filters : {"true", "false"}) {
    const platform::ScopedProperty filter("vendor.camera.debug.enable_ztnr_align_mvlpf", filters);
    Open();
    const LogCapture warnings(android::base::WARNING);
    const auto context = Acquire(), other = Acquire();
    // Batches of two contexts alternate in the queue, each with its own motion, so swapped maps
    // would show. The entries point back to where the content was: a motion of (8, -4) gives (-8,
    // 4).
    Batch moving = NewBatch({8, -4}), still = NewBatch(), back = NewBatch({-16, 12});
    moving.input.msa_motion_vector_variant = AlignmentMapEntry{0xFFE00200};
    moving.output.dump_data = std::make_shared<CamDataDump>();
    ASSERT_OK(Process(*context, moving));
    ASSERT_OK(Process(*other, still));
    ASSERT_OK(Process(*context, back));
    EXPECT_THAT(MotionOf(*moving.output.alignment_maps[0]), AllOf(testing::SizeIs(80), Each(Point(-8, 4))));
    EXPECT_THAT(MotionOf(*still.output.alignment_maps[0]), Each(Point(0, 0)));
    EXPECT_THAT(MotionOf(*back.output.alignment_maps[0]), Each(Point(16, -12)));
    EXPECT_EQ(FirstNoise(*moving.output.noise_maps[0]), kNoise);
    EXPECT_EQ(Register(kDevice, 0, 0x104), 480u << 16 | 640u);
    const auto& records = moving.output.dump_data->tuning_records;
    ASSERT_EQ(records.size(), 2);
    EXPECT_EQ(records[0].name + records[1].name, "ZtnrAlignZtnrNmap");
    EXPECT_THAT(warnings.text(), IsEmpty());
  }
}

TEST_F(ZtnrAlignDriverTest, WritesTheRegistersOfOneFrame) {
  const auto context = Acquire({4032, 3024});
  Batch batch = NewBatch({}, 1, {4032, 3024});
  batch.input.msa_motion_vector_variant = AlignmentMapEntry{0xFFE00200};  // (-2, 2)
  batch.input.inpainting_bypassed = true;
  ASSERT_OK(Process(*context, batch));
  ASSERT_OK(WaitForMap(*batch.output.alignment_maps[0]));
  // Offsets, and the values left after the frame. At 0x104, 0x0BD0 is the height 3024 and 0x0FC0
  // the width 4032. At 0x124 the vector (-2, 2) shows as 0xFE, which is -2 in 8 bits, with 2 in
  // the upper half.
  const std::pair<uint32_t, uint32_t> kExpected[] = {
      {0x000, 1},          {0x034, 0}, {0x100, 0}, {0x104, 0x0BD00FC0},
      {0x10C, 0x00FF00FF}, {0x110, 5}, {0x114, 2}, {0x118, 0x03060606},
      {0x124, 0x000200FE}, {0x134, 1}, {0x154, 0}, {0x158, 17 | 13 << 16},
      {0x15C, 17},         {0x160, 4},
  };
  for (const auto& [offset, value] : kExpected) EXPECT_EQ(Register(kDevice, 0, offset), value) << std::hex << offset;
}

TEST_F(ZtnrAlignDriverTest, FramesWithoutAPyramidAreLeftOut) {
  const auto context = Acquire();
  Batch batch = NewBatch({4, 0}, 3);
  // The frame in the middle gets an empty set. It is skipped without an error and its maps stay
  // unsignalled, so waiting for them would not end.
  batch.input.current_pyramid_sets[1] = GaussianPyramidSet(rezaz_api::ExposureMode::kSingleExposure);
  ASSERT_OK(Process(*context, batch));
  for (const int frame : {0, 2}) {
    EXPECT_THAT(MotionOf(*batch.output.alignment_maps[frame]), Each(Point(-4, 0)));
    EXPECT_EQ(FirstNoise(*batch.output.noise_maps[frame]), kNoise);
  }
  EXPECT_FALSE(batch.output.alignment_maps[1]->IsSignaled());
  EXPECT_FALSE(batch.output.noise_maps[1]->IsSignaled());
  // Two frames remain and the register reads 1; for the single frame of the register test it reads
  // 0.
  EXPECT_EQ(Register(kDevice, 0, 0x34), 1);
}

TEST_F(ZtnrAlignDriverTest, TwoExposuresShareTheFirstOnesNoiseMap) {
  const auto context = Acquire();
  Batch batch = NewBatch();
  const auto pyramid = batch.input.current_pyramid_sets[0].GetFirstExposure();
  const GaussianPyramidSet two(
      ExposureSetBase<std::shared_ptr<ImagePyramid>>(rezaz_api::ExposureMode::kDualExposure, {pyramid, pyramid}));
  batch.input.alignment_bypassed = true;
  batch.input.current_pyramid_sets = {two};
  batch.tuning.push_back(NewAlignTuning(kSize));
  // Queued behind a batch of two exposures, so it has to wait for the second one's interrupt too.
  Batch next = NewBatch({4, 4});
  ASSERT_OK(Process(*context, batch));
  ASSERT_OK(Process(*context, next));
  EXPECT_EQ(FirstNoise(*batch.output.noise_maps[0]), kNoise);
  for (const BufferList& maps : batch.output.exposure_noise_maps) EXPECT_EQ(FirstNoise(*maps[0]), kNoise);
  EXPECT_EQ(batch.output.exposure_noise_maps.size(), 2);
  EXPECT_THAT(MotionOf(*next.output.alignment_maps[0]), Each(Point(-4, -4)));

  batch.tuning[0].tuning_bundle = nullptr;
  EXPECT_THAT(Process(*context, batch), StatusIs(StatusCode::kInvalidArgument, HasSubstr("zavav")));
}

TEST_F(ZtnrAlignDriverTest, WrongBatchesAreRefused) {
  // Each case spoils one thing in a valid batch, and the message tells which check refused it. The
  // second adds a tuning entry, so that two exposures are expected where the pyramid set has one.
  const struct {
    std::function<void(Batch&)> spoil;
    const char* message;
  } kCases[] = {
      {[](Batch& b) { b.tuning.clear(); }, "Tuning param size is not expected."},
      {[](Batch& b) { b.tuning.push_back(b.tuning[0]); }, "Current pyramid set size should be: 2"},
      {[](Batch& b) { b.input.current_pyramid_sets.clear(); }, "Batch size is not expected."},
      {[](Batch& b) { b.input.previous_pyramid_sets.clear(); }, "Previous pyramid batch size"},
      {[](Batch& b) { b.input.alias_maps.clear(); }, "Alias map batch size"},
      {[](Batch& b) { b.output.alignment_maps.clear(); }, "Alignment map batch size"},
      {[](Batch& b) { b.output.noise_maps.clear(); }, "Noise map batch size"},
      {[](Batch& b) { b.output.noise_maps[0] = nullptr; }, "Failed on NM requirements."},
      {[](Batch& b) { b.input.alias_maps[0] = nullptr; }, "Failed on MSA requirements."},
      {[](Batch& b) { b.input.current_pyramid_sets[0] = GaussianPyramidSet(rezaz_api::ExposureMode::kSingleExposure); },
       "cannot find any valid buffer"},
      {[this](Batch& b) { b = NewBatch({}, 17); }, "16 frames at most, not 17"},
      {[this](Batch& b) { b.input.previous_pyramid_sets[0] = NewPyramid({}, kSize, 6, 7); },
       "no valid levels in previous pyramid"},
      {[](Batch& b) { b.tuning[0] = NewAlignTuning({320, 240}); }, "tuning parameters with image size"},
      {[](Batch& b) { b.input.msa_motion_vector_variant = static_cast<const MotionVectorField*>(nullptr); },
       "only support global motion vector"},
  };
  const auto context = Acquire();
  for (const auto& [spoil, message] : kCases) {
    Batch batch = NewBatch();
    spoil(batch);
    EXPECT_THAT(Process(*context, batch), StatusIs(StatusCode::kInvalidArgument, HasSubstr(message)));
    for (const auto& map : batch.output.noise_maps) EXPECT_TRUE(map == nullptr || !map->IsSignaled());

    // What was refused is not what the next frame's tuning is compared with.
    Batch next = NewBatch({8, 8});
    // The flags claim unchanged tuning although a refused batch came in between. Process has made
    // the builder forget its tuning, so the frame must still come out right.
    next.tuning[0].tuning_unchanged = next.tuning[0].geometry_and_tuning_unchanged = true;
    ASSERT_OK(Process(*context, next)) << message;
    EXPECT_THAT(MotionOf(*next.output.alignment_maps[0]), Each(Point(-8, -8)));
  }
  // The frame rate is left out and therefore 0, which is refused before any hold on the power is
  // taken.
  EXPECT_THAT(driver_->AcquireProcessingContext({.max_input_size = kSize}),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("invalid requirement, fps: 0")));
}

TEST_F(ZtnrAlignDriverTest, BypassedMapsAreDoneAtOnceAndTuningIsKept) {
  const auto context = Acquire();
  Batch bypassed = NewBatch();
  bypassed.input.alignment_bypassed = bypassed.input.noise_map_bypassed = true;
  ASSERT_OK(Process(*context, bypassed));
  // Checked without waiting: bypassed maps are signalled by the time Process returns.
  EXPECT_TRUE(bypassed.output.alignment_maps[0]->IsSignaled());
  EXPECT_TRUE(bypassed.output.noise_maps[0]->IsSignaled());

  Batch tuned = NewBatch();
  tuned.tuning[0].noise_map.wb = WhiteBalanceGainArray{3, 1, 1, 1};
  ASSERT_OK(Process(*context, tuned));
  ASSERT_OK(WaitForMap(*tuned.output.noise_maps[0]));
  // Kept to compare with the register after the next batch, which must leave the gains as they
  // are.
  const uint32_t gains = Register(kDevice, 0, 0x16C);
  Batch broken = NewBatch();  // noise model without white balance
  broken.tuning[0].noise_map.wb.reset();
  ASSERT_OK(Process(*context, broken));
  ASSERT_OK(WaitForMap(*broken.output.noise_maps[0]));
  EXPECT_EQ(Register(kDevice, 0, 0x16C), gains);

  // Has another size and no tuning bundle of its own, so it depends on what earlier frames left.
  Batch untuned = NewBatch({8, 8}, 1, {320, 240});
  untuned.tuning[0].tuning_bundle = nullptr;
  ASSERT_OK(Process(*context, untuned));
  EXPECT_THAT(MotionOf(*untuned.output.alignment_maps[0]), Each(Point(-8, -8)));
  Batch next = NewBatch({8, 8});
  // Claims that nothing changed, although the frame just before had another size.
  next.tuning[0].tuning_unchanged = next.tuning[0].geometry_and_tuning_unchanged = true;
  ASSERT_OK(Process(*context, next));
  EXPECT_THAT(MotionOf(*next.output.alignment_maps[0]), Each(Point(-8, -8)));
}

// Every lost frame gets one error, the others go on in order, and the next frame is right.
TEST_F(ZtnrAlignDriverTest, FaultsCostTheFramesInTheBlock) {
  // A refused batch gets its error from the call and its fences stay pending; a lost one was
  // accepted, and its fences report the error.
  const struct {
    const char* name;
    std::function<void()> inject;
    int refused = -1;            // which of three batches of one context, by the call
    std::vector<int> lost = {};  // by their fences
    bool needs_flush = false;
  } kCases[] = {
      {"submission", [&] { machine().FailCommand(kDevice, QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO); }, 0},
      {"vote", [&] { machine().FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, -EIO); }, 0},
      {"buffer", [&] { machine().FailCommand(kDevice, QMIS_CMD_ID_BUFFER_ENROLL, -ENOMEM); }, 0},
      {"interrupt", [&] { machine().HoldEvent(kDevice, kFroDone); }, -1, {0, 1, 2}, true},
      {"extra interrupt",
       [&] {
         // Raised while the queue is empty and handled before the test goes on. Were it handled
         // after a batch had been queued, it would count as the end of that batch.
         RaiseInterrupt(kDevice, kFroDone);
         imaging_driver::WaitUntilIdle();
       }},
  };
  for (const char* const in_flight : {"false", "true"}) {
    const platform::ScopedProperty flush_in_flight("vendor.camera.tnr_align.flush_in_flight", in_flight);
    Open();
    for (const auto& fault : kCases) {
      SCOPED_TRACE(fault.name);
      const auto context = Acquire();
      const auto other = Acquire();
      fault.inject();
      std::vector<Batch> batches;
      for (int k = 0; k < 3; ++k) {
        batches.push_back(NewBatch());
        // The first batch finds the queue empty and is submitted within the call, which therefore
        // returns the fault. With refused at -1 no k matches, and all three must be accepted.
        EXPECT_EQ(Process(*context, batches.back()).ok(), k != fault.refused);
      }
      // Waits in the same queue behind the first context's batches and must survive their flush.
      Batch of_other = NewBatch({4, 0});
      ASSERT_OK(Process(*other, of_other));
      if (fault.needs_flush) {
        imaging_driver::WaitUntilIdle();  // the interrupt that is held is the first batch's
        EXPECT_TRUE(IsPending(of_other));
        // Where the flush waits for the running batch, the held interrupt does not come and only
        // the timeout ends the wait; the small scale keeps it short.
        const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "0.1");
        ASSERT_OK(context->Flush());
      }
      for (int k = 0; k < 3; ++k) {
        if (k == fault.refused) {
          EXPECT_TRUE(IsPending(batches[k]));
        } else {
          const bool is_lost = std::ranges::find(fault.lost, k) != fault.lost.end();
          EXPECT_EQ(WaitForMap(*batches[k].output.alignment_maps[0]).ok(), !is_lost) << k;
          EXPECT_EQ(WaitForMap(*batches[k].output.noise_maps[0]).ok(), !is_lost) << k;
        }
      }
      EXPECT_THAT(MotionOf(*of_other.output.alignment_maps[0]), Each(Point(-4, 0)));
      Batch next = NewBatch({0, 8});
      ASSERT_OK(Process(*context, next));
      EXPECT_THAT(MotionOf(*next.output.alignment_maps[0]), Each(Point(0, -8)));
    }
  }
}

TEST_F(ZtnrAlignDriverTest, AStartThatFailsInTheBlockLosesOneFrame) {
  const auto context = Acquire();
  Batch first = NewBatch();
  // Keeps the first batch in the block, so the other two are accepted and merely queued. The fault
  // is set after that and hits the submission that StartNext makes once the interrupt is raised.
  machine().HoldEvent(kDevice, kFroDone);
  ASSERT_OK(Process(*context, first));
  Batch refused = NewBatch(), next = NewBatch({8, 0});
  ASSERT_OK(Process(*context, refused));
  ASSERT_OK(Process(*context, next));
  machine().FailCommand(kDevice, QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO);
  RaiseInterrupt(kDevice, kFroDone);
  EXPECT_OK(WaitForMap(*first.output.noise_maps[0]));
  EXPECT_FALSE(WaitForMap(*refused.output.noise_maps[0]).ok());
  EXPECT_THAT(MotionOf(*next.output.alignment_maps[0]), Each(Point(-8, 0)));
}

TEST_F(ZtnrAlignDriverTest, AMapThatCannotBeFilteredLosesOneFrame) {
  const auto context = Acquire();
  Batch unfiltered = NewBatch(), next = NewBatch({8, 0});
  // A reference, so that the assignment below replaces the map in the batch itself. The new map
  // uses the same memory through a SecureBuffer, which makes the completion of the maps fail after
  // the block has done its part.
  std::shared_ptr<AlignmentMap>& map = unfiltered.output.alignment_maps[0];
  const std::shared_ptr<Buffer> memory = map->GetBuffer();
  map = AlignmentMap::Make(
      kSize, std::make_shared<SecureBuffer>(dup(memory->GetFd()), memory->GetSize(), GetSoftwareFenceFactory()),
      AlignmentMap::EntryType::kPacked, 2, 16);
  ASSERT_OK(Process(*context, unfiltered));
  ASSERT_OK(Process(*context, next));
  EXPECT_THAT(WaitForMap(*map), StatusIs(StatusCode::kFailedPrecondition));
  // The noise map fails as well, because one status goes to all outputs of a batch.
  EXPECT_THAT(WaitForMap(*unfiltered.output.noise_maps[0]), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_THAT(MotionOf(*next.output.alignment_maps[0]), Each(Point(-8, 0)));
}

TEST_F(ZtnrAlignDriverTest, TheBlockIsPoweredAndVotedForWhileItHasUsers) {
  const auto clock = [&] { return machine().votes().VotedFrequency(static_cast<int32_t>(ClockFamily::kTnr)); };
  EXPECT_FALSE(IsPowered(kDevice));
  auto first = Acquire({4000, 3000}), second = Acquire({4000, 3000});
  EXPECT_EQ(clock(), 180'000'000);
  Batch batch = NewBatch();
  ASSERT_OK(Process(*second, batch));
  ASSERT_OK(second->UpdatePowerMode(PowerMode::kStandby, 1));  // waits
  // Standby returned only after the batch had ended, so the fence needs no wait.
  EXPECT_TRUE(batch.output.noise_maps[0]->IsSignaled());
  EXPECT_EQ(clock(), 90'000'000);
  EXPECT_THAT(Process(*second, batch), StatusIs(StatusCode::kFailedPrecondition));
  first.reset();
  // A context in standby asks for no clock but still holds the power.
  EXPECT_TRUE(IsPowered(kDevice));
  second.reset();
  EXPECT_FALSE(IsPowered(kDevice));

  machine().FailCommand(kDevice, QMIS_CMD_ID_DEVICE_ENABLE, -EIO);
  EXPECT_FALSE(driver_->AcquireProcessingContext({.max_input_size = kSize, .fps = 30}).ok());
  // The failed power-up must leave nothing behind: this context powers the block up again and is
  // released at once.
  Acquire();
}

TEST_F(ZtnrAlignDriverTest, ContextsComeAndGoOnTwoThreads) {
  // The rounds leave in different ways: 0 flushes and stops, 1 queues a third batch behind two, 2
  // flushes before the third, and 3 destroys the context without a flush or a wait. Flushed
  // batches may end either way, so only the last one is checked. The threads use different
  // motions, so maps mixed up between them would show.
  const auto run = [&](Point motion) {
    for (int round = 0; round < platform::Rounds(100); ++round) {
      const auto context = Acquire();
      Batch batches[] = {NewBatch(motion), NewBatch(motion)};
      for (Batch& batch : batches) ASSERT_OK(Process(*context, batch));
      if (round % 2 == 0) ASSERT_OK(context->Flush());
      if (round % 3 == 0) continue;
      Batch last = NewBatch(motion);
      ASSERT_OK(Process(*context, last));
      EXPECT_THAT(MotionOf(*last.output.alignment_maps[0]), Each(Point(-motion.x, -motion.y)));
    }
  };
  std::thread other(run, Point(4, 8));
  run({-8, 4});
  other.join();
}

}  // namespace
}  // namespace rezaz
