// Both nodes over real controllers, and a texture that moves.
#include "gtest/gtest.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/power_throttle/generic_power_throttle_controller.h"
#include "rezaz/core/aligner/ilk/ilk_node.h"
#include "rezaz/core/aligner/ml_aligner/ml_aligner_node.h"
#include "rezaz/core/fe/test_support/front_end_inputs.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/products/bench/aligner/bench_ml_aligner.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/align_rig.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"

namespace rezaz {
namespace {

class AlignerNodesTest : public testing::Test, public AlignRig {
 protected:
  std::shared_ptr<IlkNode> MakeIlkNode(int32_t batch_size = 1) const {
    auto node = std::make_shared<IlkNode>(
        "ilk", ilk_, throttle_,
        IlkNodeSettings{.use_tuning = true, .batch_size = batch_size, .dump_options = {.buffer = true}}, camera_,
        allocator_);
    node->source_image_size().Set(kSize);
    node->tnr_gp_input_size().Set(kSize);
    return node;
  }

  std::shared_ptr<MlAlignerNode> MakeMlAlignerNode() const {
    auto node = std::make_shared<MlAlignerNode>(
        "ml_aligner", std::make_shared<bench::BenchMlAligner>(), throttle_,
        MlAlignerNodeSettings{.use_tuning = true, .dump_options = {.buffer = true}}, camera_, allocator_);
    node->tnr_input_image_size().Set(kSize);
    node->gp_input_size().Set(kSize);
    return node;
  }

  // A quarter as wide and high as the frame, whose content has moved by so many pixels.
  std::shared_ptr<Image> NewSmallImage(Point moved) const {
    return PaintYuv({kSize.width / 4, kSize.height / 4}, [&](int x, int y) {
      const uint32_t hash = (1000u + x - moved.x / 4) * 2654435761u ^ (1000u + y - moved.y / 4) * 40503u * 65537u;
      return Yuv{static_cast<uint8_t>(hash >> 13), 128, 128};
    });
  }

  std::shared_ptr<TuningPointSet> MakePoints() const {
    ExposureSetBase<std::shared_ptr<TuningPoint>> set(rezaz_api::ExposureMode::kSingleExposure);
    set.GetFirstExposure() = TestFrame().MakePoint(*tuning_);
    set.GetFirstExposure()->GetFence()->Signal(OkStatus());
    return std::make_shared<TuningPointSet>(std::move(set));
  }

  // How the content moves over five frames, of which the fourth is lost; before the last comes a flush.
  template <typename Node>
  void ExpectFollows(const std::shared_ptr<Node>& node, const std::function<void(FedNode&, Point moved)>& put) const {
    FedNode fed(node);
    const auto motion = [&](std::optional<Point> moved) -> std::optional<Point> {
      if (moved) put(fed, *moved);
      fed.Put(node->tuning_point_set(), MakePoints()).Advance(1, PowerMode::kNormal);
      const auto* const map = fed.template Last<AlignmentMap>(node->align_map());
      EXPECT_EQ(map != nullptr, fed.template Last<CamDataDump>(node->dump_data()) != nullptr);
      return map != nullptr ? std::optional(MotionOf(*map).back()) : std::nullopt;
    };
    EXPECT_EQ(motion(Point(0, 0)), Point(0, 0));
    EXPECT_EQ(motion(Point(8, -4)), Point(-8, 4));
    EXPECT_EQ(motion(std::nullopt), std::nullopt);
    EXPECT_EQ(motion(Point(4, 0)), Point(4, -4));
    node->Flush({});
    EXPECT_EQ(motion(Point(8, 8)), Point(0, 0));
    EXPECT_EQ(motion(Point(12, 8)), Point(-4, 0));
  }

  const TuningFiles files_;
  const std::shared_ptr<TuningController> tuning_ = files_.MakeController();
  const std::shared_ptr<IlkController> ilk_ = std::make_shared<IlkController>(tuning_);
  const std::shared_ptr<PowerThrottleController> throttle_ = std::make_shared<GenericPowerThrottleController>();
  const std::shared_ptr<Allocator> allocator_{&memory(), [](Allocator*) {}};
  const CameraId camera_{nullptr, 0, 0};
};

TEST_F(AlignerNodesTest, MapsFollowTheContent) {
  const auto ilk = MakeIlkNode();
  ExpectFollows(ilk, [&](FedNode& fed, Point moved) { fed.Put(ilk->yuv_image(), NewSmallImage(moved)); });
  const auto learned = MakeMlAlignerNode();
  ExpectFollows(learned, [&](FedNode& fed, Point moved) {
    fed.Put(learned->request(), MakeFrontEndRequest(1)).Put(learned->gaussian_pyramid_set(), NewPyramid(moved));
  });
}

TEST_F(AlignerNodesTest, OnAChipWithoutTheAcceleratorEachMapIsADrop) {
  constexpr ChipRevision kLaterChip{5};
  for (const ChipRevision without : {ChipRevision::kRuzB0, kLaterChip}) {
    const auto node = MakeIlkNode();
    const std::optional<ChipRevision> chip = std::exchange(kChipRevision, without);
    FedNode fed(node);
    kChipRevision = chip;
    fed.Put(node->yuv_image(), NewSmallImage({})).Advance(2, PowerMode::kNormal);
    EXPECT_EQ(fed.Pattern(node->align_map()), "--") << without;
  }
}

TEST_F(AlignerNodesTest, EveryOutputGetsEachFrameOnce) {
  const auto points = [points = MakePoints()](int64_t) { return points; };
  for (const int32_t batch_size : {1, 4}) {
    const auto ilk = MakeIlkNode(batch_size);
    ExpectAnswersEveryFrame(ilk, {Feed(ilk->yuv_image(), [image = NewSmallImage({})](int64_t) { return image; }),
                                  Feed(ilk->tuning_point_set(), points)});
  }
  const auto learned = MakeMlAlignerNode();
  ExpectAnswersEveryFrame(
      learned, {Feed(learned->request(), [](int64_t number) { return MakeFrontEndRequest(number); }),
                Feed(learned->gaussian_pyramid_set(), [pyramids = NewPyramid({})](int64_t) { return pyramids; }),
                Feed(learned->tuning_point_set(), points)});
}

}  // namespace
}  // namespace rezaz
