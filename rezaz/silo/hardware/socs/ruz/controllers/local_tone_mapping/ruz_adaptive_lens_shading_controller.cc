#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/ruz_adaptive_lens_shading_controller.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/data_types/allocate_local_tone_mapping_data_v1.h"
#include "rezaz/murlane/mur_node_wrapper.h"

namespace rezaz {
namespace {

namespace tags = mur_tags;
using Data = LocalToneMappingDataV1;

constexpr Size kGridSize = {16, 12};
constexpr int kRegionsPerCell = 4;  // in each direction
constexpr size_t kCells = 16 * 12;
constexpr size_t kRegions = kCells * kRegionsPerCell * kRegionsPerCell;

using Cells = std::array<float, kCells>;

template <typename Value>
Cells Filled(Value value) {
  Cells cells;
  cells.fill(value);
  return cells;
}

bool IsUsualGrid(const Data& data) {
  const std::array<int32_t, 4> sizes = {kGridSize.width, kGridSize.height, 8, 2};
  return data.guide_curve().GetDesc().num_entries == kLtmGuideCurveDesc.num_entries &&
         data.grid().GetDesc().sizes == sizes && data.grid().GetData() != nullptr &&
         data.guide_curve().GetData() != nullptr;
}

// The mean luma of each cell once white is balanced. Saturated pixels count as full scale.
Cells ComputeLuma(const LscStats& stats, const WhiteBalanceConfig& gains) {
  constexpr float kFullScale = 32767;
  constexpr float kSumScale = 32;
  const float green = (gains.g_even + gains.g_odd) / 2;
  const std::array weights = {0.299f * gains.r, 0.2935f * green, 0.2935f * green, 0.114f * gains.b};
  const float saturated = kFullScale * (weights[0] + weights[1] + weights[2] + weights[3]);
  Cells cells = {};
  for (size_t region = 0; region < kRegions; ++region) {
    const rezaz_api::RggbRegionStatsV2 stat = stats.GetRggbRegionStatsV2(region);
    const float sum = weights[0] * stat.r + weights[1] * stat.gr + weights[2] * stat.gb + weights[3] * stat.b +
                      saturated * stat.saturated_pixel_count;
    const float count = kSumScale * (static_cast<float>(stat.pixel_count) + stat.saturated_pixel_count);
    const size_t column = region % (kGridSize.width * kRegionsPerCell) / kRegionsPerCell;
    const size_t row = region / (kGridSize.width * kRegionsPerCell) / kRegionsPerCell;
    cells[row * kGridSize.width + column] += sum / std::max(count, 1.0f) / (kRegionsPerCell * kRegionsPerCell);
  }
  return cells;
}

class AdaptiveLensShadingContext final : public LtmPostProcessingContext {
 public:
  explicit AdaptiveLensShadingContext(std::shared_ptr<Allocator> allocator) : allocator_(std::move(allocator)) {}

  StatusOr<std::shared_ptr<Data>> Process(const LtmPostProcessingControllerInput& input) override {
    if (input.input_grid == nullptr || !IsUsualGrid(*input.input_grid)) {
      return InvalidArgumentError("Missing/malformed input affine grid.");
    }
    // Until a good value comes, the last one holds.
    const auto keep_last = [](const Status& status) {
      if (!status.ok()) LOG_EVERY_N_SEC(INFO, 1) << status.message();
    };
    keep_last(TakeShading(input.luma_lsc));
    keep_last(TakeExposure(input.ae_data));
    if (!correction_enabled_) return input.input_grid;
    if (input.white_balance_config != nullptr) white_balance_ = *input.white_balance_config;
    keep_last(TakeStatistics(input.lsc_stats));
    return Correct(input.frame_number, *input.input_grid);
  }

 private:
  Status TakeShading(const FactoredLscResidual* luma_lsc) {
    if (luma_lsc == nullptr) return InvalidArgumentError("luma_lsc==nullptr.");
    if (luma_lsc->GetType() != DavadData::Type::kLuma) return InvalidArgumentError("Wrong LSC type");
    if (luma_lsc->size() != kGridSize) return InvalidArgumentError("Unexpected luma_lsc size.");
    std::ranges::copy(luma_lsc->data(), shading_gains_.begin());
    correction_enabled_ = luma_lsc->enabled();
    return OkStatus();
  }

