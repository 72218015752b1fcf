#include "rezaz/controllers/phase_detection/sparse_pd_stats_processor.h"

#include <fmt/ranges.h>

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"

namespace rezaz {
namespace {

using rezaz_api::PdafDefocusValue;
using rezaz_api::PdafRoi;

constexpr Property<bool> kLog{"vendor.camera.debug.enable_sparse_pd_log", false,
                              "logs what sparse phase detection reads and computes"};

constexpr size_t kRecordBytes = 5;
constexpr int32_t kLeastBits = 10;
constexpr int32_t kMostBits = 12;

bool IsLogEnabled() {
  static const bool is_enabled = kLog.Get();
  return is_enabled;
}

int32_t DivideOrZero(int32_t length, uint32_t parts) { return parts == 0 ? 0 : length / static_cast<int32_t>(parts); }

bool IsSupported(int32_t bits) { return kLeastBits <= bits && bits <= kMostBits; }

}  // namespace

struct SparsePdStatsProcessor::Window {
  float disparity = 0;
  uint32_t confidence = 0;
  Rect rect;
};

SparsePdStatsProcessor::SparsePdStatsProcessor(PhaseDetectionSpec spec)
    : spec_(std::move(spec)),
      dcc_(spec_.horizontal.calibration.GetDcc(PdafDccDistance::kNormal)),
      dcc_cell_{DivideOrZero(spec_.sensor_output_size.width, dcc_.map_width),
                DivideOrZero(spec_.sensor_output_size.height, dcc_.map_height)} {}

Status SparsePdStatsProcessor::CheckCalibration() const {
  if (dcc_.slope.size() == size_t{dcc_.map_width} * dcc_.map_height && dcc_cell_.width > 0 && dcc_cell_.height > 0)
    return OkStatus();
  return InvalidArgumentErrorBuilder() << "Invalid input data: dcc size " << dcc_.slope.size() << " width "
                                       << dcc_cell_.width << " height " << dcc_cell_.height;
}

StatusOr<std::vector<PdafDefocusValue>> SparsePdStatsProcessor::Process(const Image& image,
                                                                        std::span<const PdafRoi> rois) const {
  const rezaz_api::SensorPdFormat& format = spec_.format;
  RETURN_IF_ERROR(CheckCalibration());
  if (!IsSupported(format.disparity_bits) || !IsSupported(format.confidence_bits))
    return InvalidArgumentError("Unsupported PD stats format");
  if (rois.empty() || rois.size() > kMostWindows) {
    LOG_EVERY_N_SEC(ERROR, 1) << "Unsupported ROI size " << rois.size();
    return InvalidArgumentError("Unsupported ROI size");
  }
  if (image.GetNumBuffers() != 1) return InvalidArgumentError("Invalid PD buffer");
  const Buffer& buffer = image.GetSingleBuffer();
  const auto mapping = buffer.Map(0, buffer.GetSize(), BufferAccessMode::kRead);
  if (!mapping.ok()) return InternalError("Map buffer failed");
  const std::span<const uint8_t> bytes((*mapping)->GetData(), (*mapping)->GetSize());
  if (format.records_offset < 0 || bytes.size() < format.records_offset + kRecordBytes * rois.size())
    return InvalidArgumentError("Buffer size smaller than expected");

  constexpr int kExpectedMode = 2;
  if (const int mode = bytes[1] >> 6; mode != kExpectedMode)
    LOG_EVERY_N_SEC(WARNING, 1) << "Unexpected window mode " << mode;
  std::vector<Window> windows;
  std::vector<PdafDefocusValue> results;
  for (const uint8_t* record = &bytes[format.records_offset]; const PdafRoi& roi : rois) {
    results.push_back(ComputeDefocus(windows.emplace_back(Unpack(record, roi))));
    record += kRecordBytes;
  }
  if (IsLogEnabled()) LogWindows(bytes, rois, windows, results);
  return results;
}

// The record begins with the confidence, and then has the disparity with its sign and four fraction bits.
SparsePdStatsProcessor::Window SparsePdStatsProcessor::Unpack(const uint8_t* record, const PdafRoi& roi) const {
  constexpr float kFractions = 16;
  const int32_t confidence_bits = spec_.format.confidence_bits;
  const int32_t disparity_bits = spec_.format.disparity_bits;
  const uint32_t bits = record[0] << 24 | record[1] << 16 | record[2] << 8;
  const int32_t disparity = static_cast<int32_t>(bits << confidence_bits) >> (32 - disparity_bits);
  if (IsLogEnabled()) {
    LOG(INFO) << "pd bit depth " << disparity_bits << " conf bit depth " << confidence_bits;
    LOG(INFO) << fmt::format("check PD value raw {:x} signed {:x} shifted {}", disparity & ((1 << disparity_bits) - 1),
                             static_cast<uint32_t>(disparity), disparity / kFractions + spec_.format.disparity_offset);
  }
  return {.disparity = disparity / kFractions + spec_.format.disparity_offset,
          .confidence = bits >> (32 - confidence_bits),
          .rect = Rect(roi.start_x, roi.start_y, roi.start_x + roi.cell_width, roi.start_y + roi.cell_height)};
}

PdafDefocusValue SparsePdStatsProcessor::ComputeDefocus(const Window& window) const {
  const Rect& rect = window.rect;
  const int32_t x = rect.left() + (rect.right() - rect.left()) / 2;
  const int32_t y = rect.top() + (rect.bottom() - rect.top()) / 2;
  const int32_t column = x / dcc_cell_.width;
  const int32_t row = y / dcc_cell_.height;
  if (x < 0 || y < 0 || column + 1 >= static_cast<int32_t>(dcc_.map_width) ||
      row + 1 >= static_cast<int32_t>(dcc_.map_height)) {
    LOG_EVERY_N_SEC(ERROR, 1) << "ROI out of bound [left:" << rect.left() << " right:" << rect.right()
                              << " top:" << rect.top() << " bottom:" << rect.bottom() << "]";
    return {};
  }
  // The values of the map stand in the middle of its cells.
  const auto share = [](int32_t place, int32_t cell, int32_t length) {
    return static_cast<float>(place - (cell * length + length / 2)) / length;
  };
  const float share_x = share(x, column, dcc_cell_.width);
  const float share_y = share(y, row, dcc_cell_.height);
  const float* const upper = &dcc_.slope[row * dcc_.map_width + column];
  const float* const lower = upper + dcc_.map_width;
  const float above = upper[0] + (upper[1] - upper[0]) * share_x;
  const float below = lower[0] + (lower[1] - lower[0]) * share_x;
  const float slope = above + share_y * (below - above);
  return {.defocus = window.disparity * slope * spec_.format.defocus_gain,
          .confidence = static_cast<float>(window.confidence) / spec_.format.full_confidence,
          .disparity = window.disparity};
}

void SparsePdStatsProcessor::LogWindows(std::span<const uint8_t> buffer, std::span<const PdafRoi> rois,
                                        std::span<const Window> windows,
                                        std::span<const PdafDefocusValue> results) const {
  const size_t end = std::min<size_t>(buffer.size(), spec_.format.records_offset + kRecordBytes * kMostWindows);
  LOG(INFO) << "Sparse PD stats raw buffer: ";
  for (size_t i = 0; i < end; i += kRecordBytes) {
    LOG(INFO) << fmt::format("{:x}", fmt::join(buffer.subspan(i, std::min(kRecordBytes, end - i)), ""));
  }
  LOG(INFO) << "Input ROI: ";
  for (const PdafRoi& roi : rois) LOG(INFO) << roi;
  LOG(INFO) << "Parsed PD windows: ";
  for (const Window& window : windows) {
    LOG(INFO) << "pd: " << window.disparity << " conf: " << window.confidence << " coordinates: " << window.rect;
  }
  LOG(INFO) << fmt::format("dcc: {}: {}", dcc_.slope.size(), fmt::join(dcc_.slope, " "));
  LOG(INFO) << "Defocus results: ";
  for (const PdafDefocusValue& result : results) LOG(INFO) << result;
}

}  // namespace rezaz
