/*
 * Maps a framework buffer for reading, chooses an encoder by the format of its stream, and builds
 * the complete file in memory before anything reaches the disk. Raw and P010 pictures go through
 * one writer of two-byte samples, other YUV pictures through libyuv to eight bits, and a JPEG is
 * cut out of its buffer. An empty string means that there is no picture, and it passes through all
 * layers as such. Files are written under a draft name and then renamed, so that a reader sees the
 * old content or the new but no part of it.
 */
#include "host/image_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <libyuv.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <vector>

namespace host {
namespace {

using aidl::android::hardware::graphics::common::BufferUsage;
using android::GraphicBufferMapper;
using android::ui::PixelFormat;
using android::vorivu_camera_hal::HalStream;
using android::vorivu_camera_hal::Stream;

constexpr auto kRead = static_cast<uint64_t>(BufferUsage::CPU_READ_OFTEN);

// A buffer while it is mapped for reading.
struct Image {
  int width;
  int height;
  // Valid only between the lock and the unlock in EncodeImageFile, so an encoder must copy what it
  // returns.
  const uint8_t* data;
  std::vector<android::ui::PlaneLayout> planes;
};

// Copies byte by byte because the address need not be aligned for T, as with a trailer at an
// arbitrary end of a buffer.
template <typename T>
T Load(const uint8_t* address) {
  T value;
  std::memcpy(&value, address, sizeof(value));
  return value;
}

std::string EncodeJpeg(const Image& image, size_t buffer_size) {
  constexpr size_t kTrailerSize = 8;
  constexpr uint16_t kTrailerId = 0x00FF;
  // The first check keeps the subtraction below from wrapping around, the second keeps the trailer
  // within the mapped memory.
  if (buffer_size < kTrailerSize || std::cmp_greater(buffer_size, image.planes[0].totalSizeInBytes)) return {};
  const uint8_t* const trailer = image.data + buffer_size - kTrailerSize;
  const auto size = Load<uint32_t>(trailer + 4);
  // The trailer fills the last eight bytes, with its id at offset 0 and the JPEG size at offset 4.
  // In a buffer of 12 bytes, a size of up to 4 is accepted, as a larger one would run into the
  // trailer.
  if (Load<uint16_t>(trailer) != kTrailerId || size > buffer_size - kTrailerSize) return {};
  return std::string(image.data, image.data + size);
}

// PGM (one channel) or PPM (three) of two bytes a sample. `sample` takes a row and an index within it.
std::string EncodeWideSamples(const Image& image, int channels, int maximum, auto sample) {
  // The two formats use two bytes a sample, the high one first, only when the maximum is above
  // 255, so callers must pass at least 256.
  std::string file = fmt::format("P{}\n{} {}\n{}\n", channels == 1 ? 5 : 6, image.width, image.height, maximum);
  const size_t header_size = file.size();
  // Starting with size_t makes the whole product 64 bits wide on a 64-bit system, where int could
  // overflow for a large picture.
  file.resize(header_size + size_t{2} * channels * image.width * image.height);
  char* out = &file[header_size];
  for (int y = 0; y < image.height; ++y) {
    for (int i = 0; i < channels * image.width; ++i) {
      // A sample above the maximum named in the header would make the file invalid, so it is cut
      // to that.
      const int value = std::min<int>(sample(y, i), maximum);
      *out++ = static_cast<char>(value >> 8);
      *out++ = static_cast<char>(value);
    }
  }
  return file;
}

// Groups of whole bytes with the high bits of their pixels, then one byte with the low bits of all of them.
template <int kBits>
std::string EncodePackedRaw(const Image& image) {
  // Ten bits give groups of four pixels in five bytes, twelve bits give two pixels in three.
  constexpr int kLowBits = kBits - 8;
  constexpr int kGroup = 8 / kLowBits;
  const int64_t stride = image.planes[0].strideInBytes;
  return EncodeWideSamples(image, 1, (1 << kBits) - 1, [data = image.data, stride](int y, unsigned x) {
    // For ten bits, x = 5 lies in the second group, which starts at byte 5, and is the second
    // pixel of it. The stride is used for each row because rows may be padded.
    const uint8_t* const group = data + y * stride + x / kGroup * (kGroup + 1);
    // The first pixel has the lowest bits of the shared byte. With twelve bits, the bytes 0x12,
    // 0x45, 0x63 give 0x123 and 0x456.
    return group[x % kGroup] << kLowBits | (group[kGroup] >> (x % kGroup * kLowBits) & ((1 << kLowBits) - 1));
  });
}

std::string EncodeRaw16(const Image& image, int32_t white_level) {
  // Below 256 a viewer would expect samples of one byte.
  return EncodeWideSamples(image, 1, std::clamp(white_level, 0x100, 0xFFFF), [&](int y, int x) {
    return Load<uint16_t>(image.data + y * image.planes[0].strideInBytes + 2 * x);
  });
}

const libyuv::YuvConstants* CoefficientsOf(android::ui::Dataspace data_space) {
  enum Standard { kBt709 = 1, kBt2020 = 6, kBt2020ConstantLuminance = 7 };
  constexpr int kLimitedRange = 2;
  const auto bits = static_cast<uint32_t>(data_space);
  // A range that is not marked as limited, an unspecified one included, is treated as full. For
  // example, 0x10010000 has range 2 and standard 1, which selects the limited BT.709 coefficients.
  const bool limited = (bits >> 27 & 0x7) == kLimitedRange;
  switch (bits >> 16 & 0x3F) {
    case kBt709: return limited ? &libyuv::kYuvH709Constants : &libyuv::kYuvF709Constants;
    case kBt2020:
    case kBt2020ConstantLuminance: return limited ? &libyuv::kYuv2020Constants : &libyuv::kYuvV2020Constants;
    // An unspecified standard ends up here too and is taken as BT.601.
    default: return limited ? &libyuv::kYuvI601Constants : &libyuv::kYuvJPEGConstants;
  }
}

std::string EncodeYuv(const Image& image, buffer_handle_t buffer, const libyuv::YuvConstants* coefficients) {
  android_ycbcr planes;
  // This lock reports where each chroma plane starts and how far apart its samples are, so either
  // chroma order works. It comes on top of the one that EncodeImageFile holds, and has an unlock
  // of its own.
  if (GraphicBufferMapper::get().lockYCbCr(buffer, kRead, {image.width, image.height}, &planes) != android::OK)
    return {};
  std::vector<uint8_t> argb(size_t{4} * image.width * image.height);
  libyuv::Android420ToARGBMatrix(static_cast<uint8_t*>(planes.y), planes.ystride, static_cast<uint8_t*>(planes.cb),
                                 planes.cstride, static_cast<uint8_t*>(planes.cr), planes.cstride, planes.chroma_step,
                                 argb.data(), 4 * image.width, coefficients, image.width, image.height);
  GraphicBufferMapper::get().unlock(buffer);

  std::string file = fmt::format("P6\n{} {}\n255\n", image.width, image.height);
  const size_t header_size = file.size();
  file.resize(header_size + size_t{3} * image.width * image.height);
  // In libyuv, ARGB lies in memory as blue, green, red, alpha, while RAW is red, green, blue, the
  // order that a PPM needs.
  libyuv::ARGBToRAW(argb.data(), 4 * image.width, reinterpret_cast<uint8_t*>(&file[header_size]), 3 * image.width,
                    image.width, image.height);
  return file;
}

std::string EncodeP010(const Image& image, const libyuv::YuvConstants* coefficients) {
  if (image.planes.size() < 2) return {};
  const auto samples = [&](int plane) {
    return reinterpret_cast<const uint16_t*>(image.data + image.planes[plane].offsetInBytes);
  };
  std::vector<uint32_t> pixels(size_t{1} * image.width * image.height);  // ten bits each of blue, green, red
  // The source strides are counted in samples of 16 bits and hence halved; that of the destination
  // stays in bytes.
  libyuv::P010ToAR30Matrix(samples(0), image.planes[0].strideInBytes / 2, samples(1), image.planes[1].strideInBytes / 2,
                           reinterpret_cast<uint8_t*>(pixels.data()), 4 * image.width, coefficients, image.width,
                           image.height);
  // Index i runs over channels, so i / 3 is the pixel and i % 3 the channel: shifts of 20, 10 and
  // 0 pick red, green and blue.
  return EncodeWideSamples(
      image, 3, 1023, [&](size_t y, int i) { return pixels[y * image.width + i / 3] >> (20 - 10 * (i % 3)) & 0x3FF; });
}

// Returns 0 or an error number.
int ReplaceFile(const std::string& path, const std::string& content) {
  // The draft is in the same directory as its target, since a rename cannot cross file systems.
  // The process id keeps drafts of different processes apart.
  const std::string draft = fmt::format("{}.{}.part", path, getpid());
  const int fd = open(draft.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0666);
  if (fd < 0) return errno;
  int failure = android::base::WriteFully(fd, content.data(), content.size()) ? 0 : errno;
  // A write error may show only at the close, so it counts as well, but it does not hide an
  // earlier one.
  if (close(fd) != 0 && failure == 0) failure = errno;
  if (failure == 0 && std::rename(draft.c_str(), path.c_str()) != 0) failure = errno;
  if (failure != 0) unlink(draft.c_str());
  return failure;
}

}  // namespace

std::string EncodeImageFile(const Stream& stream, const HalStream& hal_stream, buffer_handle_t buffer,
                            int32_t white_level) {
  GraphicBufferMapper& mapper = GraphicBufferMapper::get();
  Image image = {.width = static_cast<int>(stream.width), .height = static_cast<int>(stream.height)};
  void* data = nullptr;
  // The lock comes last in the condition, so this early return leaves nothing locked.
  if (mapper.getPlaneLayouts(buffer, &image.planes) != android::OK || image.planes.empty() ||
      mapper.lock(buffer, kRead, {image.width, image.height}, &data) != android::OK) {
    return {};
  }
  image.data = static_cast<const uint8_t*>(data);

  // The encoders return into this function, so whichever way they end, the one unlock below is
  // reached.
  std::string file = [&] {
    switch (stream.format) {
      case PixelFormat::BLOB: return EncodeJpeg(image, stream.buffer_size);
      case PixelFormat::RAW10: return EncodePackedRaw<10>(image);
      case PixelFormat::RAW12: return EncodePackedRaw<12>(image);
      case PixelFormat::RAW16: return EncodeRaw16(image, white_level);
      case PixelFormat::YCBCR_P010: return EncodeP010(image, CoefficientsOf(hal_stream.override_data_space));
      default: return EncodeYuv(image, buffer, CoefficientsOf(hal_stream.override_data_space));
    }
  }();
  mapper.unlock(buffer);
  return file;
}

bool WriteWholeFile(const std::string& path, const std::string& content, std::string* error) {
  const int failure = ReplaceFile(path, content);
  if (failure != 0) *error = fmt::format("cannot write {}: {}", path, std::strerror(failure));
  return failure == 0;
}

std::optional<uint64_t> WriteImageFile(const std::string& path, const Stream& stream, const HalStream& hal_stream,
                                       buffer_handle_t buffer, int32_t white_level, std::string* error) {
  const std::string file = EncodeImageFile(stream, hal_stream, buffer, white_level);
  // Without a picture nothing is written: the result is 0, *error is left alone and a file already
  // at the path stays.
  if (!file.empty() && !WriteWholeFile(path, file, error)) return std::nullopt;
  return file.size();
}

}  // namespace host
