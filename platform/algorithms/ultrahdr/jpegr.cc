#include "platform/algorithms/ultrahdr/jpegr.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <iterator>
#include <string_view>
#include <utility>

namespace ultrahdr {
namespace {

using namespace std::string_literals;
using namespace std::string_view_literals;

constexpr auto kStartOfImage = "\xFF\xD8"sv;
constexpr auto kIsoName = "urn:iso:std:iso:ts:21496:-1\0"sv;
constexpr auto kIsoVersions = "\0\0\0\0"sv;  // the least that a reader needs, and the writer's
constexpr auto kIndexName = "MPF\0"sv;
constexpr size_t kSegmentHeaderSize = 4;

// Big-endian.
std::string Numbers(int bytes, std::initializer_list<size_t> values) {
  std::string out;
  for (const size_t value : values) {
    for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8) out += static_cast<char>(value >> shift);
  }
  return out;
}

std::string App2(std::string_view name, std::string_view content) {
  return ("\xFF\xE2" + Numbers(2, {2 + name.size() + content.size()})).append(name).append(content);
}

// A compact ICC version 4 profile, without which a viewer would take the picture for sRGB.
std::string DisplayP3Segment() {
  constexpr size_t kHeaderSize = 128, kTagEntrySize = 12, kVersion = 0x04300000;
  constexpr size_t kOneRecord = 1, kRecordSize = 12, kTextOffset = 28, kCurveWithLinearToe = 3;
  const auto fixed = [](std::initializer_list<double> values) {
    std::string out;
    for (const double value : values) out += Numbers(4, {static_cast<uint32_t>(std::lround(value * 65536))});
    return out;
  };
  const auto text = [](std::string_view ascii) {
    std::string out =
        "mluc\0\0\0\0"s + Numbers(4, {kOneRecord, kRecordSize}) + "enUS" + Numbers(4, {2 * ascii.size(), kTextOffset});
    for (const char character : ascii) out += {'\0', character};
    return out;
  };
  const std::string point = "XYZ \0\0\0\0"s;
  const std::string white = fixed({0.9642, 1, 0.8249});
  const std::string curve = "para\0\0\0\0"s + Numbers(2, {kCurveWithLinearToe, 0}) +
                            fixed({2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045});

  // The primaries are adapted from D65 to D50 by the Bradford matrix in "chad".
  const std::pair<std::string_view, std::string> tags[] = {
      {"desc", text("Display P3")},
      {"cprt", text("No copyright")},
      {"wtpt", point + white},
      {"chad",
       "sf32\0\0\0\0"s + fixed({1.04788, 0.02292, -0.05020, 0.02959, 0.99048, -0.01706, -0.00923, 0.01508, 0.75168})},
      {"rXYZ", point + fixed({0.51512, 0.24120, -0.00105})},
      {"gXYZ", point + fixed({0.29198, 0.69225, 0.04189})},
      {"bXYZ", point + fixed({0.15710, 0.06657, 0.78407})},
      {"rTRC", curve},
      {"gTRC", curve},
      {"bTRC", curve},
  };
  const size_t data_offset = kHeaderSize + 4 + std::size(tags) * kTagEntrySize;
  std::string table = Numbers(4, {std::size(tags)});
  std::string data;
  for (const auto& [signature, element] : tags) {
    table += std::string(signature) + Numbers(4, {data_offset + data.size(), element.size()});
    data += element;  // all are multiples of four bytes
  }
  std::string header = Numbers(4, {data_offset + data.size(), 0, kVersion}) + "mntrRGB XYZ " +
                       Numbers(2, {2026, 1, 1, 0, 0, 0}) + "acsp";
  header.resize(68);
  header += white;
  header.resize(kHeaderSize);
  return App2("ICC_PROFILE\0\1\1"sv, header + table + data);
}

std::string GainmapSegment(const ultrahdr_metadata_struct& m) {
  constexpr char kInBaseColorSpace = 0x40;
  constexpr uint32_t kDenominator = 1'000'000;
  std::string content = std::string(kIsoVersions) + kInBaseColorSpace;
  for (const double value : {std::log2(m.hdrCapacityMin), std::log2(m.hdrCapacityMax), std::log2(m.minContentBoost),
                             std::log2(m.maxContentBoost), m.gamma, m.offsetSdr, m.offsetHdr}) {
    content += Numbers(4, {static_cast<uint32_t>(std::llround(value * kDenominator)), kDenominator});
  }
  return App2(kIsoName, content);
}

// The offset counts from behind the index's name.
std::string IndexSegment(size_t primary_size, size_t gainmap_size, size_t gainmap_offset) {
  enum Tag { kVersion = 0xB000, kNumberOfImages = 0xB001, kEntries = 0xB002 };
  enum Type { kLong = 4, kUndefined = 7 };
  constexpr size_t kDirectoryOffset = 8, kEntriesOffset = 50, kEntriesSize = 32;
  constexpr size_t kBaselinePrimaryImage = 0x030000;
  return App2(kIndexName, std::string("MM\0*"sv) + Numbers(4, {kDirectoryOffset}) + Numbers(2, {3}) +  //
                              Numbers(2, {kVersion, kUndefined}) + Numbers(4, {4}) + "0100" +          //
                              Numbers(2, {kNumberOfImages, kLong}) + Numbers(4, {1, 2}) +              //
                              Numbers(2, {kEntries, kUndefined}) + Numbers(4, {kEntriesSize, kEntriesOffset, 0}) +
                              Numbers(4, {kBaselinePrimaryImage, primary_size, 0, 0}) +
                              Numbers(4, {0, gainmap_size, gainmap_offset, 0}));
}

// Behind the JFIF and EXIF segments, which must come first.
size_t FindInsertionPoint(std::string_view jpeg) {
  size_t at = kStartOfImage.size();
  while (at + kSegmentHeaderSize <= jpeg.size() && jpeg[at] == '\xFF' &&
         (jpeg[at + 1] == '\xE0' || jpeg[at + 1] == '\xE1')) {
    at += 2 + (static_cast<uint8_t>(jpeg[at + 2]) << 8 | static_cast<uint8_t>(jpeg[at + 3]));
  }
  return std::min(at, jpeg.size());
}

bool IsValid(const ultrahdr_metadata_struct& m) {
  return m.version == "1.0" && m.minContentBoost > 0 && m.minContentBoost <= m.maxContentBoost &&
         m.hdrCapacityMin > 0 && m.hdrCapacityMin <= m.hdrCapacityMax;
}

}  // namespace

