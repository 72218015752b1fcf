#include "rezaz/core/data_types/statistics_payloads.h"

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/fabric/frame/payload_frame.h"
#include "rezaz/fabric/test_support/manual_graph.h"

namespace rezaz {
namespace {

using rezaz_api::ExposureMode;

// Has no statistics, but one tag and a fence.
class OneExposure : public ExposureStatisticsSource {
 public:
  explicit OneExposure(uint32_t tag) : tag_(tag) {}

  std::shared_ptr<const CameraMetadata> GetMetadata() const override { return metadata_; }
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override { return {tag_}; }
  Fence* GetFence() const override { return fence_.GetFence(); }

  const rezaz_api::AeStatsGridBlockConfig* GetAeStatsParam() const override { return nullptr; }
  rezaz_api::CommonPixelGridStatistics* GetAeStats() const override { return nullptr; }
  const rezaz_api::AeStatsGridBlockConfig* GetPreLscAeStatsParam() const override { return nullptr; }
  rezaz_api::CommonPixelGridStatistics* GetPreLscAeStats() const override { return nullptr; }
  const rezaz_api::AeStatsGridBlockConfig* GetUnclippedAeStatsParam() const override { return nullptr; }
  rezaz_api::UnclippedPixelGridStatistics* GetUnclippedAeStats() const override { return nullptr; }
  const rezaz_api::AeStatsGridBlockConfig* GetWbStatsParam(bool) const override { return nullptr; }
  rezaz_api::CommonPixelGridStatistics* GetWbStats() const override { return nullptr; }
  const rezaz_api::GridStatsRegionConfig* GetRgbyHistogramParam(size_t) const override { return nullptr; }
  rezaz_api::RgbyHistogram* GetRgbyHistogram(size_t) const override { return nullptr; }
  rezaz_api::FlickerStatistics* GetFlickerStats() const override { return nullptr; }
  void* QueryExtension(const void*) const override { return nullptr; }
  rezaz_api::ExposureStatisticsExtension* GetExtension() const override { return nullptr; }

 private:
  const uint32_t tag_;
  const std::shared_ptr<CameraMetadata> metadata_ = std::make_shared<CameraMetadataImplementation>();
  SoftwareFence fence_;
};

template <typename T>
std::shared_ptr<Frame> FrameOf(T payload) {
  return std::make_shared<InlinePayloadFrame<T>>(nullptr, false, 0, 0, std::move(payload));
}

TEST(StatisticsPayloadsTest, ExposureStatsShowThePrimaryExposureAndWaitForAll) {
  const auto primary = std::make_shared<OneExposure>(1);
  const auto secondary = std::make_shared<OneExposure>(2);
  const auto frame = FrameOf(ExposureStats({ExposureMode::kDualExposure, {primary, secondary}}));
  EXPECT_THAT(frame->AsMetadata(), IsOkAndHolds(primary->GetMetadata()));
  EXPECT_THAT(frame->GetMetadataTags(), IsOkAndHolds(::testing::UnorderedElementsAre(1, 2)));
  primary->GetFence()->Signal(OkStatus());
  EXPECT_FALSE(frame->IsDone());
  secondary->GetFence()->Signal(OkStatus());
  EXPECT_TRUE(frame->IsDone());
}

TEST(StatisticsPayloadsTest, RegionContrastIsDoneWithItsSet) {
  const auto set =
      std::make_shared<CdafWindowStatsSet>(ExposureMode::kSingleExposure, std::make_unique<SoftwareFence>());
  EXPECT_FALSE(FrameOf(CdafRoiStatsSet{nullptr, set})->IsDone());
  EXPECT_TRUE(FrameOf(CdafRoiStatsSet())->IsDone());
}

TEST(StatisticsPayloadsTest, DynamicRangeStatisticsAreAwaitedAndTheirDropIsThatOfTheSet) {
  struct Measuring : DrcStats {
    Fence* GetFence() const override { return fence.GetFence(); }
    SoftwareFence fence;
  };
  const auto stats = std::make_shared<Measuring>();
  const auto frame = FrameOf(DrcStatsSet({ExposureMode::kDualExposure, {nullptr, stats}}));
  EXPECT_FALSE(frame->IsDone());
  stats->fence.Signal(OkStatus());
  EXPECT_TRUE(frame->IsDone());

  const DropPayloadFrame<DrcStats> drop(nullptr, 0);
  EXPECT_TRUE(drop.IsDone());
  EXPECT_THAT(drop.GetPayload<DrcStatsSet>(), StatusIs(StatusCode::kFailedPrecondition, "This Frame is a drop"));
}

TEST(StatisticsPayloadsTest, LensShadingTuningTravelsAsTheConstantBlockThatItIs) {
  struct Block : TuningBlock {
    std::string_view GetTypeName() const override { return "zeruzeve.LscTuning"; }
    std::unique_ptr<TuningBlock> Clone() const override { return std::make_unique<Block>(); }
  };
  ManualGraph graph;
  const auto source = graph.Add<SourceNode<DavadLscTuning>>("davad");
  const auto sink = graph.AddSink(source->output());
  graph.StartAll();
  const std::shared_ptr<const TuningBlock> block = std::make_shared<Block>();
  source->port.SendPayload(0, block);
  graph.RunUntilIdle();
  EXPECT_THAT(sink->frames.at(0)->GetPayload<DavadLscTuning>(), IsOkAndHolds(block.get()));
}

}  // namespace
}  // namespace rezaz
