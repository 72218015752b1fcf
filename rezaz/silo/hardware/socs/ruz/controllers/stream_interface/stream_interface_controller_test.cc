/*
 * Runs the controller on a simulated machine with seven blocks and follows links from the first
 * acquire to the last release. The blocks are callbacks that count up and down in powered_blocks_,
 * while the two drivers talk to simulated devices whose power and registers can be read. Contexts
 * are mostly local variables, so the end of a scope or of a loop round is what releases a side.
 * After each test TearDown requires that everything is off again.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/stream_interface_controller.h"

#include <atomic>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/compression_hw_params.h"

namespace rezaz {
namespace {

using enum BufferCompression;
using testing::HasSubstr;
using Context = std::unique_ptr<StreamInterfaceContext>;

constexpr ConnectedIpPair kItpToMerge{IspBlock::kItp, IspBlock::kZtnrMerge};
constexpr ConnectedIpPair kGdcToScaler{IspBlock::kGdc, IspBlock::kScaler};
// 1078 lines become 1080 in the compressed format, so the register test can tell rounded heights
// from plain ones.
constexpr Size kSize{1920, 1078};

class StreamInterfaceControllerTest : public testing::Test, public SimulatedMachine {
 protected:
  // Runs after a test's local contexts are gone, so it shows that the last release turned
  // everything off.
  void TearDown() override {
    EXPECT_EQ(powered_blocks_, 0);
    EXPECT_FALSE(IsPowered("votf"));
    EXPECT_FALSE(IsPowered("slc"));
  }

  LinkableBlock Block(LinkableBlock::Kind kind, std::string name, uint32_t outputs = 1) {
    const auto power_up = [this, name]() -> StatusOr<LinkableBlock::PowerDown> {
      if (name == broken_block_) return UnavailableError(name + " is broken");
      ++powered_blocks_;
      // The count drops even if the call then reports an error, so a test can make power-down fail
      // and still check the balance.
      return LinkableBlock::PowerDown([this] {
        --powered_blocks_;
        return power_down_status_;
      });
    };
    return {kind, name, power_up, outputs};
  }

  // Each camera number gives a key of its own. No shared camera id is set, so links made from this
  // stay apart unless a test adds one.
  static IpConnection Side(ConnectedIpPair pair, LinkRole role, uint32_t camera = 0) {
    return {.key = {.camera_id = CameraId(nullptr, camera, camera), .connected_ip_pair = pair},
            .role = role,
            .hw_dma_sync_enabled = true,
            .stream_size = kSize};
  }
  StatusOr<Context> Acquire(std::string driver, const IpConnection& side) {
    return controller_.AcquireProcessingContext({std::move(driver), side});
  }
  static Status SetUpSide(const Context& side, LinkRole role, HalPixelFormat format,
                          std::vector<uint32_t> dmas = {0, 1}) {
    return side->SetUpConnection({role, format, kSize, std::move(dmas)});
  }
  // The registers of the planes lie 0x2C apart, so plane 1 is read at 0x348.
  uint32_t LinesOfScalerPlane(int plane) const { return Register("votf", kMcscBlock, 0x31C + 0x2C * plane); }

  static constexpr int kMcscBlock = 5;
  // Atomic because the controller powers blocks from several threads at once.
  std::atomic<int> powered_blocks_ = 0;
  std::string broken_block_;
  Status power_down_status_;
  // Declared last, since its blocks call back into the members above: it is built after them and
  // destroyed before them.
  RuzStreamInterfaceController controller_{
      std::make_unique<VotfDriver>(OpenClient("votf"), ChipRevision::kRuzProA0),
      std::make_shared<SlcDriver>(OpenClient("slc")),
      {Block(LinkableBlock::kCsi, "csi"), Block(LinkableBlock::kItp, "itp"), Block(LinkableBlock::kZtnrMerge, "merge"),
       Block(LinkableBlock::kGdc0, "gdc0"), Block(LinkableBlock::kGdc1, "gdc1"), Block(LinkableBlock::kMcsc, "mcsc", 5),
       Block(LinkableBlock::kScsc, "scsc", 2)},
      ChipRevision::kRuzProA0};
};

TEST_F(StreamInterfaceControllerTest, TheSecondSideProgramsTheLink) {
  const struct {
    HalPixelFormat format;
    uint32_t luma_lines;
    uint32_t chroma_lines;
  } cases[] = {{HalPixelFormat::YCBCR_420_888, 1078, 539}, {HalPixelFormat::YCBCR_420_HBWC_L64, 1080, 540}};
  for (const auto& [format, luma_lines, chroma_lines] : cases) {
    ASSERT_OK_AND_ASSIGN(const Context producer, Acquire("gdc0", Side(kGdcToScaler, LinkRole::kProducer)));
    // All seven blocks come up, although only gdc0 was asked for.
    EXPECT_EQ(powered_blocks_, 7);
    EXPECT_FALSE(producer->IsHwDmaSyncEnabled());
    EXPECT_THAT(SetUpSide(producer, LinkRole::kProducer, format), StatusIs(StatusCode::kFailedPrecondition));

    ASSERT_OK_AND_ASSIGN(const Context consumer, Acquire("mcsc", Side(kGdcToScaler, LinkRole::kConsumer)));
    EXPECT_TRUE(producer->IsHwDmaSyncEnabled());
    EXPECT_THAT(consumer->GetSlcBuffer(), IsOkAndHolds(testing::AllOf(testing::NotNull(), *producer->GetSlcBuffer())));
    ASSERT_OK(SetUpSide(producer, LinkRole::kProducer, format));
    // The first set-up alone must not write the lines. In the second round the register may still
    // hold the first round's 1078, so the check asks only for a difference from 1080.
    EXPECT_NE(LinesOfScalerPlane(0), luma_lines);
    ASSERT_OK(SetUpSide(consumer, LinkRole::kConsumer, format));
    EXPECT_EQ(LinesOfScalerPlane(0), luma_lines);
    EXPECT_EQ(LinesOfScalerPlane(1), chroma_lines);
  }
}

TEST_F(StreamInterfaceControllerTest, RefusesFewerDmasThanPlanes) {
  ASSERT_OK_AND_ASSIGN(const Context producer, Acquire("gdc0", Side(kGdcToScaler, LinkRole::kProducer)));
  ASSERT_OK_AND_ASSIGN(const Context consumer, Acquire("mcsc", Side(kGdcToScaler, LinkRole::kConsumer)));
  // YV12 has three planes against the two default DMAs. The first side is accepted, as the link is
  // programmed only with the second.
  ASSERT_OK(SetUpSide(producer, LinkRole::kProducer, HalPixelFormat::YV12));
  EXPECT_THAT(SetUpSide(consumer, LinkRole::kConsumer, HalPixelFormat::YV12), StatusIs(StatusCode::kInvalidArgument));
}

TEST_F(StreamInterfaceControllerTest, APortServesOneLinkUnlessCamerasShareIt) {
  IpConnection first = Side(kItpToMerge, LinkRole::kConsumer);
  IpConnection second = Side(kItpToMerge, LinkRole::kConsumer, 1);
  first.key.shared_camera_id = CameraId(nullptr, 9, 9);
  ASSERT_OK_AND_ASSIGN(Context held, Acquire("merge", first));
  EXPECT_EQ(controller_.GetNumAvailableHwDmaSyncConsumers(kItpToMerge, {}), 0u);
  // Only the first link has a shared id, so the port counts as taken.
  EXPECT_THAT(Acquire("merge", second), StatusIs(StatusCode::kUnavailable));
  EXPECT_THAT(Acquire("unknown", second), StatusIs(StatusCode::kNotFound));

  second.key.shared_camera_id = first.key.shared_camera_id;
  ASSERT_OK_AND_ASSIGN(Context shared, Acquire("merge", second));
  EXPECT_EQ(*shared->GetSlcBuffer(), *held->GetSlcBuffer());
  held.reset();

  // Both ends are the shared link's. Another camera gets memory, also for the side that comes when the link is free.
  IpConnection third = Side(kItpToMerge, LinkRole::kProducer, 2);
  // Nobody uses the producer port, yet it is refused, because only one synchronised link of this
  // pair can exist.
  EXPECT_THAT(Acquire("itp", third), StatusIs(StatusCode::kUnavailable));
  ASSERT_OK_AND_ASSIGN(const Context producer, AcquireLinkOrMemory(controller_, "itp", third));
  shared.reset();
  // This side asks for synchronisation again, but its producer holds the link without it, and both
  // ends must agree.
  third = Side(kItpToMerge, LinkRole::kConsumer, 2);
  ASSERT_OK_AND_ASSIGN(const Context consumer, AcquireLinkOrMemory(controller_, "merge", third));
  EXPECT_FALSE(third.hw_dma_sync_enabled || producer->IsHwDmaSyncEnabled());
}

TEST_F(StreamInterfaceControllerTest, CamerasThatShareALinkMayDifferInWidth) {
  std::vector<Context> sides;
  for (const uint32_t camera : {0, 1}) {
    // Four contexts end up on one connection: camera 0 is 1920 wide and camera 1 is 1600, with
    // equal heights.
    for (const auto& [driver, role] : {std::pair{"itp", LinkRole::kProducer}, {"merge", LinkRole::kConsumer}}) {
      IpConnection side = Side(kItpToMerge, role, camera);
      side.key.shared_camera_id = CameraId(nullptr, 9, 9);
      side.stream_size.width -= camera * 320;
      ASSERT_OK_AND_ASSIGN(sides.emplace_back(), Acquire(driver, side));
    }
  }
  for (size_t i = 0; i < sides.size(); ++i) {
    EXPECT_OK(
        SetUpSide(sides[i], i % 2 == 0 ? LinkRole::kProducer : LinkRole::kConsumer, HalPixelFormat::YCBCR_420_888));
  }
}

TEST_F(StreamInterfaceControllerTest, ScalersAndPartitionsComeBack) {
  EXPECT_EQ(controller_.GetNumAvailableHwDmaSyncConsumers(kGdcToScaler, 2), 2u);
  EXPECT_EQ(controller_.GetNumAvailableHwDmaSyncConsumers(kGdcToScaler, 3), 1u);
  ASSERT_OK_AND_ASSIGN(const Context lasting, Acquire("mcsc", Side(kGdcToScaler, LinkRole::kConsumer)));
  // Two partitions exist and lasting holds one. Were the other not given back each round, camera 2
  // would find none.
  for (uint32_t camera = 1; camera < 4; ++camera) {
    EXPECT_EQ(controller_.GetNumAvailableHwDmaSyncConsumers(kGdcToScaler, 2), 1u);
    ASSERT_OK_AND_ASSIGN(const Context passing, Acquire("scsc", Side(kGdcToScaler, LinkRole::kConsumer, camera)));
    EXPECT_EQ(controller_.GetNumAvailableHwDmaSyncConsumers(kGdcToScaler, 2), 0u);
  }
}

TEST_F(StreamInterfaceControllerTest, BothSidesMustAgreeOnTheCompression) {
  const struct {
    BufferCompression producer, consumer, result;
  } cases[] = {
      {kHbwcLossless, kHbwcLossless, kHbwcLossless}, {kHbwcLossy96, kNone, kNone}, {kGpuTile, kGpuTile, kNone}};
  // These links are not synchronised, so nothing is powered. In the last row both sides wish for
  // kGpuTile and still get kNone.
  for (const auto& row : cases) {
    const auto side = [](LinkRole role, BufferCompression compression) {
      return IpConnection{
          .key = {.connected_ip_pair = {IspBlock::kCsi, IspBlock::kItp}}, .role = role, .compression = compression};
    };
    ASSERT_OK_AND_ASSIGN(const Context producer, Acquire("csi", side(LinkRole::kProducer, row.producer)));
    EXPECT_EQ(producer->GetCompression(), kNone);
    ASSERT_OK_AND_ASSIGN(const Context consumer, Acquire("itp", side(LinkRole::kConsumer, row.consumer)));
    EXPECT_EQ(producer->GetCompression(), row.result);
    EXPECT_EQ(powered_blocks_, 0);
  }
  EXPECT_EQ(controller_.GetDefaultHwDmaSyncCompression(kItpToMerge, true, 30, 30), kHbwcLossy64);
  EXPECT_EQ(controller_.GetDefaultHwDmaSyncCompression(kItpToMerge, true, 30, 60), kHbwcLossy128);
  EXPECT_EQ(GetHwDmaSyncDefaultCompression(ChipRevision::kRuzB0, kGdcToScaler, true), kNone);
  EXPECT_FALSE(
      SupportsCompression(ChipRevision::kRuzB0, VotfIp::kMcsc, LinkRole::kConsumer, kGdcToScaler, kHbwcLossless));
}

// TearDown looks at the power.
TEST_F(StreamInterfaceControllerTest, FailuresLeaveNothingPowered) {
  // The other six blocks start and have to be turned off again.
  broken_block_ = "gdc1";
  EXPECT_THAT(Acquire("itp", Side(kItpToMerge, LinkRole::kProducer)),
              StatusIs(StatusCode::kInternal, HasSubstr("gdc1 is broken")));
  // Called by hand to check the power between the steps, before another start could hide a
  // leftover.
  TearDown();

  broken_block_.clear();
  // Here the power-up succeeds, and the search for a partition fails after it.
  EXPECT_THAT(Acquire("itp", Side({IspBlock::kItp, IspBlock::kScaler}, LinkRole::kProducer)),
              StatusIs(StatusCode::kInternal, HasSubstr("can not find slc partition")));
  TearDown();

  // The contexts are temporaries that die at the end of each line, so the second acquire has to
  // start after the failed power-down of the first.
  power_down_status_ = InternalError("stuck");
  EXPECT_OK(Acquire("itp", Side(kItpToMerge, LinkRole::kProducer)));
  EXPECT_OK(Acquire("itp", Side(kItpToMerge, LinkRole::kProducer)));
}

}  // namespace
}  // namespace rezaz
