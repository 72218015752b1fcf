/*
 * Keeps one buffer for each level of an image pyramid and derives each level's size and layout on
 * request from the base size and one shared format. MakeFromSpans lays out the levels back to
 * back, cuts a single buffer accordingly and hands the spans to Make. The constructor merges the
 * fences of the buffers once. Accessors check the level first, then subtract the first level to
 * index the buffers, so entries must keep their position even when they are null.
 */
#include "rezaz/api/image/image_pyramid.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/memory/proxy_buffer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

// An int32_t side is below 2^31, so dividing by 2^31 and rounding up gives 1, or 0 for an empty
// side.
constexpr int kMaxLevel = 31;  // where every image has shrunk to one pixel

// Passing this also bounds the number of levels to 1 through 32, so the subtraction in Make cannot
// overflow.
Status CheckLevelRange(int first_level, int last_level) {
  if (0 <= first_level && first_level <= last_level && last_level <= kMaxLevel) return OkStatus();
  return InvalidArgumentError(StrCat("Invalid pyramid levels: ", first_level, " to ", last_level));
}

}  // namespace

StatusOr<std::shared_ptr<ImagePyramid>> ImagePyramid::Make(int first_level, int last_level, Size base_size,
                                                           std::vector<std::shared_ptr<Buffer>> level_buffers,
                                                           std::optional<HalImageFormat> format,
                                                           std::optional<Image::Sideband> sideband) {
  RETURN_IF_ERROR(CheckLevelRange(first_level, last_level));
  const int num_levels = last_level - first_level + 1;
  if (std::ssize(level_buffers) != num_levels) {
    return InvalidArgumentError(StrCat("Pyramid needs ", num_levels, " buffers, got ", level_buffers.size()));
  }
  return std::make_shared<ImagePyramid>(Buffer::Sigil(), first_level, base_size, std::move(level_buffers), format,
                                        std::move(sideband));
}

StatusOr<std::shared_ptr<ImagePyramid>> ImagePyramid::MakeFromSpans(int first_level, int last_level, Size base_size,
                                                                    std::shared_ptr<Buffer> buffer,
                                                                    HalImageFormat format,
                                                                    std::optional<Image::Sideband> sideband) {
  RETURN_IF_ERROR(CheckLevelRange(first_level, last_level));
  std::vector<std::shared_ptr<Buffer>> spans;
  // Counts from the first level, not from level 0: a pyramid that starts at level 2 has that level
  // at byte 0. It is 64 bits wide because levels of less than 2 GiB each can add up to more than
  // 32 bits hold.
  uint64_t offset = 0;
  for (int level = first_level; level <= last_level; ++level) {
    // For YCBCR_420_888 at 64 x 4, level 0 takes 256 + 128 = 384 bytes, so level 1, at 32 x 2,
    // starts at 384 and takes 64 + 32 = 96.
    ASSIGN_OR_RETURN(const ImageFormat level_format,
                     ImageFormat::Make(image_pyramid_utils::GetLevelSize(base_size, level), format));
    ASSIGN_OR_RETURN(spans.emplace_back(),
                     SpanBuffer::Make(buffer, offset, level_format.GetSizeInBytes(), GetSoftwareFenceFactory()));
    offset += level_format.GetSizeInBytes();
  }
  return Make(first_level, last_level, base_size, std::move(spans), format, std::move(sideband));
}

ImagePyramid::ImagePyramid(Buffer::Sigil, int first_level, Size base_size,
                           std::vector<std::shared_ptr<Buffer>> level_buffers, std::optional<HalImageFormat> format,
                           std::optional<Image::Sideband> sideband)
    : first_level_(first_level),
      base_size_(base_size),
      level_buffers_(std::move(level_buffers)),
      format_(format),
      sideband_(std::move(sideband)) {
  // Reads the member, as the parameter of nearly the same name has been moved from. Nulls are
  // erased from this copy only; erasing them from level_buffers_ would shift the index of later
  // levels.
  std::vector<std::shared_ptr<FencedObject>> levels(level_buffers_.begin(), level_buffers_.end());
  std::erase(levels, nullptr);
  fence_ = MergeFences(std::move(levels));
}

Size ImagePyramid::GetLevelSize(int level) const { return image_pyramid_utils::GetLevelSize(base_size_, level); }

StatusOr<int32_t> ImagePyramid::GetLevelStride(int level) const {
  ASSIGN_OR_RETURN(const ImageFormat format, GetLevelFormat(level));
  // The stride of the first component, such as luma or red. It needs no buffer, so a level without
  // one still has a stride.
  return format.components().empty() ? 0 : format.components().front().row_stride_bytes;
}

StatusOr<std::shared_ptr<Buffer>> ImagePyramid::GetBufferForLevel(int level) const {
  RETURN_IF_ERROR(CheckLevel(level));
  // With a first level of 2, level 3 is entry 1.
  const std::shared_ptr<Buffer>& buffer = level_buffers_[level - first_level_];
  if (buffer == nullptr) return NotFoundError(StrCat("Pyramid has no buffer for level ", level));
  return buffer;
}

StatusOr<std::shared_ptr<Image>> ImagePyramid::GetImageForLevel(int level) const {
  // Looked up before the format, so a level without a buffer is NotFound even if the pyramid has
  // no format either.
  ASSIGN_OR_RETURN(std::shared_ptr<Buffer> buffer, GetBufferForLevel(level));
  ASSIGN_OR_RETURN(const ImageFormat format, GetLevelFormat(level));
  return Image::Make(format, sideband_.has_value() ? *sideband_ : Image::Sideband(), {std::move(buffer)});
}

Status ImagePyramid::CheckLevel(int level) const {
  if (level >= first_level_ && level <= GetLastLevel()) return OkStatus();
  return OutOfRangeError(StrCat("Pyramid has no level ", level));
}

StatusOr<ImageFormat> ImagePyramid::GetLevelFormat(int level) const {
  // Must precede GetLevelSize, whose CHECK would end the process on a negative level.
  RETURN_IF_ERROR(CheckLevel(level));
  if (!format_.has_value()) return FailedPreconditionError("Pyramid has no image format");
  return ImageFormat::Make(GetLevelSize(level), *format_);
}

namespace image_pyramid_utils {

Size GetLevelSize(Size base_size, int level) {
  CHECK_GE(level, 0);
  // The cap keeps the shift defined for large levels, and 64 bits are needed because 2^31 does not
  // fit an int. At level 4 the factor is 16, which makes 1920 x 1080 into 120 x 68.
  const int64_t factor = int64_t{1} << std::min(level, kMaxLevel);
  return {static_cast<int32_t>(DivideRoundUp(base_size.width, factor)),
          static_cast<int32_t>(DivideRoundUp(base_size.height, factor))};
}

int32_t GetBufferSizeForFrameInterleavedLevel(Size base_size, int level, int row_alignment, int bits_per_pixel,
                                              int num_frames) {
  const Size size = GetLevelSize(base_size, level);
  // Rounds up to whole bytes, then to the alignment: 960 pixels of 10 bits are 1200 bytes, or 1216
  // when aligned to 64. The width is widened first so that the product in bits does not overflow
  // an int.
  const int64_t row_bytes = AlignUp(DivideRoundUp(int64_t{size.width} * bits_per_pixel, 8), row_alignment);
  const int64_t bytes = row_bytes * size.height * num_frames;
  // A size beyond int32_t ends the process here instead of being cut short by the cast.
  CHECK_LE(bytes, std::numeric_limits<int32_t>::max());
  return static_cast<int32_t>(bytes);
}

}  // namespace image_pyramid_utils
}  // namespace rezaz
