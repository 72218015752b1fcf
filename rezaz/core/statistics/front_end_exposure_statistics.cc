/*
 * Ties the statistics buffers measured for one exposure to the settings they were measured under.
 * The constructor takes shared ownership of both and merges the fences of the buffers into one, so
 * that a reader has a single fence to wait for. The settings getters go through ParamIf, which
 * answers null for statistics that were not measured. The metadata methods work from one table of
 * tags and read nothing but the first histogram.
 */
#include "rezaz/core/statistics/front_end_exposure_statistics.h"

#include <optional>
#include <utility>
#include <vector>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

using rezaz_api::AeStatsGridBlockConfig;
using rezaz_api::RgbyHistogram;

// Pairs a metadata tag with the accessor that reads one bin of its channel.
struct HistogramTag {
  Tag<int32_t> tag;
  uint32_t (RgbyHistogram::*get_bin)(int) const;
};

// GetMetadata inserts these tags and GetMetadataTags announces them, so a new row extends both at
// once and they cannot disagree.
constexpr HistogramTag kHistogramTags[] = {
    {rezaz_vendor_tags::kHistogramLuma, &RgbyHistogram::GetLuma},
    {rezaz_vendor_tags::kHistogramRed, &RgbyHistogram::GetRed},
    {rezaz_vendor_tags::kHistogramGreen, &RgbyHistogram::GetGreen},
    {rezaz_vendor_tags::kHistogramBlue, &RgbyHistogram::GetBlue},
};

// Statistics that came without settings have the default ones.
template <typename Config>
const Config* ParamIf(bool measured, const std::optional<Config>& config) {
  // Static, because its address is returned and must outlive the call.
  static const Config kDefault;
  if (!measured) return nullptr;
  // Points into the caller's optional, so it stays valid as long as the configuration that holds
  // it.
  return config.has_value() ? &*config : &kDefault;
}

}  // namespace

FrontEndExposureStatistics::FrontEndExposureStatistics(const FrontEndControllerInputs& inputs,
                                                       const FrontEndStatsResult& result)
    : ae_config_(inputs.ae_config),
      awb_config_(inputs.awb_config),
      ae_stats_(result.ae_stats),
      pre_lsc_ae_stats_(result.pre_lsc_ae_stats),
      uae_stats_(result.uae_stats),
      awb_stats_(result.awb_stats),
      histograms_(result.histograms),
      flicker_stats_(result.flicker_stats) {
  std::vector<std::shared_ptr<FencedObject>> fences;
  const auto add = [&](const auto& stats) {
    // The aliasing constructor of shared_ptr points at the fence but owns the statistics, so a
    // buffer cannot go away while its fence is still held here.
    if (stats != nullptr && stats->GetFence() != nullptr) fences.emplace_back(stats, stats->GetFence());
  };
  add(ae_stats_);
  add(pre_lsc_ae_stats_);
  add(uae_stats_);
  add(awb_stats_);
  for (const auto& histogram : histograms_) add(histogram);
  add(flicker_stats_);
  if (!fences.empty()) fence_ = MergeFences(std::move(fences));
}

const AeStatsConfig& FrontEndExposureStatistics::ae_config() const {
  static const AeStatsConfig kNone;
  return ae_config_ != nullptr ? *ae_config_ : kNone;
}

const AeStatsGridBlockConfig* FrontEndExposureStatistics::GetAeStatsParam() const {
  return ParamIf(ae_stats_ != nullptr, ae_config().grid);
}

const AeStatsGridBlockConfig* FrontEndExposureStatistics::GetPreLscAeStatsParam() const {
  return ParamIf(pre_lsc_ae_stats_ != nullptr, ae_config().pre_lsc_grid);
}

const AeStatsGridBlockConfig* FrontEndExposureStatistics::GetUnclippedAeStatsParam() const {
  return ParamIf(uae_stats_ != nullptr, ae_config().unclipped_grid);
}

const AeStatsGridBlockConfig* FrontEndExposureStatistics::GetWbStatsParam(bool force) const {
  // A const lvalue of the same type as the grid keeps the conditional below from making a
  // temporary, into which ParamIf would return a dangling pointer.
  static const std::optional<AeStatsGridBlockConfig> kNone;
  return ParamIf(force || awb_stats_ != nullptr, awb_config_ != nullptr ? awb_config_->grid : kNone);
}

const rezaz_api::GridStatsRegionConfig* FrontEndExposureStatistics::GetRgbyHistogramParam(size_t index) const {
  // The lookup comes first because it checks the index against the number of histograms before the
  // settings are indexed.
  return GetRgbyHistogram(index) != nullptr ? ParamIf(true, ae_config().histograms[index]) : nullptr;
}

RgbyHistogram* FrontEndExposureStatistics::GetRgbyHistogram(size_t index) const {
  return index < histograms_.size() ? histograms_[index].get() : nullptr;
}

std::shared_ptr<const CameraMetadata> FrontEndExposureStatistics::GetMetadata() const {
  auto metadata = std::make_shared<CameraMetadataImplementation>(std::size(kHistogramTags));
  const RgbyHistogram* const histogram = histograms_[0].get();
  if (histogram == nullptr) return metadata;
  // One buffer serves the four channels in turn, overwritten in full for each tag.
  std::vector<int32_t> bins(histogram->GetNumBins());
  for (const auto& [tag, get_bin] : kHistogramTags) {
    for (int bin = 0; bin < std::ssize(bins); ++bin) bins[bin] = static_cast<int32_t>((histogram->*get_bin)(bin));
    metadata->InsertOrUpdateRaw(tag, RawValues::Of(bins));
  }
  return metadata;
}

// Depends on whether the histogram exists and not on its bins, so the fence need not be done yet.
absl::flat_hash_set<uint32_t> FrontEndExposureStatistics::GetMetadataTags() const {
  absl::flat_hash_set<uint32_t> tags;
  if (histograms_[0] == nullptr) return tags;
  for (const HistogramTag& row : kHistogramTags) tags.insert(row.tag);
  return tags;
}

}  // namespace rezaz
