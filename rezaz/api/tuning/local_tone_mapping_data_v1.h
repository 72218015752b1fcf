#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <variant>

#include "rezaz/api/status/status.h"

namespace rezaz {

// 16 columns, 12 rows, 8 luma bins
enum class LocalToneMappingGridSize : int32_t {
  kDefault = 0,
};

// One frame's local tone mapping: output = slope * luma + bias, with slope and bias taken from the pixel's grid cell at
// bin position guide(luma) * bins - 0.5. Copies share grid and curves.
class LocalToneMappingDataV1 {
 public:
  // the message has these values + 1
  enum class SamplingType : int32_t {
    kBinEdge = 0,
    kBinCenter = 1,
  };

  // Entries are half-precision floats. Entry (x, y, l, k) lies at the dot product with `strides`.
  struct GridDesc {
    std::array<int32_t, 4> sizes{};    // columns x, rows y, luma bins l, components k (0 slope, 1 bias)
    std::array<int32_t, 4> strides{};  // in entries
    int32_t bytes_per_entry = 0;
    static GridDesc FromGridSize(LocalToneMappingGridSize size);
    static GridDesc FromXyl(int32_t x, int32_t y, int32_t l);
    int32_t GetBytesPerEntry() const { return bytes_per_entry; }
    int32_t GetBufferSize() const;  // bytes: product of the sizes and bytes_per_entry
  };

  // Entries are floats; entry i is the value at luma i / (num_entries - 1).
  struct CurveDesc {
    int32_t num_entries = 0;
    int32_t bytes_per_entry = 0;
    SamplingType sampling_type = SamplingType::kBinEdge;
    int32_t GetBufferSize() const { return num_entries * bytes_per_entry; }
  };

  class Grid {
   public:
    explicit Grid(const GridDesc& desc) : desc_(desc) {}
    virtual ~Grid() = default;
    virtual void* GetData() { return nullptr; }
    virtual const void* GetData() const { return nullptr; }
    const GridDesc& GetDesc() const { return desc_; }

   private:
    GridDesc desc_;
  };

  class Curve {
   public:
    explicit Curve(const CurveDesc& desc) : desc_(desc) {}
    virtual ~Curve() = default;
    virtual void* GetData() { return nullptr; }
    virtual const void* GetData() const { return nullptr; }
    const CurveDesc& GetDesc() const { return desc_; }
    bool IsEmpty() const { return desc_.num_entries == 0; }

   private:
    CurveDesc desc_;
  };

  LocalToneMappingDataV1(std::shared_ptr<Grid> grid, std::shared_ptr<Curve> guide_curve,
                         std::shared_ptr<Curve> post_global_tone_curve);  // none may be null

  const Grid& grid() const { return *grid_; }
  Grid& grid() { return *grid_; }
  const Curve& guide_curve() const { return *guide_curve_; }
  Curve& guide_curve() { return *guide_curve_; }
  const Curve& post_global_tone_curve() const { return *post_global_tone_curve_; }
  Curve& post_global_tone_curve() { return *post_global_tone_curve_; }

  // Makes the mapping change nothing. Skips parts that have no data.
  void SetIdentity();

  // Writes `count` gains, output over input, at evenly spaced lumas from 0 to 1, with all cells averaged.
  // InvalidArgument for fewer than two gains or an unsupported layout; FailedPrecondition without data.
  Status GetGlobalToneMap(int count, float* gains) const;
  bool IsScaledDownDezoriEnabled() const { return is_scaled_down_dezori_enabled_; }
  void SetScaledDownDezoriEnabled(bool enabled) { is_scaled_down_dezori_enabled_ = enabled; }

 private:
  std::shared_ptr<Grid> grid_;
  std::shared_ptr<Curve> guide_curve_;
  std::shared_ptr<Curve> post_global_tone_curve_;
  bool is_scaled_down_dezori_enabled_ = false;
};

struct XylGridSizes {
  int32_t x = 0;
  int32_t y = 0;
  int32_t l = 0;
};

struct LtmDataV1AllocationOptions {
  std::variant<LocalToneMappingGridSize, XylGridSizes, LocalToneMappingDataV1::GridDesc> grid_dimensions_descriptor =
      LocalToneMappingGridSize::kDefault;
  bool allocate_post_global_tone_curve = false;
};

// InvalidArgument for sizes below 1 and for a grid of more than INT32_MAX bytes.
StatusOr<LocalToneMappingDataV1::GridDesc> GetGridDescFromOptions(const LtmDataV1AllocationOptions& options);

// The memory is zeroed.
StatusOr<std::unique_ptr<LocalToneMappingDataV1>> HeapAllocateLocalToneMappingDataV1();
StatusOr<std::unique_ptr<LocalToneMappingDataV1>> HeapAllocateLocalToneMappingDataV1(
    const LtmDataV1AllocationOptions& options);

// Descriptors of the curves that every allocation function makes.
inline constexpr LocalToneMappingDataV1::CurveDesc kLtmGuideCurveDesc = {
    128, 4, LocalToneMappingDataV1::SamplingType::kBinCenter};
inline constexpr LocalToneMappingDataV1::CurveDesc kLtmPostGlobalToneCurveDesc = {
    129, 4, LocalToneMappingDataV1::SamplingType::kBinEdge};

}  // namespace rezaz