int32_t JpegR::encodeJPEGR(jpegr_compressed_struct* primary, jpegr_compressed_struct* gainmap,
                           ultrahdr_metadata_struct* metadata, jpegr_compressed_struct* destination) {
  const std::string_view first(static_cast<const char*>(primary->data), primary->length);
  const std::string_view second(static_cast<const char*>(gainmap->data), gainmap->length);
  if (!first.starts_with(kStartOfImage) || !second.starts_with(kStartOfImage) || !IsValid(*metadata))
    return kInvalidInput;

  const size_t first_cut = FindInsertionPoint(first);
  const size_t second_cut = FindInsertionPoint(second);
  const std::string profile = primary->colorGamut == kDisplayP3 ? DisplayP3Segment() : "";
  const std::string version = App2(kIsoName, kIsoVersions);
  const std::string description = GainmapSegment(*metadata);
  const size_t first_size = first.size() + profile.size() + version.size() + IndexSegment(0, 0, 0).size();
  const size_t second_size = second.size() + description.size();
  if (first_size + second_size > destination->maxLength) return kBufferTooSmall;
  const size_t index_start = first_cut + profile.size() + version.size() + kSegmentHeaderSize + kIndexName.size();
  const std::string index = IndexSegment(first_size, second_size, first_size - index_start);

  char* out = static_cast<char*>(destination->data);
  for (const std::string_view part : std::initializer_list<std::string_view>{
           first.substr(0, first_cut), profile, version, index, first.substr(first_cut),  //
           second.substr(0, second_cut), description, second.substr(second_cut)}) {
    out = std::ranges::copy(part, out).out;
  }
  destination->length = first_size + second_size;
  return kOk;
}

}  // namespace ultrahdr
