#include "platform/algorithms/hwjpeg/hwjpeg.h"

#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include <jpeglib.h>
#include <libyuv/planar_functions.h>

#include "platform/android/simulated_world.h"

namespace rezaz {
namespace {

constexpr size_t kMaxSegmentData = 65533;
constexpr int kThumbnailQualityStep = 10;

struct Layout {
  uint32_t format;
  unsigned planes;
  unsigned buffers;
  bool cr_first;
};
constexpr Layout kLayouts[] = {
    {kHwJpegGrey, 1, 1, false},  {kHwJpegYv12, 3, 1, true}, {kHwJpegYv12M, 3, 3, true}, {kHwJpegNv12, 2, 1, false},
    {kHwJpegNv12M, 2, 2, false}, {kHwJpegNv21, 2, 1, true}, {kHwJpegNv21M, 2, 2, true},
};

const Layout* FindLayout(uint32_t format) {
  const Layout* const found = std::ranges::find(kLayouts, format, &Layout::format);
  return found != std::end(kLayouts) ? found : nullptr;
}

struct Plane {
  const uint8_t* Row(int y) const { return data + ptrdiff_t{stride} * std::min(y, rows - 1); }

  const uint8_t* data;
  int stride;
  int rows;
  std::shared_ptr<const uint8_t> mapping;
};

std::shared_ptr<const uint8_t> Map(const HwJpegInput::Memory& memory) {
  if (memory.fd < 0) return {std::shared_ptr<void>(), reinterpret_cast<const uint8_t*>(memory.address)};
  void* const address = mmap(nullptr, memory.size, PROT_READ, MAP_SHARED | MAP_POPULATE, memory.fd, 0);
  if (address == MAP_FAILED) return nullptr;
  return {static_cast<uint8_t*>(address), [size = memory.size](uint8_t* start) { munmap(start, size); }};
}

// In the order of memory. Empty when they do not fit their buffers.
std::vector<Plane> MapPlanes(const HwJpegInput& image, const Layout& layout) {
  const int least = layout.planes > 1 ? 2 : 1;
  if (image.buffers.size() != layout.buffers || image.padding.size() != layout.planes ||
      std::min(image.width, image.height) < least || std::max(image.width, image.height) > JPEG_MAX_DIMENSION) {
    return {};
  }
  std::vector<Plane> planes;
  int64_t offset = 0;
  for (unsigned i = 0; i < layout.planes; ++i) {
    const bool own_buffer = i < layout.buffers;
    const HwJpegInput::Memory& memory = image.buffers[own_buffer ? i : 0];
    std::shared_ptr<const uint8_t> mapping = own_buffer ? Map(memory) : planes.front().mapping;
    if (own_buffer) offset = 0;
    const int bytes = i == 0 ? image.width : image.width / 2 * (layout.planes == 2 ? 2 : 1);
    const int stride = bytes + image.padding[i == 0 ? 0 : layout.planes - i];
    const int rows = i == 0 ? image.height : image.height / 2;
    if (mapping == nullptr || offset + int64_t{stride} * rows > memory.size) return {};
    planes.push_back({mapping.get() + offset, stride, rows, mapping});
    offset += int64_t{stride} * rows;
  }
  return planes;
}

// One row of blocks of a component, whose last column is repeated up to a whole block.
class Strip {
 public:
  Strip(const jpeg_component_info& component, int width)
      : width_(width),
        stride_(component.width_in_blocks * DCTSIZE),
        rows_(component.v_samp_factor * DCTSIZE),
        samples_(stride_ * rows_.size()) {
    for (size_t y = 0; y < rows_.size(); ++y) rows_[y] = &samples_[y * stride_];
  }

  int height() const { return rows_.size(); }
  uint8_t* row(int y) { return rows_[y]; }

  JSAMPARRAY Complete() {
    for (uint8_t* row : rows_) std::fill(row + width_, row + stride_, row[width_ - 1]);
    return rows_.data();
  }

