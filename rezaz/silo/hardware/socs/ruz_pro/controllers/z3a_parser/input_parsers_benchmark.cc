/*
 * Times the exposure and white balance parsers of the Pro chip on one synthetic frame. The picture
 * is measured once, outside the loop; both parsers share the resulting statistics, and each
 * iteration parses them again. The time per iteration is reported as a multiple of what one image
 * copy takes.
 */
#include <benchmark/benchmark.h>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/test_support/stats_writer.h"
#include "rezaz/silo/hardware/socs/ruz_pro/controllers/z3a_parser/ruz_pro_z3a_parser_controller.h"

namespace rezaz {
namespace {

// The largest grids, a histogram, flicker and motion, for exposure and white balance.
void ParseOneFrame(benchmark::State& state) {
  // Set before anything is measured, because the layout of the statistics follows this global and
  // a parser aborts on the other chip's layout.
  kChipRevision = ChipRevision::kRuzProA0;
  const BayerImage image = BayerImage::Uniform({1024, 768}, {2000, 4000, 3000});
  AeStatsConfig config;
  config.grid = GridOver(image.size);
  config.flicker.emplace();
  config.histograms[0].emplace();
  rezaz_api::SensorModeInfo mode;
  mode.active_array_size = image.size;
  CameraMetadataImplementation settings;
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{30, 30}, &settings);

  AeParserInput ae;
  AwbParserInput awb;
  ae.settings_view = awb.settings_view = &settings;
  AeSynchronizedInputs& frame = *ae.synchronized_inputs.emplace_back(std::make_shared<AeSynchronizedInputs>()).input;
  frame.sensor_properties = std::make_shared<rezaz_api::SensorPerFrameProperties>();
  frame.exposure_stats = awb.stats =
      MakeExposureSet<rezaz_api::ExposureStatistics>(MeasureExposure(image, config, config.grid));
  frame.motion_stats = MeasureMotion(image, {256, 192});
  AwbParseOptions awb_options;
  awb_options.sensor_mode = &mode;

  HeapAllocator allocator("parsers");
  // The exposure parser is given a plain pointer to this record, so the record is declared first
  // and destroyed after it.
  const auto work_record = std::make_unique<AeStatsWorkRecord>();
  const auto ae_parser = RuzProZ3aParserController().CreateAeInputParser(work_record.get());
  const auto awb_parser = RuzProZ3aParserController().CreateAwbInputParser();
  const Stopwatch stopwatch;
  for (auto _ : state) {
    // The checks keep a parse that left its statistics out from being timed as a fast one.
    CHECK((*ae_parser->Parse(ae, {.sensor_mode = &mode, .stats_image_size = image.size}))->single != nullptr);
    CHECK((*awb_parser->Parse(awb, awb_options, &allocator))->bg_stats.has_value());
  }
  // Read before SecondsToCopyImage runs, so the reference copy isn't part of the measured time.
  const double seconds = stopwatch.Seconds() / state.iterations();
  state.counters["image_copies"] = seconds / SecondsToCopyImage();
}
BENCHMARK(ParseOneFrame);

}  // namespace
}  // namespace rezaz
