// Maps with one entry for each block of an image, which the hardware writes when it aligns and merges frames.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/buffer.h"

namespace rezaz {

// The motion of one block.
struct AlignmentMapEntry {
  uint32_t value = 0;  // x in bits 31..20 and y in bits 19..8, both signed; the matching error in bits 7..0

  int x() const { return static_cast<int32_t>(value) >> 20; }
  int y() const { return static_cast<int32_t>(value << 12) >> 20; }
  uint8_t matching_error() const { return static_cast<uint8_t>(value); }
};

// How each block has moved from one image to another.
class AlignmentMap : public FencedObject {
 public:
  enum class EntryType : int32_t { kPacked = 0 };  // AlignmentMapEntry

  // A tile of `tile_size` samples at pyramid level `level` covers a block of tile_size * 2^level pixels. Fatal for a
  // null buffer.
  static std::shared_ptr<AlignmentMap> Make(Size image_size, std::shared_ptr<Buffer> buffer, EntryType type, int level,
                                            int tile_size);
  AlignmentMap(Size image_size, std::shared_ptr<Buffer> buffer, int level, int tile_size);

  // Of the aligned images.
  Size GetImageSize() const { return image_size_; }
  // In blocks, rounded up.
  int GetWidth() const { return blocks_.width; }
  int GetHeight() const { return blocks_.height; }
  // In entries; rows are padded to 32 bytes.
  int GetRowStride() const;
  int GetBytesPerEntry() const { return sizeof(AlignmentMapEntry); }
  int GetLevel() const { return level_; }
  const std::shared_ptr<Buffer>& GetBuffer() const { return buffer_; }
  Fence* GetFence() const override { return buffer_->GetFence(); }

  // Copies of a completed map with the same row stride: two int32 (x, y) or one byte for each entry. They lie in heap
  // memory of `allocator`, which is stored in `*buffer` and may be read and written through the mapping.
  StatusOr<std::unique_ptr<BufferMapping>> UnpackMotionVectors(Allocator& allocator,
                                                               std::shared_ptr<Buffer>* buffer) const;
  StatusOr<std::unique_ptr<BufferMapping>> UnpackMatchingErrors(Allocator& allocator,
                                                                std::shared_ptr<Buffer>* buffer) const;

 private:
  Size image_size_;
  std::shared_ptr<Buffer> buffer_;
  int level_;
  Size blocks_;
};

// The weight with which exposures are merged, one byte for each block.
class HdrWeightMap : public FencedObject {
 public:
  HdrWeightMap(Size size, int stride, std::shared_ptr<Buffer> buffer);

  // For blocks of `x_factor` x `y_factor` pixels.
  static uint64_t GetBufferSizeFromImageSize(Size image_size, int x_factor, int y_factor, int extra_columns,
                                             int extra_rows);

  Size GetSize() const { return size_; }
  // In bytes.
  int GetStride() const { return stride_; }
  const std::shared_ptr<Buffer>& GetBuffer() const { return buffer_; }
  Fence* GetFence() const override { return buffer_ == nullptr ? nullptr : buffer_->GetFence(); }

 private:
  Size size_;
  int stride_;
  std::shared_ptr<Buffer> buffer_;
};

}  // namespace rezaz
