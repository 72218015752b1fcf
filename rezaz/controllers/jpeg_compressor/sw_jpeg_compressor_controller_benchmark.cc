// An 8-megapixel JPEG with EXIF, thumbnail and profile, beside libjpeg alone on the same samples in three planes.

#include <algorithm>
#include <array>
#include <cstdio>

#include <benchmark/benchmark.h>
#include <jpeglib.h>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/controllers/jpeg_compressor/sw_jpeg_compressor_controller.h"
#include "rezaz/controllers/jpeg_compressor/test_support/jpeg_checks.h"

namespace rezaz {
namespace {

// Both sides are multiples of 16, giving 204 by 153 whole MCUs, so neither contender has to pad an
// edge.
constexpr Size kSize = {3264, 2448};
constexpr int kQuality = 95;

// The yardstick: the same quality, DCT method and raw input as the controller, but no markers of
// its own, no checks and no copying of samples. It keeps libjpeg's default error handler, which
// ends the process.
void CompressBare(const Image::MappedImage& planar, HeapBuffer<uint8_t>& output) {
  jpeg_compress_struct info;
  jpeg_error_mgr errors;
  info.err = jpeg_std_error(&errors);
  jpeg_create_compress(&info);
  uint8_t* memory = output.data();
  unsigned long size = output.GetSize();
  // Starts with the given memory, but libjpeg would allocate a larger block if that ran out, hence
  // the local copies of pointer and size.
  jpeg_mem_dest(&info, &memory, &size);
  info.image_width = kSize.width;
  info.image_height = kSize.height;
  info.input_components = 3;
  info.in_color_space = JCS_YCbCr;
  jpeg_set_defaults(&info);
  jpeg_set_quality(&info, kQuality, TRUE);
  info.raw_data_in = TRUE;
  info.dct_method = JDCT_IFAST;
  jpeg_start_compress(&info, TRUE);

  std::array<std::array<JSAMPROW, 16>, 3> rows;
  JSAMPARRAY planes[] = {rows[0].data(), rows[1].data(), rows[2].data()};
  // 2448 / 16 gives 153 strips with no remainder.
  for (int strip = 0; strip < kSize.height / 16; ++strip) {
    for (int plane = 0; plane < 3; ++plane) {
      // With 4:2:0 sampling a strip has 16 luma rows but only 8 of each chroma plane.
      const int height = plane == 0 ? 16 : 8;
      const int stride = planar.format().components()[plane].row_stride_bytes;
      for (int i = 0; i < height; ++i) rows[plane][i] = planar.GetPointer(plane) + (strip * height + i) * stride;
    }
    jpeg_write_raw_data(&info, planes, 16);
  }
  jpeg_finish_compress(&info);
  jpeg_destroy_compress(&info);
}

void EightMegapixelJpeg(benchmark::State& state) {
  const LogCapture log;
  const auto image = MakeChartImage(*ImageFormat::Make(kSize, HalPixelFormat::YCBCR_420_888));
  const auto thumbnail = MakeChartImage(*ImageFormat::Make({320, 240}, HalPixelFormat::YCBCR_420_888));
  const auto planar = *Image::MappedImage::Make(*MakeChartImage(*ImageFormat::Make(kSize, HalPixelFormat::YV12)));
  // One byte per pixel, 7990272 in all, against the one and a half that the uncompressed samples
  // take.
  const auto output = std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), kSize.area(), BufferCompression::kNone,
                                                            GetDoneFenceFactory());
  const CameraMetadataImplementation metadata;
  const JpegCompressionOptions options = {
      .quality = kQuality,
      .thumbnail = thumbnail.get(),
      .thumbnail_quality = 75,
      .exif_metadata = {{.request_metadata = &metadata, .result_metadata = &metadata}},
      .embed_icc_profile = true};
  // A failed compression must abort, or its short run would count as a fast one.
  const auto compress = [&] { CHECK(SwJpegCompressorController().Compress(*image, *output, options).ok()); };
  // Gives the reported time; the comparison below takes its own measurements.
  for (auto _ : state) compress();

  // In turns and the best of each, so that a busy machine treats both alike.
  double ours = 1e9;
  double bare = 1e9;
  for (int i = 0; i < 20; ++i) {
    ours = std::min(ours, SecondsPerCall(1, compress));
    bare = std::min(bare, SecondsPerCall(1, [&] { CompressBare(*planar, *output); }));
  }
  // A ratio of times: 1.2 means that the controller takes 20 percent longer than libjpeg alone.
  state.counters["bare_compressions"] = ours / bare;
}
BENCHMARK(EightMegapixelJpeg)->Unit(benchmark::kMillisecond)->Iterations(10);

}  // namespace
}  // namespace rezaz
