#include "rezaz/api/algo/data_types/saliency_data.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

// The memory holds the two simplified maps, then the heat map, then the mask.
constexpr size_t kSimplifiedHeatMapBytes = SaliencyData::kSimplifiedSize.area() / 2;
constexpr size_t kSimplifiedMaskBytes = SaliencyData::kSimplifiedSize.area() / 8;
constexpr size_t kFullMapsOffset = kSimplifiedHeatMapBytes + kSimplifiedMaskBytes;

size_t FullMapBytes(Size size) { return static_cast<size_t>(size.width) * size.height; }

}  // namespace

StatusOr<std::shared_ptr<SaliencyData>> SaliencyData::Make(Allocator& allocator, Size size,
                                                           const AllocationLogMetadata& log_metadata,
                                                           FenceFactory fence_factory, SaliencyDataSource source) {
  if (size.width < 0 || size.height < 0) return InvalidArgumentErrorBuilder() << "Invalid saliency map size: " << size;
  const uint64_t bytes = kFullMapsOffset + 2 * FullMapBytes(size);
  // The data's fence speaks for the memory too.
  const AllocationSpec spec(bytes, kAllocHeap, GetDoneFenceFactory());
  ASSIGN_OR_RETURN(const auto buffer, AllocateBuffer(allocator, spec, log_metadata));
  ASSIGN_OR_RETURN(auto memory, buffer->Map(0, bytes, BufferAccessMode::kReadWrite));
  std::fill_n(memory->GetData(), bytes, 0);
  std::unique_ptr<Fence> fence = fence_factory ? fence_factory() : std::make_unique<SoftwareFence>();
  return std::make_shared<SaliencyData>(std::move(memory), size, std::move(fence), source);
}

SaliencyData::SaliencyData(std::unique_ptr<BufferMapping> memory, Size size, std::unique_ptr<Fence> fence,
                           SaliencyDataSource source)
    : memory_(std::move(memory)), size_(size), fence_(std::move(fence)), source_(source) {}

std::span<uint8_t> SaliencyData::GetSimplifiedSaliencyHeatMapBuffer() {
  return {memory_->GetData(), kSimplifiedHeatMapBytes};
}

std::span<uint8_t> SaliencyData::GetSimplifiedSaliencySegmentationMaskBuffer() {
  return {memory_->GetData() + kSimplifiedHeatMapBytes, kSimplifiedMaskBytes};
}

std::span<uint8_t> SaliencyData::GetSaliencyHeatMapBuffer() {
  return {memory_->GetData() + kFullMapsOffset, FullMapBytes(size_)};
}

std::span<uint8_t> SaliencyData::GetSaliencySegmentationMaskBuffer() {
  return {memory_->GetData() + kFullMapsOffset + FullMapBytes(size_), FullMapBytes(size_)};
}

}  // namespace rezaz
