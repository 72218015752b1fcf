// Writes the frames of a YUV stream into one YUV4MPEG2 file, which common players open.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>

#include "platform/camera_framework/hal_types.h"

namespace host {

// The file appears when it is finished, and only with a frame in it. When it cannot be written further, what it has
// stays.
class VideoFile {
 public:
  VideoFile(std::string path, uint32_t width, uint32_t height, uint32_t frames_per_second);
  ~VideoFile();

  // Returns the number of bytes added; 0 when the buffer holds no picture. Nothing, and *error, when the file cannot be
  // written; it then ends with the frame before.
  std::optional<uint64_t> Append(buffer_handle_t buffer, std::string* error);

  // False, and *error, when the file cannot be written.
  bool Finish(std::string* error);

 private:
  std::string EncodeFrame(buffer_handle_t buffer);
  std::string DescribeFailure() const;  // by errno

  const std::string path_;
  const std::string draft_path_;
  const int width_;
  const int height_;
  const uint32_t frames_per_second_;
  bool has_10_bits_ = false;  // a sample, as the buffers have them
  uint64_t whole_bytes_ = 0;  // up to the end of the last whole frame
  std::unique_ptr<FILE, decltype(&std::fclose)> draft_{nullptr, std::fclose};
};

}  // namespace host
