// What a camera of 1280 x 960 pixels delivers for phase detection, in each of its forms, at a disparity that the test
// chooses; and its calibration, by which a pixel stands for 60 codes of the lens.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <random>
#include <vector>

#include "rezaz/api/algo/data_types/pdaf_statistics_types.h"
#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/memory/heap_allocator.h"

namespace rezaz {

inline constexpr Size kSimulatedBayerSize = {1280, 960};
inline constexpr Size kSimulatedPdSize = {1280, 240};
inline constexpr float kSimulatedSlope = 60;

inline PdafCalibration MakeSimulatedCalibration(PdDataType type) {
  PdafCalibration calibration = {.pd_data_type = type};
  calibration.dcc[PdafDccDistance::kNormal] = {
      .map_width = 8, .map_height = 6, .slope = std::vector<float>(48, kSimulatedSlope)};
  return calibration;
}

inline rezaz_api::PdafRoi MakePdWindow(int start_x = 400, int start_y = 300) {
  return {
      .grid_width = 1, .grid_height = 1, .cell_width = 400, .cell_height = 300, .start_x = start_x, .start_y = start_y};
}

// The full frame and one window.
inline rezaz_api::PdafStatsConfig MakePdStatsConfig() {
  return {.rois = {{}, MakePdWindow()}, .setting = {.disparity_range_base = -6, .disparity_range_extent = 12}};
}

// The statistics engine's sums.
class SimulatedPdStats : public rezaz_api::PdafCommonStatistics {
 public:
  explicit SimulatedPdStats(int disparity, bool pending = false) {
    for (size_t cell = 0; cell < bytes_.size(); cell += 512) {
      for (int i = 0; i < 12; ++i) {
        const uint32_t sum = 4096 - 300 * std::abs(i - 6 - disparity);
        std::memcpy(&bytes_[cell + 224 + 8 * i], &sum, sizeof(sum));
      }
    }
    if (!pending) fence_.Signal(OkStatus());
  }

  Fence* GetFence() const override { return &fence_; }
  size_t GetNumWindows() const override { return 1; }
  StatsView GetPdafStats() const override { return {&grid_, Kind::kHardwareView}; }
  rezaz_api::StatsBuffer GetHwBuffer() const override { return {bytes_.data(), 1}; }

 private:
  const rezaz_api::PdafStatisticsPerWindowsSetV2Impl grid_{
      {{32, 24}}, {{.cell_width = 40, .cell_height = 40, .sub_grids = {{16, 12}}}}, {}, {}, {}, -6, 12};
  std::vector<uint8_t> bytes_ = std::vector<uint8_t>(531456);
  mutable SoftwareFence fence_;
};

inline std::shared_ptr<Image> MakePdImage(const std::vector<uint8_t>& bytes) {
  [[clang::no_destroy]] static HeapAllocator allocator("phase detection");  // images may outlive the test
  auto image =
      *AllocateImage(allocator, GetDoneFenceFactory(), {},
                     AllocationSpec(*ImageFormat::Make(kSimulatedPdSize, HalPixelFormat::RAW10), kAllocHeap), {"test"});
  const auto mapping = *image->GetSingleBuffer().Map(0, bytes.size(), BufferAccessMode::kWrite);
  std::ranges::copy(bytes, mapping->GetData());
  return image;
}

// Left and right samples alternate.
inline std::shared_ptr<Image> MakePdViews(int disparity) {
  std::minstd_rand random;
  std::vector<uint8_t> scene(kSimulatedPdSize.width);
  std::vector<uint8_t> bytes;
  for (int y = 0; y < kSimulatedPdSize.height; ++y) {
    for (uint8_t& sample : scene) sample = random() >> 8;
    for (int x = 0; x < kSimulatedPdSize.width; ++x) {
      bytes.push_back(scene[x / 2 + 16 - x % 2 * disparity]);
      if (x % 4 == 3) bytes.push_back(0);
    }
  }
  return MakePdImage(bytes);
}

// That of one window, with ten bits each for a confidence of 1022 and the disparity. Where no header comes before it,
// the confidence's last two bits stand for the expected window mode.
inline std::vector<uint8_t> MakePdRecord(int disparity_in_sixteenths) {
  const uint32_t bits = 0x3FEU << 22 | (disparity_in_sixteenths & 0x3FF) << 12;
  return {static_cast<uint8_t>(bits >> 24), static_cast<uint8_t>(bits >> 16), static_cast<uint8_t>(bits >> 8), 0, 0};
}

}  // namespace rezaz
