// A picture of two megapixels from SDR to HLG; it should take at most as long as copying 400 such pictures.
#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/proxy_camera/convert_bt709_to_bt2100.h"

namespace rezaz {
namespace {

void ConvertTwoMegapixels(benchmark::State& state) {
  constexpr Size kSize = {1920, 1080};
  constexpr double kCopiedPixels = 8e6;
  OutputAllocator allocator;
  const ImageFormat format = Yuv420(kSize, ImageFormat::InterleavedChromaOrder::kCbCr);
  const auto sdr = allocator.MakeFinishedImage(format), hlg = allocator.MakeFinishedImage(format);
  for (int y = 0; y < kSize.height; ++y) {
    for (int x = 0; x < kSize.width; ++x) SampleOf(*sdr, 0, x, y) = x + y;
  }
  const auto convert = [&] { CHECK_EQ(ConvertBT709ToBT2100(*sdr, *hlg), OkStatus()); };
  for (auto _ : state) convert();
  state.counters["copies"] =
      SecondsPerCall(10, convert) / (SecondsToCopyImage() * kSize.width * kSize.height / kCopiedPixels);
}
BENCHMARK(ConvertTwoMegapixels)->Iterations(10)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace rezaz
