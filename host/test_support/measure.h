// Measures pictures of the simulated scenes. Values are in the picture's own codes, 0 to Image::maximum.
#pragma once

#include "host/test_support/image.h"

namespace host {

// In fractions of the picture.
struct Area {
  double left = 0;
  double top = 0;
  double width = 1;
  double height = 1;
};

// The middle half of one of the chart's 24 patches, in a picture of 4:3 that shows `zoom`. 0-5 are muted and 6-11
// vivid; 12-17 are blue, green, red, yellow, magenta and cyan; 18-23 are grey, from white to black.
Area ChartPatchArea(int index, double zoom = 1);
inline constexpr int kBluePatch = 12;
inline constexpr int kGreenPatch = 13;
inline constexpr int kRedPatch = 14;
inline constexpr int kWhitePatch = 18;
inline constexpr int kMidGreyPatch = 21;  // reflects 18 %
inline constexpr int kBlackPatch = 23;

struct Patch {
  // Means.
  double red = 0;
  double green = 0;
  double blue = 0;
  double luma = 0;

  double noise = 0;  // standard deviation of the luma
};

// A raw picture is taken as BGGR. An area that leaves the picture is fatal.
Patch MeasurePatch(const Image& image, const Area& area = {});

// The root of the mean squared difference between lumas two pixels apart, over the mean luma: it grows with fine
// contrast and not with exposure.
double MeasureSharpness(const Image& image, const Area& area = {});

// Where the chart's white patch ends on its right, in fractions of the whole view's width; in a picture of 4:3 that
// shows `zoom`, also while the phone shakes a little.
double MeasureWhiteEdge(const Image& image, double zoom = 1);

// The steepest rise over two pixels at the left edge of the chart's white patch, free of noise. An edge is steeper
// where it falls between two pixels, so that single pictures of a shaking phone differ.
double MeasureWhiteEdgeRise(const Image& image);

// The mean absolute difference between the lumas of two pictures of one size.
double MeasureDifference(const Image& a, const Image& b, const Area& area = {});

// Where the skin of the face is in a picture of the scene "portrait", from the fringe to the chin; without width when
// there is none. It moves and grows with the face, good to half a per cent.
Area MeasureFace(const Image& image);

// Both values are the zoom that a picture of the scene "spiral" shows, from 0.35 to 22.4, good to 1 %, whatever its
// exposure and colour. They differ when the picture is off centre.
struct SpiralZoom {
  double by_rising_edge = 0;
  double by_falling_edge = 0;
};
SpiralZoom MeasureSpiral(const Image& image);
inline double MeasureZoom(const Image& image) { return MeasureSpiral(image).by_rising_edge; }

}  // namespace host
