#include "rezaz/core/three_a/test_support/sent_statistics.h"

#include <utility>

namespace rezaz {
namespace {

class SentExposure : public ExposureStatisticsSource {
 public:
  using Config = rezaz_api::AeStatsGridBlockConfig;
  using Grid = rezaz_api::CommonPixelGridStatistics;

  explicit SentExposure(std::shared_ptr<MeasuredExposure> measured) : measured_(std::move(measured)) {}

  const Config* GetAeStatsParam() const override { return measured_->GetAeStatsParam(); }
  Grid* GetAeStats() const override { return measured_->GetAeStats(); }
  const Config* GetPreLscAeStatsParam() const override { return nullptr; }
  Grid* GetPreLscAeStats() const override { return nullptr; }
  const Config* GetUnclippedAeStatsParam() const override { return nullptr; }
  rezaz_api::UnclippedPixelGridStatistics* GetUnclippedAeStats() const override { return nullptr; }
  const Config* GetWbStatsParam(bool force) const override { return measured_->GetWbStatsParam(force); }
  Grid* GetWbStats() const override { return measured_->GetWbStats(); }
  const rezaz_api::GridStatsRegionConfig* GetRgbyHistogramParam(size_t index) const override {
    return measured_->GetRgbyHistogramParam(index);
  }
  rezaz_api::RgbyHistogram* GetRgbyHistogram(size_t index) const override { return measured_->GetRgbyHistogram(index); }
  rezaz_api::FlickerStatistics* GetFlickerStats() const override { return measured_->GetFlickerStats(); }
  void* QueryExtension(const void*) const override { return nullptr; }
  rezaz_api::ExposureStatisticsExtension* GetExtension() const override { return nullptr; }
  std::shared_ptr<const CameraMetadata> GetMetadata() const override { return nullptr; }
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override { return {}; }
  Fence* GetFence() const override { return nullptr; }

 private:
  const std::shared_ptr<MeasuredExposure> measured_;
};

}  // namespace

std::shared_ptr<ExposureStats> MeasureAsFrontEnd(const BayerImage& image, const AeStatsConfig& ae,
                                                 const AwbStatsConfig& awb) {
  auto stats = std::make_shared<ExposureStats>(rezaz_api::ExposureMode::kSingleExposure);
  stats->set().GetFirstExposure() = std::make_shared<SentExposure>(MeasureExposure(image, ae, awb.grid));
  return stats;
}

}  // namespace rezaz
