#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"

namespace rezaz {

enum class SaliencyDataSource : uint32_t {
  kUnknown = 0,
  kSaliencyController = 1,
  kSegmentation = 2,
};

struct SaliencyRegion {
  RectF rect;  // active-array pixels
  int32_t weight = 0;
  std::string label;
  std::vector<float> values;
};

// Where in a frame the eye is drawn to: maps and regions that focus, exposure and zoom read after the fence.
class SaliencyData : public FencedObject {
 public:
  static constexpr Size kSimplifiedSize{32, 24};

  // `size` is that of the two full maps. All maps start as zeros, run row by row without padding and stay mapped for
  // the object's life. An empty factory makes a software fence.
  static StatusOr<std::shared_ptr<SaliencyData>> Make(Allocator& allocator, Size size,
                                                      const AllocationLogMetadata& log_metadata,
                                                      FenceFactory fence_factory, SaliencyDataSource source);

  std::span<uint8_t> GetSaliencyHeatMapBuffer();                     // one byte per element
  std::span<uint8_t> GetSimplifiedSaliencyHeatMapBuffer();           // 4 bits per element
  std::span<uint8_t> GetSaliencySegmentationMaskBuffer();            // one byte per element
  std::span<uint8_t> GetSimplifiedSaliencySegmentationMaskBuffer();  // 1 bit per element
  Size heat_map_size() const { return size_; }
  Size simplified_heat_map_size() const { return kSimplifiedSize; }
  Size segmentation_mask_size() const { return size_; }
  Size simplified_segmentation_mask_size() const { return kSimplifiedSize; }

  const std::vector<SaliencyRegion>& GetRegionsOfInterest() const { return regions_; }  // 0 raw, 2 filtered
  void SetRegionsOfInterest(std::vector<SaliencyRegion> regions) { regions_ = std::move(regions); }
  std::array<float, 4> summary{};    // published in a vendor tag
  std::optional<int64_t> timestamp;  // start of exposure, ns
  std::optional<int64_t> id;         // grows with every new result
  NormalizedCrop valid_region;       // what the maps show of the active array
  SaliencyDataSource source() const { return source_; }
  Fence* GetFence() const override { return fence_.get(); }

  // For Make(). `memory` has room for all four maps.
  SaliencyData(std::unique_ptr<BufferMapping> memory, Size size, std::unique_ptr<Fence> fence,
               SaliencyDataSource source);

 private:
  std::unique_ptr<BufferMapping> memory_;
  Size size_;
  std::unique_ptr<Fence> fence_;
  SaliencyDataSource source_;
  std::vector<SaliencyRegion> regions_;
};

}  // namespace rezaz
