#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_batch.h"

#include <algorithm>
#include <cstring>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

Status FilterAlignmentMaps(const ZtnrAlignBatch& batch) {
  if (!batch.motion_filter) return OkStatus();
  for (size_t k = 0; k < batch.alignment_maps.size(); ++k) {
    Buffer& input = *batch.unfiltered_alignment_maps[k];
    Buffer& output = *batch.alignment_maps[k]->GetBuffer();
    ASSIGN_OR_RETURN(const auto from, input.Map(0, input.GetSize(), BufferAccessMode::kRead));
    ASSIGN_OR_RETURN(const auto to, output.Map(0, output.GetSize(), BufferAccessMode::kWrite));
    FilterMotionVectors(*batch.motion_filter, batch.image_size, reinterpret_cast<const uint32_t*>(from->GetData()),
                        reinterpret_cast<uint32_t*>(to->GetData()));
  }
  return OkStatus();
}

Status MergeExposureNoiseMaps(const ZtnrAlignBatch& batch) {
  if (batch.exposure_noise_maps.empty()) return OkStatus();
  const BufferList& first = batch.exposure_noise_maps.GetFirstExposure();
  for (size_t k = 0; k < batch.noise_maps.size(); ++k) {
    const uint64_t size = batch.noise_maps[k]->GetSize();
    ASSIGN_OR_RETURN(const auto from, first[k]->Map(0, size, BufferAccessMode::kRead));
    ASSIGN_OR_RETURN(const auto to, batch.noise_maps[k]->Map(0, size, BufferAccessMode::kWrite));
    std::memcpy(to->GetData(), from->GetData(), size);
  }
  return OkStatus();
}

void SignalOutputs(const ZtnrAlignBatch& batch, const Status& status) {
  for (const auto& map : batch.alignment_maps) map->Signal(status);
  for (const auto& map : batch.noise_maps) map->Signal(status);
  for (const BufferList& of_exposure : batch.exposure_noise_maps) {
    for (const auto& map : of_exposure) map->Signal(status);
  }
}

}  // namespace rezaz
