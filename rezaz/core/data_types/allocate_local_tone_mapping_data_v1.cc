#include "rezaz/core/data_types/allocate_local_tone_mapping_data_v1.h"

#include <utility>

#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using Data = LocalToneMappingDataV1;

// A grid or curve in a buffer, which the mapping keeps.
template <typename Base, typename Desc>
class BufferBacked final : public Base {
 public:
  BufferBacked(const Desc& desc, Buffer& buffer)
      : Base(desc), mapping_(buffer.Map(0, buffer.GetSize(), BufferAccessMode::kReadWrite).value_or(nullptr)) {}

  void* GetData() override { return mapping_ != nullptr ? mapping_->GetData() : nullptr; }
  const void* GetData() const override { return mapping_ != nullptr ? mapping_->GetData() : nullptr; }

 private:
  const std::unique_ptr<BufferMapping> mapping_;
};
using BufferBackedGrid = BufferBacked<Data::Grid, Data::GridDesc>;
using BufferBackedCurve = BufferBacked<Data::Curve, Data::CurveDesc>;

}  // namespace

StatusOr<std::unique_ptr<Data>> AllocateLocalToneMappingDataV1(const LtmDataV1AllocationOptions& options,
                                                               Allocator& allocator, AllocationFlags flags) {
  const auto allocate = [&](int32_t size) {
    return AllocateBuffer(allocator, size, flags, GetDoneFenceFactory(), {"AllocateLocalToneMappingDataV1"});
  };
  ASSIGN_OR_RETURN(const Data::GridDesc grid_desc, GetGridDescFromOptions(options));
  ASSIGN_OR_RETURN(const auto grid, allocate(grid_desc.GetBufferSize()),
                   "Failed to allocate LocalToneMappingDataV1 grid buffer");
  ASSIGN_OR_RETURN(const auto guide_curve, allocate(kLtmGuideCurveDesc.GetBufferSize()),
                   "Failed to allocate LocalToneMappingDataV1 guide curve buffer");
  auto post_global_tone_curve = std::make_shared<Data::Curve>(Data::CurveDesc());
  if (options.allocate_post_global_tone_curve) {
    ASSIGN_OR_RETURN(const auto buffer, allocate(kLtmPostGlobalToneCurveDesc.GetBufferSize()),
                     "Failed to allocate LocalToneMappingDataV1 post global tone curve buffer");
    post_global_tone_curve = std::make_shared<BufferBackedCurve>(kLtmPostGlobalToneCurveDesc, *buffer);
  }
  return std::make_unique<Data>(std::make_shared<BufferBackedGrid>(grid_desc, *grid),
                                std::make_shared<BufferBackedCurve>(kLtmGuideCurveDesc, *guide_curve),
                                std::move(post_global_tone_curve));
}

}  // namespace rezaz
