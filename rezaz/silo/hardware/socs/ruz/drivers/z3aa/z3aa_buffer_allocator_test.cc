#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_buffer_allocator.h"

#include <sstream>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/test_support/stats_writer.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

Z3aaRequirements Context() {
  Z3aaRequirements context;
  context.bayer_pipeline_enabled = true;
  context.pdaf_pipeline_enabled = true;
  context.bayer_input_size = {4000, 3000};
  return context;
}

Z3aaFrame Frame() {
  Z3aaFrame frame;
  frame.ae.grid = frame.ae.pre_lsc_grid = frame.ae.unclipped_grid = frame.awb = GridOver({4000, 3000}, {32, 24});
  frame.ae.flicker.emplace();
  frame.ae.histograms[1].emplace();
  frame.pdaf.emplace().rois.resize(1);
  frame.yuv_scalers[2].enabled = true;
  frame.yuv_scalers[2].width = 1000;
  return frame;
}

Z3aaInternalBuffers Buffers() {
  Z3aaInternalBuffers buffers;
  for (auto* slot : {&buffers.ae_stats, &buffers.pre_lsc_ae_stats, &buffers.awb_stats, &buffers.flicker_stats,
                     &buffers.rgby_histogram[1], &buffers.pdaf_stats, &buffers.scaled_yuv[2]}) {
    *slot = StatsMemory(600000).window();
  }
  return buffers;
}

TEST(Z3aaBufferAllocatorTest, OutputsFollowTheFrameAndTheChip) {
  for (const ChipRevision revision : {ChipRevision::kRuzB0, ChipRevision::kRuzProA0}) {
    kChipRevision = revision;
    const bool is_pro = revision == ChipRevision::kRuzProA0;
    ASSERT_OK_AND_ASSIGN(const auto descriptor, Z3aaBufferAllocator::MakeBufferDescriptor(Frame(), Context()));
    Z3aaStatisticsOutputs outputs;
    ASSERT_OK(Z3aaBufferAllocator::AssignStatisticsOutputs(descriptor, Buffers(), outputs));
    EXPECT_EQ(outputs.uae_stats != nullptr, !is_pro);
    EXPECT_EQ(outputs.pre_lsc_ae_stats != nullptr, is_pro);
    EXPECT_EQ(outputs.pdaf_full_frame_stats.index(), is_pro);
    EXPECT_EQ(outputs.awb_stats->GetNumRegions(), 768);
    EXPECT_EQ(outputs.flicker_stats->GetNumValues(), 1500);
    EXPECT_EQ(outputs.rgby_histograms[1]->GetNumBins(), 256);
    EXPECT_EQ((*outputs.scaled_yuv)[2]->GetSize(), Size(1024, 96));
    EXPECT_EQ(outputs.lsc_stats, nullptr);
  }
}

TEST(Z3aaBufferAllocatorTest, AGridThatIsTooLargeFailsTheFrame) {
  kChipRevision = ChipRevision::kRuzProA0;
  Z3aaFrame frame = Frame();
  frame.awb->grid_width = 200;
  Z3aaStatisticsOutputs outputs;
  EXPECT_THAT(Z3aaBufferAllocator::AssignStatisticsOutputs(*Z3aaBufferAllocator::MakeBufferDescriptor(frame, Context()),
                                                           Buffers(), outputs),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("Failed to allocate awb_stats buffer.")));
  EXPECT_EQ(outputs.ae_stats, nullptr);
}

TEST(Z3aaBufferAllocatorTest, WaitsForAllButAbsentPdafWindows) {
  kChipRevision = ChipRevision::kRuzProA0;
  ShadeletCsrConfigValue bayer;
  bayer.bilateral_grid_stat.SetSwBilateralGridStatBypass(true);
  bayer.post_lsc_ae_stats.SetSwAeStatsEnable(true);
  PdafCsrConfigValue pdaf;
  pdaf.pdaf_stats_config.SetSwPdafStatsEnable(true);
  Z3aaInternalBuffers buffers = Buffers();
  buffers.scaled_yuv[2] = Z3aaInternalBuffers::EmptySlot();
  Z3aaStatisticsOutputs outputs;
  ASSERT_OK(Z3aaBufferAllocator::AssignStatisticsOutputs(
      *Z3aaBufferAllocator::MakeDefaultBufferDescriptor(bayer, pdaf, Context()), buffers, outputs));

  outputs.ae_stats->GetFence()->Signal(OkStatus());
  outputs.GetPdafFullFrameStats()->Signal(OkStatus());
  EXPECT_THAT(WaitForStatisticsOutputs(outputs, ZeroDuration()),
              StatusIs(StatusCode::kDeadlineExceeded,
                       HasSubstr("Fence status:  AE All [Not signaled] PDAF-Full-Frame PDAF-Windows [Not signaled]")));
  outputs.done_fence->Signal(OkStatus());
  EXPECT_OK(WaitForStatisticsOutputs(outputs, ZeroDuration()));
}

TEST(SparsePdTest, SizeIsWholeLinesOfTheRowsThatHavePixels) {
  SparsePdPattern pattern{};
  EXPECT_THAT(GetSparsePdStatsSize(pattern, {}, {4000, 3000}), IsOkAndHolds(32));
  pattern[3] = 0x80000001;
  EXPECT_THAT(GetSparsePdStatsSize(pattern, {4, 0}, {4000, 3000}), IsOkAndHolds(32 + 512 * 95));
  EXPECT_THAT(GetSparsePdStatsSize(pattern, {32, 0}, {4000, 3000}), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(GetSparsePdStatsSize(pattern, {}, {31, 100}), StatusIs(StatusCode::kInvalidArgument));
}

TEST(Z3aaDmaBufferTest, AWindowInsideAnotherSeesItsBytesAndAddress) {
  const StatsMemory memory(128);
  memory.Store<uint8_t>(96, 7);
  const Z3aaDmaBuffer batch(memory.window()->buffer(), 0x1'0000'1000, 96, 32);
  const Z3aaDmaBuffer inner(batch, 64, 32);
  EXPECT_EQ(inner.GetHardwareAddress(), 0x1000 + 96);
  EXPECT_EQ(inner.GetData().front(), 7);
  EXPECT_TRUE(Z3aaDmaBuffer().GetData().empty());
}

TEST(Z3aaDmaBufferTest, NobodyWaitsForAWindowThatIsGone) {
  std::optional<StatsMemory> memory(128);
  const std::shared_ptr<Buffer> buffer = memory->window()->buffer();
  EXPECT_FALSE(buffer->IsSignaled());
  memory.reset();
  EXPECT_TRUE(buffer->IsSignaled());
}

}  // namespace
}  // namespace rezaz
