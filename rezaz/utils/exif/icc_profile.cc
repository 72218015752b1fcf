/*
 * Serialises two ICC profiles into strings, sRGB and Display P3, and returns a view of the one
 * that fits an image's primaries. Small helpers turn words, fixed-point numbers and text into
 * big-endian, padded tag elements. BuildProfile places them behind a header and a table that gives
 * the offset and size of each tag. Both profiles are built together at the first request and
 * shared by later calls, so the returned bytes need no copy.
 */
#include "rezaz/utils/exif/icc_profile.h"

#include <cmath>
#include <initializer_list>
#include <iterator>
#include <string>
#include <string_view>
#include <variant>

namespace rezaz {
namespace {

constexpr uint32_t kHeaderSize = 128;
constexpr uint32_t kTagEntrySize = 12;

// Most significant byte first, whatever the byte order of the machine.
std::string Words(std::initializer_list<uint32_t> words) {
  std::string bytes;
  for (const uint32_t word : words) {
    for (const int shift : {24, 16, 8, 0}) bytes.push_back(static_cast<char>(word >> shift));
  }
  return bytes;
}

// With 16 fractional bits.
std::string Numbers(std::initializer_list<double> numbers) {
  // A negative number wraps to two's complement: -0.00105 * 65536 rounds to -69, stored as FF FF
  // FF BB.
  std::string bytes;
  for (const double number : numbers) bytes += Words({static_cast<uint32_t>(std::lround(number * 65536))});
  return bytes;
}

std::string Element(std::string_view type, const std::string& content) {
  std::string bytes = std::string(type) + Words({0}) + content;
  // Zero padding up to a multiple of 4 keeps the next element aligned: 62 bytes become 64. The
  // padding counts in the size that the table gives.
  bytes.resize((bytes.size() + 3) / 4 * 4);
  return bytes;
}

// One record of UTF-16.
std::string Text(std::string_view ascii) {
  constexpr uint32_t kRecordSize = 12;
  // Counted from the start of the element: 8 bytes that Element() puts in front, then 20 bytes of
  // record fields.
  constexpr uint32_t kTextOffset = 28;
  std::string content =
      Words({1, kRecordSize}) + "enUS" + Words({static_cast<uint32_t>(2 * ascii.size()), kTextOffset});
  // A zero high byte makes UTF-16 of a character only if it is ASCII.
  for (const char character : ascii) content += {'\0', character};
  return Element("mluc", content);
}

struct Space {
  std::string_view description;
  std::initializer_list<double> red, green, blue;  // adapted from D65 to D50 by the Bradford matrix in "chad"
};
constexpr Space kSrgb = {
    "sRGB IEC61966-2.1", {0.43604, 0.22249, 0.01392}, {0.38511, 0.71690, 0.09707}, {0.14305, 0.06061, 0.71391}};
constexpr Space kDisplayP3 = {
    "Display P3", {0.51512, 0.24120, -0.00105}, {0.29198, 0.69225, 0.04189}, {0.15710, 0.06657, 0.78407}};

std::string BuildProfile(const Space& space) {
  constexpr uint32_t kVersion = 0x04300000;
  // The curve type takes the upper 16 bits of the word; the lower 16 are reserved and zero.
  constexpr uint32_t kCurveWithLinearToe = 3 << 16;
  const std::string d50 = Numbers({0.9642, 1, 0.8249});
  const std::string curve =
      Element("para", Words({kCurveWithLinearToe}) + Numbers({2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045}));

  const struct {
    std::string_view signature;
    std::string element;
  } tags[] = {
      {"desc", Text(space.description)},
      {"cprt", Text("No copyright")},
      {"wtpt", Element("XYZ ", d50)},
      {"chad",
       Element("sf32", Numbers({1.04788, 0.02292, -0.05020, 0.02959, 0.99048, -0.01706, -0.00923, 0.01508, 0.75168}))},
      {"rXYZ", Element("XYZ ", Numbers(space.red))},
      {"gXYZ", Element("XYZ ", Numbers(space.green))},
      {"bXYZ", Element("XYZ ", Numbers(space.blue))},
      {"rTRC", curve},
      {"gTRC", curve},
      {"bTRC", curve},
  };
  constexpr uint32_t kTagCount = std::size(tags);
  // 128 + 4 + 10 * 12 = 252, itself a multiple of 4, so padded elements stay aligned in the whole
  // profile.
  constexpr uint32_t kDataOffset = kHeaderSize + 4 + kTagCount * kTagEntrySize;

  std::string table = Words({kTagCount});
  std::string data;
  for (const auto& [signature, element] : tags) {
    // An element equal to the bytes just written is not stored again. The three curve tags must
    // therefore stay adjacent to share one copy; their offsets agree because each is counted back
    // from the end of the data.
    if (!data.ends_with(element)) data += element;
    const auto size = static_cast<uint32_t>(element.size());
    table += std::string(signature) + Words({kDataOffset + static_cast<uint32_t>(data.size()) - size, size});
  }

  const std::string date = Words({2024 << 16 | 1, 1 << 16, 0});
  const std::string no_device = Words({0, 0, 0, 0, 0, 0});
  const std::string perceptual_intent = Words({0});
  std::string header = Words({kDataOffset + static_cast<uint32_t>(data.size()), 0, kVersion}) + "mntrRGB XYZ " + date +
                       "acsp" + no_device + perceptual_intent + d50;
  // The fields above take 80 bytes; the other 48 become zero.
  header.resize(kHeaderSize);
  return header + table + data;
}

}  // namespace

std::span<const uint8_t> GetIccProfile(const Image& image) {
  using rezaz_api::ColorSpace;
  static const std::string kSrgbProfile = BuildProfile(kSrgb), kDisplayP3Profile = BuildProfile(kDisplayP3);
  const auto& data_space = image.GetSideband().data_space;
  // Null when the data space is unset or holds another alternative; both lead to sRGB.
  const auto* const color_space = data_space ? std::get_if<ColorSpace>(&*data_space) : nullptr;
  const bool is_p3 = color_space != nullptr && color_space->standard == ColorSpace::Standard::kDciP3;
  const std::string& profile = is_p3 ? kDisplayP3Profile : kSrgbProfile;
  return {reinterpret_cast<const uint8_t*>(profile.data()), profile.size()};
}

}  // namespace rezaz
