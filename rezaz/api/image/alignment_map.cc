#include "rezaz/api/image/alignment_map.h"

#include <array>
#include <cstring>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr int kRowAlignmentBytes = 32;

// A new buffer with what `convert` makes of each entry of the map.
template <typename Convert>
StatusOr<std::unique_ptr<BufferMapping>> Unpack(const AlignmentMap& map, Allocator& allocator, const char* caller,
                                                Convert convert, std::shared_ptr<Buffer>* buffer) {
  using Unpacked = decltype(convert(AlignmentMapEntry()));
  RETURN_IF_ERROR(Fence::GetStatus(map)) << "Only a completed alignment map can be unpacked";
  const uint64_t count = static_cast<uint64_t>(map.GetRowStride()) * map.GetHeight();
  ASSIGN_OR_RETURN(const auto source,
                   map.GetBuffer()->Map(0, count * sizeof(AlignmentMapEntry), BufferAccessMode::kRead));
  ASSIGN_OR_RETURN(*buffer, AllocateBuffer(allocator, count * sizeof(Unpacked), kAllocHeap, GetDoneFenceFactory(),
                                           {.name = caller}));
  ASSIGN_OR_RETURN(auto target, (*buffer)->Map(0, count * sizeof(Unpacked), BufferAccessMode::kReadWrite));
  const uint8_t* const entries = source->GetData();
  uint8_t* const results = target->GetData();
  for (uint64_t i = 0; i < count; ++i) {
    AlignmentMapEntry entry;
    std::memcpy(&entry.value, entries + i * sizeof(entry), sizeof(entry));
    const Unpacked unpacked = convert(entry);
    std::memcpy(results + i * sizeof(unpacked), &unpacked, sizeof(unpacked));
  }
  return target;
}

}  // namespace

std::shared_ptr<AlignmentMap> AlignmentMap::Make(Size image_size, std::shared_ptr<Buffer> buffer, EntryType, int level,
                                                 int tile_size) {
  return std::make_shared<AlignmentMap>(image_size, std::move(buffer), level, tile_size);
}

AlignmentMap::AlignmentMap(Size image_size, std::shared_ptr<Buffer> buffer, int level, int tile_size)
    : image_size_(image_size), buffer_(std::move(buffer)), level_(level) {
  CHECK(buffer_ != nullptr);
  CHECK(tile_size > 0 && level >= 0 && level < 32) << "level " << level << ", tile size " << tile_size;
  const int64_t block_size = int64_t{tile_size} << level;
  blocks_ = {static_cast<int32_t>(DivideRoundUp(image_size.width, block_size)),
             static_cast<int32_t>(DivideRoundUp(image_size.height, block_size))};
}

int AlignmentMap::GetRowStride() const {
  return static_cast<int>(AlignUp(GetWidth(), kRowAlignmentBytes / GetBytesPerEntry()));
}

StatusOr<std::unique_ptr<BufferMapping>> AlignmentMap::UnpackMotionVectors(Allocator& allocator,
                                                                           std::shared_ptr<Buffer>* buffer) const {
  const auto to_vector = [](AlignmentMapEntry entry) { return std::array<int32_t, 2>{entry.x(), entry.y()}; };
  return Unpack(*this, allocator, "AlignmentMap::UnpackMotionVectors", to_vector, buffer);
}

StatusOr<std::unique_ptr<BufferMapping>> AlignmentMap::UnpackMatchingErrors(Allocator& allocator,
                                                                            std::shared_ptr<Buffer>* buffer) const {
  const auto to_error = [](AlignmentMapEntry entry) { return entry.matching_error(); };
  return Unpack(*this, allocator, "AlignmentMap::UnpackMatchingErrors", to_error, buffer);
}

HdrWeightMap::HdrWeightMap(Size size, int stride, std::shared_ptr<Buffer> buffer)
    : size_(size), stride_(stride), buffer_(std::move(buffer)) {}

uint64_t HdrWeightMap::GetBufferSizeFromImageSize(Size image_size, int x_factor, int y_factor, int extra_columns,
                                                  int extra_rows) {
  CHECK(x_factor > 0 && y_factor > 0);
  return (DivideRoundUp(image_size.width, x_factor) + extra_columns) *
         (DivideRoundUp(image_size.height, y_factor) + extra_rows);
}

}  // namespace rezaz
