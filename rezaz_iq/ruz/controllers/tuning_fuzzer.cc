// Damages one of the tablet's tuning files, and takes frames through all that reads it. The first byte chooses the
// file; each further three are a place in it and the byte to put there.
#include <cstddef>
#include <cstdint>
#include <string>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/util/file.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"
#include "rezaz_iq/ruz/controllers/davad_controller_impl.h"
#include "rezaz_iq/ruz/controllers/test_support/tinted_stats.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/translate_everything.h"

namespace rezaz {
namespace {

// Needs at least one byte, which the caller checks, since the first byte modulo 4 picks the file:
// 5 picks the video one. The loop reads whole triples only, so six bytes make one change and the
// last two are dropped. The place is big-endian and wraps at the file's end: bytes 1 and 2 give
// 258, which is 58 in a file of 100 bytes.
void Fuzz(Span<const uint8_t> input) {
  constexpr std::string_view kFiles[] = {"sensor40.binarypb", "sensor40_video.binarypb", "fallback_map.binarypb",
                                         "sensor40_golden_sensor_factory_calibration_data.binarypb"};
  const LogCapture quiet;
  const TuningFiles files;
  const std::string path = files.PathOf(kFiles[input[0] % std::size(kFiles)]);
  std::string content = *ReadFile(path);
  for (size_t i = 1; i + 2 < input.size(); i += 3)
    content[(input[i] << 8 | input[i + 1]) % content.size()] = input[i + 2];
  WriteFileAtomically(path, content).IgnoreError();

  // Made only after the write, so that it is built on the damaged file.
  const auto tuning = files.MakeController();
  const auto shading = *DavadControllerImpl(tuning, nullptr).CreateContext("rear");
  // Static, so that the 3072 cells are computed once and not for each input.
  static const TintedStats stats(0.1f);
  DavadControllerInput frame_input = {.lsc_stats = &stats,
                                      .sensor_crop = RegionOfInterest({3280, 2464}, Rect(8, 8, 3272, 2456))};
  for (const auto mode : {rezaz_api::StreamMode::kStillPreview, rezaz_api::StreamMode::kVideoRecording}) {
    TestFrame frame = {.stream_mode = mode};
    frame.state.stream_size = {1920, 1080};
    frame.coordinates.real_gain = 4;
    frame_input.tuning_point = frame.MakePoint(*tuning);
    frame_input.timestamp += Seconds(1);
    const auto bundle = tuning->CreateTuningBundleAndInterpolate(frame_input.tuning_point, SampleBlockNames());
    // A tuning that cannot be interpolated skips only this mode's frame, not the rest of the
    // input.
    if (!bundle.ok()) continue;
    // The translators run whether or not shading succeeds; only a successful result is added as a
    // block.
    if (DavadControllerOutput output; shading->Process(frame_input, &output).ok())
      (*bundle)->AddBlock(output.lsc_tuning);
    TranslateEverything(**bundle).IgnoreError();
  }
}

}  // namespace
}  // namespace rezaz

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // An empty input has no byte to choose a file with.
  if (size > 0) rezaz::Fuzz({data, size});
  return 0;
}
