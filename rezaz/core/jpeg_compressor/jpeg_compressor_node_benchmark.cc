// An 8-megapixel JPEG through node and controller; it should take at most 1.5 times what the encoder alone does.
#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/controllers/jpeg_compressor/test_support/jpeg_checks.h"
#include "rezaz/core/jpeg_compressor/jpeg_compressor_node.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/jpeg/encoder_image_info.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/jpeg/ruz_jpeg_compressor_controller.h"

namespace rezaz {
namespace {

constexpr Size kSize = {3264, 2448};

void EncodeBare(const Image& image, std::vector<char>& output) {
  EncoderImageInfo info = *EncoderImageInfo::Make(image);
  HwJpegEncoderForCamera encoder(true);
  encoder.SetInputFormat(info.format);
  encoder.setJpegFormat(info.jpeg_format);
  encoder.SetImageSize(kSize.width, kSize.height);
  encoder.setInBuf(info.addresses.data(), info.sizes.data());
  encoder.setPadding(info.padding.data(), info.padding.size());
  int capacity = output.size();
  char* destination = output.data();
  CHECK_EQ(encoder.encode(&capacity, nullptr, -1, &destination, nullptr), 0);
}

void EightMegapixelJpeg(benchmark::State& state) {
  const auto image = MakeChartImage(Yuv420(kSize)), thumbnail = MakeChartImage(Yuv420({320, 240}));
  for (const auto& source : {image, thumbnail}) source->SignalFences(OkStatus());
  const auto allocator = std::make_shared<OutputAllocator>();
  allocator->streams[0] = *ImageFormat::Make({kSize.area(), 1}, HalPixelFormat::BLOB);
  allocator->reuses_buffers = true;
  const auto node = std::make_shared<JpegCompressorNode>("jpeg", std::make_shared<RuzJpegCompressorController>(),
                                                         nullptr, allocator, 0, JpegCompressorNodeOptions());
  FedNode fed(node);
  const Settings settings = Settings().With(ANDROID_LENS_FOCAL_LENGTH, 4.f).With(ANDROID_LENS_APERTURE, 2.f);
  const auto take = [&] {
    fed.Put(node->request(), settings.Request({0})).Put(node->metadata(), Metadata(CameraId(), settings.metadata));
    fed.Put(node->image(), image).Put(node->thumbnail(), thumbnail).Advance();
    CHECK(fed.Last<Image>(node->jpeg()) != nullptr);
  };
  for (auto _ : state) take();
  std::vector<char> output(kSize.area());
  double ours = 1e9, bare = 1e9;
  for (int i = 0; i < 10; ++i) {
    ours = std::min(ours, SecondsPerCall(1, take));
    bare = std::min(bare, SecondsPerCall(1, [&] { EncodeBare(*image, output); }));
  }
  state.counters["to_bare_encoder"] = ours / bare;
}
BENCHMARK(EightMegapixelJpeg)->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace rezaz