  Status TakeExposure(const AeFrameData* ae_data) {
    if (ae_data == nullptr) return InvalidArgumentError("ae_data==nullptr.");
    if (ae_data->zova == nullptr) return InvalidArgumentError("ae_data::zova==nullptr.");
    short_tet_ = ae_data->zova->viewfinder_short_tet;
    long_tet_ = ae_data->zova->viewfinder_long_tet;
    return OkStatus();
  }

  Status TakeStatistics(const LscStats* stats) {
    if (stats == nullptr) return InvalidArgumentError("lsc_stats==nullptr.");
    RETURN_IF_ERROR(*stats->WaitForDone(InfiniteDuration())) << "Unable to get LSC stats";
    if (!stats->GetSupportedStatsTypes().contains(rezaz_api::RegionStatsType::kRggbV2)) {
      return InvalidArgumentError("Missing lsc_stats region data");
    }
    if (stats->GetNumRegions() != kRegions) return InvalidArgumentError("Unexpected lsc_stats size.");
    statistics_luma_ = ComputeLuma(*stats, white_balance_);
    return OkStatus();
  }

  StatusOr<std::shared_ptr<Data>> Correct(int64_t frame, const Data& grid) {
    // The library reads these where they are.
    const auto gains_address = uint64_t{reinterpret_cast<uintptr_t>(shading_gains_.data())};
    const auto stats_address = uint64_t{reinterpret_cast<uintptr_t>(statistics_luma_.data())};
    const auto size = uint32_t{kCells};
    const MurMetadataItem items[] = {
        MurItem(tags::kDezoriGuideCurve,
                {static_cast<const float*>(grid.guide_curve().GetData()), GetMurTagLimit(tags::kDezoriGuideCurve)}),
        MurItem(tags::kDezoriAffineGrid,
                {static_cast<const uint16_t*>(grid.grid().GetData()), GetMurTagLimit(tags::kDezoriAffineGrid)}),
        MurItem(tags::kAlscLumaShadingGainPointer, gains_address),
        MurItem(tags::kAlscLumaShadingGainSize, size),
        MurItem(tags::kAlscLumaShadingStatsPointer, stats_address),
        MurItem(tags::kAlscLumaShadingStatsSize, size),
        MurItem(tags::kZovaAeViewfinderShortTet, short_tet_),
        MurItem(tags::kZovaAeViewfinderLongTet, long_tet_),
    };
    RETURN_IF_ERROR(node_.SendData(items, frame)) << "MurNodeWrapper::SendData failed";
    {
      const PerfTrace trace(5, "LocalToneMappingPostProcessingV1Controller::ProcessFrame");
      MurNodeHALCallProcessFrame(node_.node(), frame);
    }
    ASSIGN_OR_RETURN(std::shared_ptr<Data> result, AllocateLocalToneMappingDataV1({}, *allocator_),
                     "Failed to allocate LocalToneMappingDataV1");
    RETURN_IF_ERROR(node_.ReceiveData(
        tags::kAlscGuideCurve, frame,
        {static_cast<float*>(result->guide_curve().GetData()), GetMurTagLimit(tags::kAlscGuideCurve)}))
        << "Unable to get guide curve / grid results";
    RETURN_IF_ERROR(
        node_.ReceiveData(tags::kAlscAffineGrid, frame,
                          {static_cast<uint16_t*>(result->grid().GetData()), GetMurTagLimit(tags::kAlscAffineGrid)}))
        << "Unable to get guide curve / grid results";
    return result;
  }

  const std::shared_ptr<Allocator> allocator_;
  MurNodeWrapper node_{MurNodeType::kAdaptiveLensShadingNode};

  WhiteBalanceConfig white_balance_;
  Cells statistics_luma_ = Filled(16384);
  Cells shading_gains_ = Filled(1);
  float short_tet_ = 1;
  float long_tet_ = 8;
  bool correction_enabled_ = false;
};

}  // namespace

RuzAdaptiveLensShadingController::RuzAdaptiveLensShadingController() {
  constexpr MurNodeType kNodeType = MurNodeType::kAdaptiveLensShadingNode;
  CHECK_EQ(MurNodeWrapper::UpdateStaticSystemProperties(kNodeType), OkStatus());
  CHECK_EQ(MurNodeWrapper::InitStatic(kNodeType), OkStatus());
}

StatusOr<std::shared_ptr<LtmPostProcessingContext>> RuzAdaptiveLensShadingController::CreateContext(
    std::shared_ptr<Allocator> allocator) {
  return std::make_shared<AdaptiveLensShadingContext>(std::move(allocator));
}

}  // namespace rezaz
