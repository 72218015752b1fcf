#include "rezaz/core/awb/awb_result_copies.h"

#include <string>
#include <utility>

#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/core/data_types/awb_dump_records.h"

namespace rezaz {
namespace {

constexpr uint32_t kLongExposureType = 2;

std::shared_ptr<AwbDumpBlob> MakeBlob(const std::string& bytes) {
  auto blob = std::make_shared<AwbDumpBlob>();
  blob->bytes = bytes;
  return blob;
}

bool HasSeveralExposures(const AwbBgStats& stats) {
  return stats.data->GetMode() != rezaz_api::ExposureMode::kSingleExposure;
}

AwbBgStatsPack::Grid PackGrid(const AwbBgStats& stats) {
  if (stats.data == nullptr) return {.description = stats.description};
  return {stats.data->GetFirstExposure(), HasSeveralExposures(stats) ? stats.data->GetLastExposure() : "",
          stats.description};
}

}  // namespace

std::shared_ptr<CamDataDump> MakeAwbDump(const AwbControllerResult& result) {
  auto summary = std::make_shared<AwbDumpSummary>();
  if (result.frame_data != nullptr) summary->color_correction = result.frame_data->GetColorCorrectionTransform();
  if (result.white_balance_config != nullptr) summary->gains = *result.white_balance_config;

  auto dump = std::make_shared<CamDataDump>();
  std::vector<NamedTuningRecord>& records = dump->tuning_records;
  records.push_back({kAwbDumpSummary, std::move(summary)});
  if (result.debug_blob.empty()) return dump;

  if (const auto& grids = result.bg_stats.data) {
    records.push_back({kAwbDumpStatistics, MakeBlob(grids->GetFirstExposure())});
    if (HasSeveralExposures(result.bg_stats)) {
      records.push_back({kAwbDumpStatistics, MakeBlob(grids->GetLastExposure()), kLongExposureType});
    }
  }
  records.push_back({kAwbDumpDebugBlob, MakeBlob(result.debug_blob)});
  return dump;
}

std::shared_ptr<AwbBgStatsPack> MakeAwbBgStatsPack(const AwbControllerResult& result) {
  auto pack = std::make_shared<AwbBgStatsPack>();
  if (result.frame_data == nullptr || result.bg_stats.data == nullptr) return pack;
  pack->main = PackGrid(result.bg_stats);
  for (const AwbBgStats& stats : result.further_bg_stats) pack->further.push_back(PackGrid(stats));
  return pack;
}

}  // namespace rezaz
