// The statistics of one exposure with the settings that they were measured under, as the 3A algorithms read them. The
// bins of the first histogram also go into the result metadata.
#pragma once

#include <memory>

#include "rezaz/controllers/front_end/front_end_stats_controller.h"
#include "rezaz/core/data_types/statistics_payloads.h"

namespace rezaz {

// Holds shared pointers to the buffers and settings of one exposure and hands out raw pointers to
// them. A pointer from a getter is therefore good for as long as this object lives, and a caller
// that keeps one longer must keep the object too. A null pointer from a statistics getter means
// that the front end delivered no such buffer.
class FrontEndExposureStatistics final : public ExposureStatisticsSource {
 public:
  // Copies the pointers out of both arguments, so neither has to outlive the call.
  FrontEndExposureStatistics(const FrontEndControllerInputs& inputs, const FrontEndStatsResult& result);

  const rezaz_api::AeStatsGridBlockConfig* GetAeStatsParam() const override;
  rezaz_api::CommonPixelGridStatistics* GetAeStats() const override { return ae_stats_.get(); }
  const rezaz_api::AeStatsGridBlockConfig* GetPreLscAeStatsParam() const override;
  rezaz_api::CommonPixelGridStatistics* GetPreLscAeStats() const override { return pre_lsc_ae_stats_.get(); }
  const rezaz_api::AeStatsGridBlockConfig* GetUnclippedAeStatsParam() const override;
  rezaz_api::UnclippedPixelGridStatistics* GetUnclippedAeStats() const override { return uae_stats_.get(); }
  // With `force` the settings are returned even when no white balance statistics were measured.
  const rezaz_api::AeStatsGridBlockConfig* GetWbStatsParam(bool force) const override;
  rezaz_api::CommonPixelGridStatistics* GetWbStats() const override { return awb_stats_.get(); }
  const rezaz_api::GridStatsRegionConfig* GetRgbyHistogramParam(size_t index) const override;
  rezaz_api::RgbyHistogram* GetRgbyHistogram(size_t index) const override;
  rezaz_api::FlickerStatistics* GetFlickerStats() const override { return flicker_stats_.get(); }
  void* QueryExtension(const void*) const override { return nullptr; }
  rezaz_api::ExposureStatisticsExtension* GetExtension() const override { return nullptr; }

  // Null when no buffer brought a fence, in which case there is nothing to wait for.
  Fence* GetFence() const override { return fence_.get(); }

  // Once the fence is done.
  std::shared_ptr<const CameraMetadata> GetMetadata() const override;
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override;

 private:
  // Falls back to default settings when ae_config_ is null, so the getters can use the result
  // unchecked.
  const AeStatsConfig& ae_config() const;

  const std::shared_ptr<const AeStatsConfig> ae_config_;  // may be null, like all that follow
  const std::shared_ptr<const AwbStatsConfig> awb_config_;
  const std::shared_ptr<rezaz_api::CommonPixelGridStatistics> ae_stats_;
  const std::shared_ptr<rezaz_api::CommonPixelGridStatistics> pre_lsc_ae_stats_;
  const std::shared_ptr<rezaz_api::UnclippedPixelGridStatistics> uae_stats_;
  const std::shared_ptr<rezaz_api::CommonPixelGridStatistics> awb_stats_;
  // Takes its type from the result, so the number of histograms follows it without a second
  // constant.
  const decltype(FrontEndStatsResult::histograms) histograms_;
  const std::shared_ptr<rezaz_api::FlickerStatistics> flicker_stats_;
  // Not const like the others, since the constructor can merge the fences only after the buffers
  // are in place.
  std::shared_ptr<Fence> fence_;
};

}  // namespace rezaz
