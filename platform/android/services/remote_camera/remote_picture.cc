#include "platform/android/services/remote_camera/remote_picture.h"

#include <cmath>

#include "platform/android/graphics.h"
#include "platform/android/log.h"

namespace platform {
namespace {

using aidl::android::hardware::graphics::common::BufferUsage;

struct Yuv {
  uint8_t y;
  uint8_t cb;
  uint8_t cr;
};

// As in a JPEG.
constexpr Yuv FromRgb(double r, double g, double b) {
  const auto round = [](double value) { return static_cast<uint8_t>(value > 255 ? 255 : value + 0.5); };
  return {round(0.299 * r + 0.587 * g + 0.114 * b), round(128 - 0.168736 * r - 0.331264 * g + 0.5 * b),
          round(128 + 0.5 * r - 0.418688 * g - 0.081312 * b)};
}

constexpr Yuv kQuadrants[2][2] = {{FromRgb(255, 0, 0), FromRgb(0, 255, 0)},
                                  {FromRgb(0, 0, 255), FromRgb(255, 255, 255)}};
constexpr Yuv kBlack = FromRgb(0, 0, 0);
constexpr Yuv kWhite = FromRgb(255, 255, 255);
constexpr Yuv kGrey = FromRgb(90, 90, 90);
constexpr Yuv kSkin = FromRgb(200, 140, 110);
constexpr Yuv kShade = FromRgb(110, 75, 60);

// What is dark in a face, on both sides: places and half sizes, in half sizes of the face.
constexpr struct {
  double x, y, half_width, half_height;
} kShades[] = {{0.42, -0.36, 0.26, 0.07}, {0.42, -0.2, 0.17, 0.07}, {0, 0.22, 0.2, 0.05}, {0, 0.46, 0.32, 0.07}};

// `x` and `y` in half sizes of the face, from its middle.
Yuv ColorOfFace(double x, double y) {
  if (std::hypot(x, y) >= 1) return std::hypot(x / 1.22, (y + 0.25) / 1.08) < 1 ? kBlack : kGrey;  // hair
  for (const auto& shade : kShades) {
    if (std::hypot((std::abs(x) - shade.x) / shade.half_width, (y - shade.y) / shade.half_height) < 1) return kShade;
  }
  return kSkin;
}

// At a place in fractions of the picture.
Yuv ColorAt(double x, double y, uint32_t frame_number, bool with_face) {
  if (with_face) return ColorOfFace((x - 0.5) / 0.12, (y - 0.45) / 0.22);
  if (y < kCounterTop || y >= kCounterBottom) return kQuadrants[y < 0.5 ? 0 : 1][x < 0.5 ? 0 : 1];
  const int bit = kCounterBits - 1 - static_cast<int>(x * kCounterBits);
  return (frame_number >> bit & 1) != 0 ? kWhite : kBlack;
}

}  // namespace

void DrawRemotePicture(AHardwareBuffer* buffer, uint32_t frame_number, bool with_face) {
  AHardwareBuffer_Desc description;
  AHardwareBuffer_describe(buffer, &description);
  const auto width = static_cast<int32_t>(description.width);
  const auto height = static_cast<int32_t>(description.height);
  const native_handle_t* const handle = AHardwareBuffer_getNativeHandle(buffer);
  android::GraphicBufferMapper& mapper = android::GraphicBufferMapper::get();
  android_ycbcr planes;
  CHECK_EQ(mapper.lockYCbCr(handle, static_cast<uint64_t>(BufferUsage::CPU_WRITE_OFTEN), {width, height}, &planes),
           android::OK);
  const auto byte = [](void* plane, size_t offset) -> uint8_t& { return static_cast<uint8_t*>(plane)[offset]; };
  for (int32_t y = 0; y < height; ++y) {
    for (int32_t x = 0; x < width; ++x) {
      const Yuv color = ColorAt((x + 0.5) / width, (y + 0.5) / height, frame_number, with_face);
      byte(planes.y, y * planes.ystride + x) = color.y;
      if (x % 2 != 0 || y % 2 != 0 || x / 2 >= width / 2 || y / 2 >= height / 2) continue;
      const size_t chroma = y / 2 * planes.cstride + x / 2 * planes.chroma_step;
      byte(planes.cb, chroma) = color.cb;
      byte(planes.cr, chroma) = color.cr;
    }
  }
  mapper.unlock(handle);
}

}  // namespace platform
