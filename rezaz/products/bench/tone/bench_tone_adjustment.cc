#include "rezaz/products/bench/tone/bench_tone_adjustment.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

#include "rezaz/api/status/status_builder.h"

namespace rezaz::bench {
namespace {

// What `from` lacks stays as it is.
template <typename Part>
void Copy(const Part& from, Part& to) {
  const int32_t size = to.GetDesc().GetBufferSize();
  if (from.GetData() != nullptr && from.GetDesc().GetBufferSize() == size)
    std::memcpy(to.GetData(), from.GetData(), size);
}

class CurveScaler : public ToneAdjustmentContext {
 public:
  StatusOr<std::shared_ptr<LocalToneMappingDataV1>> Process(const ToneAdjustmentInput& input) override {
    const float factor = input.tone_tag_floats ? input.tone_tag_floats->front() : 1;
    if (factor == 1 || !std::isfinite(factor)) return input.ltm_data;

    const LocalToneMappingDataV1& original = *input.ltm_data;
    ASSIGN_OR_RETURN(std::shared_ptr<LocalToneMappingDataV1> adjusted,
                     HeapAllocateLocalToneMappingDataV1({.grid_dimensions_descriptor = original.grid().GetDesc(),
                                                         .allocate_post_global_tone_curve = true}));
    adjusted->SetIdentity();
    adjusted->SetScaledDownDezoriEnabled(original.IsScaledDownDezoriEnabled());
    LocalToneMappingDataV1::Curve& curve = adjusted->post_global_tone_curve();
    Copy(original.grid(), adjusted->grid());
    Copy(original.guide_curve(), adjusted->guide_curve());
    Copy(original.post_global_tone_curve(), curve);
    for (float& value : std::span(static_cast<float*>(curve.GetData()), curve.GetDesc().num_entries)) {
      value = std::clamp(value * factor, 0.0F, 1.0F);
    }
    return adjusted;
  }
};

}  // namespace

StatusOr<std::unique_ptr<ToneAdjustmentContext>> BenchToneAdjustment::CreateContext(const ContextOptions&) {
  return std::unique_ptr<ToneAdjustmentContext>(std::make_unique<CurveScaler>());
}

}  // namespace rezaz::bench
