// Says how bright a frame came out, from its exposure grid and its histogram.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include "platform/algorithms/z3a/exposure_forecast.h"
#include "platform/algorithms/z3a/parsed_inputs.h"

namespace rezaz::z3a {

// The mean level, of 15 bits, to which the light of scenes is compared.
inline constexpr double kTargetLevel = 4000;

// The level of the lightest part of a face in good photos, be its skin pale or dark.
inline constexpr double kLightestSkin = 16384;

// The hardware does not sum what lies below its dark threshold. In a dim scene that would be the noisy lower half of
// every colour, and of the weaker ones more: the mean would be too high, and grey no longer grey. So nothing is dark.
inline constexpr int16_t kDarkThreshold = std::numeric_limits<int16_t>::min();

struct MeterReading {
  // At least 1.
  double mean_level = 0;     // of what counts
  double picture_level = 0;  // of all

  std::optional<double> lightest_skin;  // the level of the lightest part of all faces in view
  bool is_touched = false;              // something that the user wants to see well

  // The frame should have been brighter by something between these, in stops, whatever compensation is asked for. The
  // meter asks how the picture would look with other exposures, so it hardly matters which one the frame had: all want
  // the same.
  //
  // Only washed-out parts do not show how bright they are. Where nothing else tells, the greater shortfall is what they
  // are likely to need. But whether the frame should have been darker, it sees in itself: more exposure makes the mean
  // brighter and more of the picture white, never less. So one exposure alone suits a scene, and whoever goes where the
  // frames point ends there, from wherever they come.
  double least_shortfall = 0;
  double most_shortfall = 0;

  bool is_clear = false;  // little that matters is washed out, or it was seen before

  // Snow, paper and hazy skies look grey in a picture whose mean is middle grey. By so many stops it would have to be
  // brightened afterwards to make its lightest things white, if that is what they are.
  rezaz_api::Range<double> missing_white = {0, 0};
};

// Remembers the last clear picture. A washed-out one that looks alike shows the same in more light, which tells how
// bright its white parts are. Where it looks different, only less exposure can tell that, but the clear picture is kept
// for as long as somebody's flash may be the cause.
class ExposureMeter {
 public:
  // Only what `shown` holds counts, in sensor-output pixels, or all if that is empty; and of it a head four times as
  // much. Where a region was touched, that alone counts, and is to become middle grey. Red and blue are white where
  // `white_balance` makes them as bright as a white green. Nothing when no pixel was counted.
  std::optional<MeterReading> Read(const AeAlgoInput& input, const RectF& shown,
                                   const WhiteBalanceConfig& white_balance = {});

 private:
  using Stops = rezaz_api::Range<double>;

  // How much more light a picture has than the last clear one. Nothing if that showed other things.
  std::optional<Stops> CompareLight(const ExposureForecast& picture);

  struct Clear {
    ExposureForecast picture;
    double shortfall;
    std::optional<RectF> touched;  // which alone counted
    int unlike_frames = 0;         // in a row
  };
  std::optional<Clear> last_clear_;
  std::optional<FaceRoiSet> last_heads_;
  int frames_without_heads_ = 0;
};

}  // namespace rezaz::z3a
