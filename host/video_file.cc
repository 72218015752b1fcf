#include "host/video_file.h"

#include <fmt/format.h>
#include <libyuv/convert.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string_view>
#include <utility>

namespace host {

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
    bytes.insert(0, fmt::format("YUV4MPEG2 W{} H{} F{}:1 Ip A1:1 C420jpeg XCOLORRANGE=FULL\n", width_, height_,
                                frames_per_second_));
  }
  if (draft_ != nullptr && std::fwrite(bytes.data(), bytes.size(), 1, draft_.get()) == 1) return bytes.size();
  Abandon(error);
  return std::nullopt;
}

bool VideoFile::Finish(std::string* error) {
  if (draft_ == nullptr) return true;
  if (std::fclose(draft_.release()) == 0 && std::rename(draft_path_.c_str(), path_.c_str()) == 0) return true;
  Abandon(error);
  return false;
}

void VideoFile::Abandon(std::string* error) {
  *error = fmt::format("cannot write {}: {}", path_, std::strerror(errno));
  draft_.reset();
}

std::string VideoFile::EncodeFrame(buffer_handle_t buffer) const {
  using aidl::android::hardware::graphics::common::BufferUsage;
  constexpr std::string_view kFrameHeader = "FRAME\n";
  android::GraphicBufferMapper& mapper = android::GraphicBufferMapper::get();
  android_ycbcr planes;
  if (mapper.lockYCbCr(buffer, static_cast<uint64_t>(BufferUsage::CPU_READ_OFTEN), {width_, height_}, &planes) !=
      android::OK) {
    return {};
  }
  const int chroma_width = (width_ + 1) / 2;
  const size_t luma_size = size_t{1} * width_ * height_;
  const size_t chroma_size = size_t{1} * chroma_width * ((height_ + 1) / 2);
  std::string frame(kFrameHeader);
  frame.resize(kFrameHeader.size() + luma_size + 2 * chroma_size);
  uint8_t* const luma = reinterpret_cast<uint8_t*>(&frame[kFrameHeader.size()]);
  libyuv::Android420ToI420(static_cast<uint8_t*>(planes.y), planes.ystride, static_cast<uint8_t*>(planes.cb),
                           planes.cstride, static_cast<uint8_t*>(planes.cr), planes.cstride, planes.chroma_step, luma,
                           width_, luma + luma_size, chroma_width, luma + luma_size + chroma_size, chroma_width, width_,
                           height_);
  mapper.unlock(buffer);
  return frame;
}

}  // namespace host
