// A test chart that exists at every size, and the judgement of djpeg and exiftool on a JPEG of it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/memory/image.h"

namespace rezaz {

// Y, Cb and Cr of a pixel: smooth waves of colour and ripples of brightness that no mirroring, shift or swap preserves.
std::array<uint8_t, 3> ChartPixel(Size size, int x, int y);

// The chart on the heap, in an 8-bit format.
std::shared_ptr<Image> MakeChartImage(const ImageFormat& format);

// In dB, of what djpeg decodes against the chart of that size. 0 when djpeg complains or finds another size.
double PsnrAgainstChart(std::string_view jpeg, Size size);

// What exiftool prints for these arguments.
std::string RunExiftool(std::string_view jpeg, std::string_view arguments);

}  // namespace rezaz
