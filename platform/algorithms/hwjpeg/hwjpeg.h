// The library of the chip's JPEG encoder. This one encodes with libjpeg, at once; like the hardware it knows of an
// image only its format, size and paddings. While "vendor.camera.sim.jpeg_encoder_fault" is 1, every job fails.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <vector>

#include "platform/algorithms/hwjpeg/hwjpeg_exif.h"
#include "platform/thread/mutex.h"

namespace rezaz {

constexpr uint32_t Fourcc(const char (&code)[5]) { return code[0] | code[1] << 8 | code[2] << 16 | code[3] << 24; }

// The planes follow one another without a gap; those of an "M" format each have a buffer.
inline constexpr uint32_t kHwJpegGrey = Fourcc("GREY");
inline constexpr uint32_t kHwJpegYv12 = Fourcc("YV12");  // Y, Cr, Cb
inline constexpr uint32_t kHwJpegYv12M = Fourcc("YM21");
inline constexpr uint32_t kHwJpegNv12 = Fourcc("NV12");
inline constexpr uint32_t kHwJpegNv12M = Fourcc("NM12");
inline constexpr uint32_t kHwJpegNv21 = Fourcc("NV21");
inline constexpr uint32_t kHwJpegNv21M = Fourcc("NM21");

inline constexpr uint32_t kHwJpegOutput420 = Fourcc("JPG0");
inline constexpr uint32_t kHwJpegOutputGrey = Fourcc("JPGG");

// What the encoder has been told of one image.
struct HwJpegInput {
  struct Memory {
    int fd = -1;
    const char* address = nullptr;  // without a descriptor
    int size = 0;
  };

  int width = 0;
  int height = 0;
  int quality = 90;
  std::vector<Memory> buffers;
  std::vector<uint8_t> padding;  // after each row of luma, Cb and Cr, or of luma and chroma
};

class HwJpegCompressor {
 public:
  explicit HwJpegCompressor(HwJpegInput& image) : image_(image) {}
  bool SetQuality(unsigned quality, unsigned secondary_quality);

 private:
  HwJpegInput& image_;
};

// All calls are made under its lock. Setters answer 0 when they have taken the value.
class HwJpegEncoder : public platform::Mutex {
 public:
  void SetInputFormat(uint32_t format) { input_format_ = format; }
  int setJpegFormat(int format);
  void SetImageSize(int width, int height);
  HwJpegCompressor& GetCompressor() { return compressor_; }

  // As many as the input format has buffers.
  int setInBuf(int* fds, int* sizes) { return SetBuffers(image_, fds, nullptr, sizes); }
  int setInBuf(char** buffers, int* sizes) { return SetBuffers(image_, nullptr, buffers, sizes); }
  int setPadding(const unsigned char* padding, unsigned int num_planes) {
    return SetPadding(image_, padding, num_planes);
  }

 protected:
  int SetBuffers(HwJpegInput& image, const int* fds, char* const* addresses, const int* sizes) const;
  int SetPadding(HwJpegInput& image, const unsigned char* padding, unsigned int num_planes) const;

  uint32_t input_format_ = 0;
  uint32_t output_format_ = 0;
  HwJpegInput image_;

 private:
  HwJpegCompressor compressor_{image_};
};

// Adds EXIF with a thumbnail, which has the format of the image.
class HwJpegEncoderForCamera : public HwJpegEncoder {
 public:
  explicit HwJpegEncoderForCamera(bool /*back_to_back*/) {}

  int setThumbnailSize(int width, int height);
  int setThumbnailQuality(int quality);
  int setInBuf2(int* fds, int* sizes) { return SetBuffers(thumbnail_, fds, nullptr, sizes); }
  int setInBuf2(char** buffers, int* sizes) { return SetBuffers(thumbnail_, nullptr, buffers, sizes); }
  int setThumbnailPadding(const unsigned char* padding, unsigned int num_planes) {
    return SetPadding(thumbnail_, padding, num_planes);
  }

  // Starts a job that writes to `*out`, and forgets the buffers. Not 0 when one is missing or too small, the output
  // included. A thumbnail that is too large for its segment loses quality, and at last is left out.
  int encode(int* capacity, HwJpegExif* exif, int out_fd, char** out, HwJpegAppInfo* extra);

  // The bytes that were written; negative when the job has failed.
  ssize_t WaitForCompression();

 private:
  HwJpegInput thumbnail_;
  ssize_t result_ = -1;
};

}  // namespace rezaz
