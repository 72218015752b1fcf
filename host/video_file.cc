#include "host/video_file.h"

#include <fmt/format.h>
#include <libyuv/convert.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string_view>
#include <tuple>
#include <utility>

namespace host {
namespace {

constexpr std::string_view kFrameHeader = "FRAME\n";
constexpr size_t kStepOfP010 = 4;  // bytes from one Cb sample to the next

void AppendPlanes(const android_ycbcr& planes, int width, int height, std::string& frame) {
  const int chroma_width = (width + 1) / 2;
  const size_t luma_size = size_t{1} * width * height;
  const size_t chroma_size = size_t{1} * chroma_width * ((height + 1) / 2);
  frame.resize(kFrameHeader.size() + luma_size + 2 * chroma_size);
  uint8_t* const luma = reinterpret_cast<uint8_t*>(&frame[kFrameHeader.size()]);
  libyuv::Android420ToI420(static_cast<uint8_t*>(planes.y), planes.ystride, static_cast<uint8_t*>(planes.cb),
                           planes.cstride, static_cast<uint8_t*>(planes.cr), planes.cstride, planes.chroma_step, luma,
                           width, luma + luma_size, chroma_width, luma + luma_size + chroma_size, chroma_width, width,
                           height);
}

// In a file the 10 bits stand at the bottom of 16, in a buffer at the top.
void AppendP010Plane(const void* plane, size_t stride, int step, int width, int height, std::string& frame) {
  for (int y = 0; y < height; ++y) {
    const auto* const row = reinterpret_cast<const uint16_t*>(static_cast<const uint8_t*>(plane) + y * stride);
    for (int x = 0; x < width; ++x) {
      const int sample = row[x * step] >> 6;
      frame += {static_cast<char>(sample & 0xFF), static_cast<char>(sample >> 8)};
    }
  }
}

}  // namespace

VideoFile::VideoFile(std::string path, uint32_t width, uint32_t height, uint32_t frames_per_second)
    : path_(std::move(path)),
      draft_path_(fmt::format("{}.{}.part", path_, getpid())),
      width_(width),
      height_(height),
      frames_per_second_(frames_per_second) {}

VideoFile::~VideoFile() { unlink(draft_path_.c_str()); }

std::optional<uint64_t> VideoFile::Append(buffer_handle_t buffer, std::string* error) {
  std::string bytes = EncodeFrame(buffer);
  if (bytes.empty()) return 0;
  if (draft_ == nullptr) {
    draft_.reset(std::fopen(draft_path_.c_str(), "wxe"));
    // Without a buffer, what has been written is in the file.
    if (draft_ != nullptr) std::setvbuf(draft_.get(), nullptr, _IONBF, 0);
    bytes.insert(0, fmt::format("YUV4MPEG2 W{} H{} F{}:1 Ip A1:1 {} XCOLORRANGE=FULL\n", width_, height_,
                                frames_per_second_, has_10_bits_ ? "C420p10 XYSCSS=420P10" : "C420jpeg"));
  }
  if (draft_ != nullptr && std::fwrite(bytes.data(), bytes.size(), 1, draft_.get()) == 1) {
    whole_bytes_ += bytes.size();
    return bytes.size();
  }
  *error = DescribeFailure();
  if (draft_ != nullptr) std::ignore = ftruncate(fileno(draft_.get()), whole_bytes_);
  return std::nullopt;
}

bool VideoFile::Finish(std::string* error) {
  if (whole_bytes_ == 0 || draft_ == nullptr) return true;
  const bool closed = std::fclose(draft_.release()) == 0;
  if (!closed) *error = DescribeFailure();
  if (std::rename(draft_path_.c_str(), path_.c_str()) == 0) return closed;
  *error = fmt::format("cannot write {}: {}", path_, std::strerror(errno));
  return false;
}

std::string VideoFile::DescribeFailure() const {
  return fmt::format("cannot write {}{}: {}", whole_bytes_ > 0 ? "all of " : "", path_, std::strerror(errno));
}

std::string VideoFile::EncodeFrame(buffer_handle_t buffer) {
  using aidl::android::hardware::graphics::common::BufferUsage;
  android::GraphicBufferMapper& mapper = android::GraphicBufferMapper::get();
  android_ycbcr planes;
  if (mapper.lockYCbCr(buffer, static_cast<uint64_t>(BufferUsage::CPU_READ_OFTEN), {width_, height_}, &planes) !=
      android::OK) {
    return {};
  }
  has_10_bits_ = planes.chroma_step == kStepOfP010;
  std::string frame(kFrameHeader);
  if (has_10_bits_) {
    AppendP010Plane(planes.y, planes.ystride, 1, width_, height_, frame);
    for (const void* const chroma : {planes.cb, planes.cr}) {
      AppendP010Plane(chroma, planes.cstride, 2, width_ / 2, height_ / 2, frame);
    }
  } else {
    AppendPlanes(planes, width_, height_, frame);
  }
  mapper.unlock(buffer);
  return frame;
}

}  // namespace host
