#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_requirements.h"

#include <bit>

#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_types.h"

namespace rezaz {

std::ostream& operator<<(std::ostream& out, const Z3aaRequirements& requirements) {
  if (requirements.power_up_only) return out << "[Power-Up-Only]";
  const auto input = [](bool enabled, bool dma, Size size) {
    return fmt::format("{}-{} at {}x{}", enabled ? "Enabled" : "Disabled", dma ? "RDMA" : "OTF", size.width,
                       size.height);
  };
  const Z3aaRequirements& r = requirements;
  return out << fmt::format("Context {}, Bayer {}, PDAF {}. Sensor {}, max-fps {}, batch size {}, camera_id={}",
                            r.context_index, input(r.bayer_pipeline_enabled, r.bayer_input_dma, r.bayer_input_size),
                            input(r.pdaf_pipeline_enabled, r.pdaf_input_dma, r.pdaf_input_size), r.sensor_name,
                            r.max_fps, r.batch_size,
                            r.camera_id ? int64_t{r.camera_id->GetVorivuCameraHalIdDeprecated()} : -1);
}

StatusOr<uint32_t> GetSparsePdStatsSize(const SparsePdPattern& pattern, Point offset, Size image_size) {
  constexpr int kTile = 32;
  constexpr uint32_t kHeaderSize = 32;
  if (offset.x < 0 || offset.x >= kTile || offset.y < 0 || offset.y >= kTile) {
    return InvalidArgumentError(fmt::format(
        "Top left pixel offset is out of the PD pixel bitmap pattern boundary[0,...,31]. Offset specified:{}*{}",
        offset.x, offset.y));
  }
  if (image_size.width < kTile || image_size.height < kTile) {
    return InvalidArgumentError(
        fmt::format("Sparse PD pixel bitmap pattern can not be larger than image size specified:{}*{}",
                    image_size.width, image_size.height));
  }
  const int width = image_size.width - offset.x;
  const int height = image_size.height - offset.y;
  uint32_t total = kHeaderSize;
  for (int row = 0; row < kTile; ++row) {
    const uint32_t bits = pattern[row];
    const int in_last_tile = width % kTile > 0 ? std::popcount(bits >> (kTile - width % kTile)) : 0;
    const uint32_t pixels = std::popcount(bits) * (width / kTile) + std::popcount(bits << offset.x) + in_last_tile;
    const uint32_t line_size =
        (pixels * sizeof(uint16_t) + kZ3aaLmpHwBufferStride - 1) / kZ3aaLmpHwBufferStride * kZ3aaLmpHwBufferStride;
    total += line_size * (height / kTile + (row >= offset.y) + (row < height % kTile));
  }
  return total;
}

}  // namespace rezaz
