#pragma once

#include <array>
#include <memory>
#include <ostream>
#include <string_view>
#include <variant>

#include "rezaz/api/memory/image.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_cdaf_statistics.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_grid_statistics.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_pdaf_statistics.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_pixel_grid_statistics.h"

namespace rezaz {

// What the statistics engine delivers for one request, each with its own fence; null for what was not asked for.
struct Z3aaStatisticsOutputs {
  using YuvImages = std::array<std::shared_ptr<Image>, kZ3aaNumYuvOutputs>;

  std::shared_ptr<Z3aaAeStatistics> ae_stats;
  std::shared_ptr<Z3aaAeStatistics> pre_lsc_ae_stats;
  std::shared_ptr<Z3aaUnclippedAeStatistics> uae_stats;
  std::shared_ptr<Z3aaAwbLscStatistics> awb_stats;
  std::shared_ptr<Z3aaAwbLscStatistics> lsc_stats;
  std::shared_ptr<Z3aaBgsStatistics> bilateral_grid_stats;
  std::shared_ptr<Z3aaMotionMeteringStatistics> motion_metering;
  std::shared_ptr<Z3aaFlickerStatistics> flicker_stats;
  std::array<std::shared_ptr<Z3aaRgbyHistogram>, kZ3aaNumHistograms> rgby_histograms;
  std::shared_ptr<Z3aaCdafRoiStatistics> cdaf_roi_stats;
  std::shared_ptr<Z3aaCdafWindowStatistics> cdaf_window_stats;
  // B0, then Pro.
  std::variant<std::shared_ptr<Z3aaPdafFullFrameStatistics>, std::shared_ptr<Z3aaPdafHwStatistics>>
      pdaf_full_frame_stats;
  std::variant<std::shared_ptr<Z3aaPdafStatistics>, std::shared_ptr<Z3aaPdafHwStatistics>> pdaf_window_stats;
  std::shared_ptr<Image> scaled_rgb;
  std::shared_ptr<YuvImages> scaled_yuv;
  std::shared_ptr<SoftwareFence> done_fence;  // the end of the frame

  // Whichever revision's they are.
  std::shared_ptr<rezaz_api::PdafCommonStatistics> GetPdafFullFrameStats() const;
  std::shared_ptr<rezaz_api::PdafCommonStatistics> GetPdafWindowStats() const;
};

// Waits for all outputs under one deadline, except PDAF windows when there are none. The first error, or
// DeadlineExceeded, comes with the state of every fence.
Status WaitForStatisticsOutputs(const Z3aaStatisticsOutputs& outputs, Duration timeout);

// " AE AWB [Not signaled] All [Not signaled]"
void PrintStatisticsFenceStatus(std::ostream& out, const Z3aaStatisticsOutputs& outputs, bool include_pdaf);
// One entry of that list; nothing for null.
void PrintFenceEntry(std::ostream& out, std::string_view label, const FencedObject* object);

}  // namespace rezaz
