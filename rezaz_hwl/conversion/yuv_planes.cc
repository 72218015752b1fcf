/*
 * Copies an 8-bit YUV 4:2:0 image between buffers whose strides and chroma layouts may differ.
 * Luma goes row by row; chroma goes as whole interleaved rows if both sides order it alike, and
 * otherwise one component at a time.
 */
#include "rezaz_hwl/conversion/yuv_planes.h"

#include <algorithm>
#include <cstring>

namespace rezaz {
namespace {

struct Plane {
  void* data;
  size_t stride;
  // Bytes from one sample to the next: 1 when packed, 2 when Cb and Cr alternate.
  size_t step = 1;

  uint8_t* Row(size_t y) const { return static_cast<uint8_t*>(data) + y * stride; }
};

void CopyPlane(const Plane& from, const Plane& to, size_t samples, size_t rows) {
  for (size_t y = 0; y < rows; ++y) {
    if (from.step == 1 && to.step == 1) {
      std::memcpy(to.Row(y), from.Row(y), samples);
      continue;
    }
    for (size_t x = 0; x < samples; ++x) to.Row(y)[x * to.step] = from.Row(y)[x * from.step];
  }
}

}  // namespace

void CopyYuvPlanes(const android_ycbcr& source, const android_ycbcr& destination, uint32_t width, uint32_t height) {
  CopyPlane({source.y, source.ystride}, {destination.y, destination.ystride}, width, height);

  // With equal order the pairs can be copied as plain bytes from the lower pointer: at width 640,
  // 320 pairs make 640 bytes.
  const bool interleaved_alike = source.chroma_step == 2 && destination.chroma_step == 2 &&
                                 (source.cb < source.cr) == (destination.cb < destination.cr);
  if (interleaved_alike) {
    CopyPlane({std::min(source.cb, source.cr), source.cstride},
              {std::min(destination.cb, destination.cr), destination.cstride}, width, height / 2);
    return;
  }
  // Stepping over the other component's bytes lets this also swap Cb and Cr order.
  for (void* android_ycbcr::* component : {&android_ycbcr::cb, &android_ycbcr::cr}) {
    CopyPlane({source.*component, source.cstride, source.chroma_step},
              {destination.*component, destination.cstride, destination.chroma_step}, width / 2, height / 2);
  }
}

}  // namespace rezaz