 private:
  int width_;
  int stride_;
  std::vector<JSAMPROW> rows_;
  std::vector<uint8_t> samples_;
};

void WriteStrips(const std::vector<Plane>& planes, bool cr_first, jpeg_compress_struct& jpeg) {
  const int width = jpeg.image_width;
  std::vector<Strip> strips;
  strips.reserve(jpeg.num_components);
  for (int i = 0; i < jpeg.num_components; ++i) strips.emplace_back(jpeg.comp_info[i], i == 0 ? width : width / 2);

  while (jpeg.next_scanline < jpeg.image_height) {
    const int top = jpeg.next_scanline;
    for (int y = 0; y < strips[0].height(); ++y) std::copy_n(planes[0].Row(top + y), width, strips[0].row(y));
    for (int y = 0; strips.size() > 1 && y < DCTSIZE; ++y) {
      uint8_t* const first = strips[cr_first ? 2 : 1].row(y);
      uint8_t* const second = strips[cr_first ? 1 : 2].row(y);
      if (planes.size() == 2) {
        libyuv::SplitUVPlane(planes[1].Row(top / 2 + y), 0, first, 0, second, 0, width / 2, 1);
      } else {
        std::copy_n(planes[1].Row(top / 2 + y), width / 2, first);
        std::copy_n(planes[2].Row(top / 2 + y), width / 2, second);
      }
    }
    std::array<JSAMPARRAY, 3> rows{};
    std::ranges::transform(strips, rows.begin(), &Strip::Complete);
    jpeg_write_raw_data(&jpeg, rows.data(), strips[0].height());
  }
}

// A JPEG without application segments; empty for an image that cannot be read.
std::string Compress(const HwJpegInput& image, const Layout& layout, bool grey, int quality) {
  const std::vector<Plane> planes = MapPlanes(image, layout);
  if (planes.empty()) return {};
  jpeg_error_mgr errors;
  jpeg_compress_struct jpeg;
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_compress(&jpeg);
  unsigned char* bytes = nullptr;
  unsigned long length = 0;
  jpeg_mem_dest(&jpeg, &bytes, &length);
  jpeg.image_width = image.width;
  jpeg.image_height = image.height;
  jpeg.input_components = grey ? 1 : 3;
  jpeg.in_color_space = grey ? JCS_GRAYSCALE : JCS_YCbCr;
  jpeg_set_defaults(&jpeg);
  jpeg_set_quality(&jpeg, quality, /*force_baseline=*/TRUE);
  jpeg.raw_data_in = TRUE;
  jpeg.write_JFIF_header = FALSE;
  jpeg_start_compress(&jpeg, /*write_all_tables=*/TRUE);
  WriteStrips(planes, layout.cr_first, jpeg);
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  const std::unique_ptr<unsigned char, decltype(&std::free)> owner(bytes, std::free);
  return {reinterpret_cast<const char*>(bytes), length};
}

// Empty when the thumbnail cannot be read.
std::optional<std::string> MakeApp1(const HwJpegExif& exif, const HwJpegInput& thumbnail, const Layout& layout,
                                    bool grey) {
  for (int quality = thumbnail.quality; exif.has_thumbnail && quality >= 1; quality -= kThumbnailQualityStep) {
    const std::string jpeg = Compress(thumbnail, layout, grey, quality);
    if (jpeg.empty()) return std::nullopt;
    if (std::string app1 = SerializeHwJpegExif(exif, jpeg); app1.size() <= kMaxSegmentData) return app1;
  }
  return SerializeHwJpegExif(exif, {});
}

bool AppendSegment(int application, const std::string& data, std::string& out) {
  const size_t length = data.size() + 2;
  out +=
      {'\xFF', static_cast<char>(JPEG_APP0 + application), static_cast<char>(length >> 8), static_cast<char>(length)};
  out += data;
  return data.size() <= kMaxSegmentData;
}

bool IsQuality(int quality) { return quality >= 1 && quality <= 100; }

}  // namespace

bool HwJpegCompressor::SetQuality(unsigned quality, unsigned) {
  if (IsQuality(quality)) image_.quality = quality;
  return IsQuality(quality);
}

int HwJpegEncoder::setJpegFormat(int format) {
  output_format_ = format;
  return output_format_ == kHwJpegOutput420 || output_format_ == kHwJpegOutputGrey ? 0 : -1;
}

void HwJpegEncoder::SetImageSize(int width, int height) {
  image_.width = width;
  image_.height = height;
}

int HwJpegEncoder::SetBuffers(HwJpegInput& image, const int* fds, char* const* addresses, const int* sizes) const {
  const Layout* const layout = FindLayout(input_format_);
  if (layout == nullptr) return -1;
  image.buffers.clear();
  for (unsigned i = 0; i < layout->buffers; ++i) {
    image.buffers.push_back({fds != nullptr ? fds[i] : -1, addresses != nullptr ? addresses[i] : nullptr, sizes[i]});
  }
  return 0;
}

int HwJpegEncoder::SetPadding(HwJpegInput& image, const unsigned char* padding, unsigned int num_planes) const {
  const Layout* const layout = FindLayout(input_format_);
  if (layout == nullptr || layout->planes != num_planes) return -1;
  image.padding.assign(padding, padding + num_planes);
  return 0;
}

int HwJpegEncoderForCamera::setThumbnailSize(int width, int height) {
  thumbnail_.width = width;
  thumbnail_.height = height;
  return width > 0 && height > 0 ? 0 : -1;
}

int HwJpegEncoderForCamera::setThumbnailQuality(int quality) {
  if (!IsQuality(quality)) return -1;
  thumbnail_.quality = quality;
  return 0;
}

int HwJpegEncoderForCamera::encode(int* capacity, HwJpegExif* exif, int, char** out, HwJpegAppInfo* extra) {
  constexpr size_t kStartMarkerLength = 2;
  const HwJpegInput image = image_;
  const HwJpegInput thumbnail = thumbnail_;
  image_.buffers.clear();
  thumbnail_.buffers.clear();
  result_ = -1;
  const Layout* const layout = FindLayout(input_format_);
  const bool grey = output_format_ == kHwJpegOutputGrey;
  if (layout == nullptr || (layout->planes == 1 && !grey)) return -1;
  if (platform::SimProperty("jpeg_encoder_fault", 0) != 0) return 0;

  const std::string body = Compress(image, *layout, grey, image.quality);
  if (body.empty()) return -1;
  std::string head = body.substr(0, kStartMarkerLength);
  if (exif != nullptr) {
    const std::optional<std::string> app1 = MakeApp1(*exif, thumbnail, *layout, grey);
    if (!app1 || !AppendSegment(1, *app1, head)) return -1;
  }
  for (size_t i = 0; extra != nullptr && i < extra->segments.size(); ++i) {
    if (!AppendSegment(extra->segments[i].marker, extra->segments[i].data, head)) return -1;
  }
  const ssize_t length = head.size() + body.size() - kStartMarkerLength;
  if (length > *capacity) return -1;
  std::copy(body.begin() + kStartMarkerLength, body.end(), std::ranges::copy(head, *out).out);
  result_ = length;
  return 0;
}

ssize_t HwJpegEncoderForCamera::WaitForCompression() { return std::exchange(result_, -1); }

}  // namespace rezaz
