// What the models of the back end do alike with YUV frames: read them through a DMA, scale them, and write them.
// All of it runs in jobs of the model's engine thread.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/machine.h"

namespace imaging_driver {

std::shared_ptr<YuvFrame> MakeYuvFrame(int width, int height);  // with any content

// An image in memory, as the register group of a DMA describes it.
struct YuvSurface {
  // 0 YUYV; 7, 8 two planes of 8 bits, U or V first; 9 three planes; 20, 21 two planes of 4:2:2 in 16 bits; 32, 33
  // P010; 36, 37 two planes of packed 10 bits.
  int format = 7;
  int width = 0;
  int height = 0;
  std::array<uint32_t, 3> strides{};
  std::array<uint64_t, 3> planes{};
  bool compressed = false;
};

struct PixelArea {
  int x = 0;
  int y = 0;
  int width = 0;
  int height = 0;
};

bool IsDmaEnabled(const RegisterBank& bank, uint32_t base);
YuvSurface ReadSurface(const RegisterBank& bank, uint32_t base,
                       int index);  // the group at `base`, address slot `index`

// Null, or false, for a surface that no hardware could take, after a page fault, and for a frame of another size.
YuvFramePtr ReadYuv(DeviceHost& host, const YuvSurface& surface);
bool WriteYuv(DeviceHost& host, const YuvSurface& surface, YuvFramePtr frame);

// The mean of the area downwards, bilinear upwards; the frame itself when nothing changes. Null for a null frame, an
// empty or odd size, and a crop that leaves the frame.
YuvFramePtr Scale(YuvFramePtr frame, const PixelArea& crop, int width, int height);

}  // namespace imaging_driver
