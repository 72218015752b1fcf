// What the tests of the image pipe, the scalers and their controllers share: a simulated machine with its power
// management, and images in memory that its devices reach.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <ostream>

#include "rezaz/api/memory/image.h"
#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {

struct Yuv {  // 8 bits
  int y = 0;
  int u = 0;
  int v = 0;
};
std::ostream& operator<<(std::ostream& out, const Yuv& color);
bool IsNear(const Yuv& a, const Yuv& b, int tolerance = 1);

struct Rgb {  // 14 bits
  uint16_t r = 0;
  uint16_t g = 0;
  uint16_t b = 0;
};

// Outlives its images, and the drivers that hold them.
class BackEndRig : public SimulatedMachine {
 public:
  static constexpr uint8_t kUntouched = 0xA5;

  const std::shared_ptr<DpmBandwidthController>& dpm() const { return dpm_; }

  // Pending, and all of its bytes kUntouched.
  std::shared_ptr<Image> NewImage(const ImageFormat& format, bool two_stage_fence = false) const;
  std::shared_ptr<Image> NewYuv(Size size, HalImageFormat format = HalPixelFormat::YCBCR_420_888,
                                bool two_stage_fence = false) const;

  // Done. A YUV image has 8 bits and two planes.
  std::shared_ptr<Image> PaintYuv(Size size, const std::function<Yuv(int x, int y)>& paint) const;
  std::shared_ptr<Image> PaintRaw(Size size, const std::function<Rgb(int x, int y)>& paint,
                                  ColorFilterArrangement arrangement = ColorFilterArrangement::kRggb,
                                  HalPixelFormat format = HalPixelFormat::RAW16) const;

  size_t WaitingTransactions(const QmisClient& client) const;

 private:
  const std::unique_ptr<QmisClient> allocator_ = OpenClient("top");
  const std::shared_ptr<DpmBandwidthController> dpm_ = std::make_shared<DpmBandwidthController>(OpenClient("dpm"));
};

// An uncompressed YUV image, mapped.
class YuvReader {
 public:
  explicit YuvReader(const Image& image);

  Yuv At(int x, int y) const;
  bool IsUntouched() const;
  bool IsPaddingUntouched() const;  // the bytes between the rows

 private:
  int Sample(int component, int x, int y) const;

  const std::unique_ptr<Image::MappedImage> mapped_;
};

Status WaitFor(const std::shared_ptr<Image>& image);  // how it ended; Unknown when it has not within kTestTimeout

}  // namespace rezaz
