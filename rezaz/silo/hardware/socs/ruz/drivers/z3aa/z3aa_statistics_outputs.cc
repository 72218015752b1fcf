#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_statistics_outputs.h"

#include <concepts>
#include <sstream>
#include <vector>

namespace rezaz {
namespace {

struct LabeledFence {
  std::string_view label;
  const FencedObject* object;  // null: not produced
};

template <typename T>
const FencedObject* FenceOf(const std::shared_ptr<T>& output) {
  if constexpr (std::derived_from<T, FencedObject>) {
    return output.get();
  } else {
    return output != nullptr ? output->GetFence() : nullptr;
  }
}

std::vector<LabeledFence> ListBayerFences(const Z3aaStatisticsOutputs& outputs) {
  const auto yuv = [&](int index) {
    return outputs.scaled_yuv != nullptr ? FenceOf((*outputs.scaled_yuv)[index]) : nullptr;
  };
  return {
      {"AE", FenceOf(outputs.ae_stats)},
      {"pre-LSC AE", FenceOf(outputs.pre_lsc_ae_stats)},
      {"UAE", FenceOf(outputs.uae_stats)},
      {"AWB", FenceOf(outputs.awb_stats)},
      {"LSC", FenceOf(outputs.lsc_stats)},
      {"BGS", FenceOf(outputs.bilateral_grid_stats)},
      {"Motion", FenceOf(outputs.motion_metering)},
      {"Flicker", FenceOf(outputs.flicker_stats)},
      {"Hist0", FenceOf(outputs.rgby_histograms[0])},
      {"Hist1", FenceOf(outputs.rgby_histograms[1])},
      {"Hist2", FenceOf(outputs.rgby_histograms[2])},
      {"RGB", FenceOf(outputs.scaled_rgb)},
      {"YUV0", yuv(0)},
      {"YUV1", yuv(1)},
      {"YUV2", yuv(2)},
      {"CDAF-ROI", FenceOf(outputs.cdaf_roi_stats)},
      {"CDAF-Window", FenceOf(outputs.cdaf_window_stats)},
      {"All", FenceOf(outputs.done_fence)},
  };
}

constexpr auto kToCommonPdafStats = [](const auto& stats) -> std::shared_ptr<rezaz_api::PdafCommonStatistics> {
  return stats;
};

}  // namespace

std::shared_ptr<rezaz_api::PdafCommonStatistics> Z3aaStatisticsOutputs::GetPdafFullFrameStats() const {
  return std::visit(kToCommonPdafStats, pdaf_full_frame_stats);
}

std::shared_ptr<rezaz_api::PdafCommonStatistics> Z3aaStatisticsOutputs::GetPdafWindowStats() const {
  return std::visit(kToCommonPdafStats, pdaf_window_stats);
}

Status WaitForStatisticsOutputs(const Z3aaStatisticsOutputs& outputs, Duration timeout) {
  std::vector<const FencedObject*> fences;
  for (const LabeledFence& fence : ListBayerFences(outputs)) fences.push_back(fence.object);
  fences.push_back(outputs.GetPdafFullFrameStats().get());
  // Without windows the hardware raises no interrupt for them.
  if (const auto windows = outputs.GetPdafWindowStats(); windows != nullptr && windows->GetNumWindows() > 0)
    fences.push_back(windows.get());
  std::erase(fences, nullptr);

  const Status status = Fence::WaitWithTimeout(fences, timeout);
  if (status.ok()) return status;
  std::ostringstream text;
  PrintStatisticsFenceStatus(text << "Fence status: ", outputs, /*include_pdaf=*/true);
  return Annotate(status, text.str());
}

void PrintStatisticsFenceStatus(std::ostream& out, const Z3aaStatisticsOutputs& outputs, bool include_pdaf) {
  for (const LabeledFence& fence : ListBayerFences(outputs)) PrintFenceEntry(out, fence.label, fence.object);
  if (!include_pdaf) return;
  PrintFenceEntry(out, "PDAF-Full-Frame", outputs.GetPdafFullFrameStats().get());
  PrintFenceEntry(out, "PDAF-Windows", outputs.GetPdafWindowStats().get());
}

void PrintFenceEntry(std::ostream& out, std::string_view label, const FencedObject* object) {
  if (object != nullptr) out << " " << label << (object->IsSignaled() ? "" : " [Not signaled]");
}

}  // namespace rezaz
