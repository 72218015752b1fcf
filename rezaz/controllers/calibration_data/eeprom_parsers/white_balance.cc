/*
 * Builds the list of white-balance entries in the order of the layout's sources. The full parser
 * goes through the sources twice: first it reads the module's own measurements into a map by
 * colour temperature, then it makes the entries and turns to that map for references that are
 * damaged or not compensated. If the map has no good counterpart, the reference keeps its own
 * values, so no source drops out. The ratio parser tests no checksum, substitutes nothing and
 * works out the channel values from the ratios.
 */
#include "rezaz/controllers/calibration_data/eeprom_parsers/white_balance.h"

#include <fmt/format.h>

#include <map>
#include <ostream>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

struct WhiteBalanceSourceData {
  // No checksum counts as good, whether the layout has none or its calculation failed in
  // ParseWhiteBalanceSource.
  bool IsGood() const { return !checksum || checksum->IsGood(); }

  WhiteBalanceSourceLayout layout;
  WhiteBalanceCalibration entry;
  std::optional<ChecksumResult> checksum;
};

using DeviceSources = std::map<int32_t, WhiteBalanceSourceData>;  // by colour temperature

std::ostream& operator<<(std::ostream& out, const WhiteBalanceSourceLayout& source) {
  return out << "{Type: " << WhiteBalanceDataTypeToString(source.type) << " CCT: " << source.cct << "K}";
}

WhiteBalanceSourceData ParseWhiteBalanceSource(const WhiteBalanceSourceLayout& layout, EepromImage image,
                                               EepromReader& reader, float divisor) {
  WhiteBalanceSourceData source = {layout,
                                   {.r_value = reader.SignedWord(layout.r_value_offset),
                                    .gr_value = reader.SignedWord(layout.gr_value_offset),
                                    .gb_value = reader.SignedWord(layout.gb_value_offset),
                                    .b_value = reader.SignedWord(layout.b_value_offset),
                                    .r_over_g = reader.SignedWord(layout.r_over_g_offset) / divisor,
                                    .b_over_g = reader.SignedWord(layout.b_over_g_offset) / divisor,
                                    .cct = layout.cct,
                                    .type = layout.type}};
  // With a gb of 0 the ratio keeps its default, which avoids a division by zero. A gr of 600 and a
  // gb of 500 give 1.2.
  if (source.entry.gb_value != 0)
    source.entry.gr_over_gb = static_cast<float>(source.entry.gr_value) / source.entry.gb_value;
  if (const auto spec = ChecksumSpec::UpTo(layout.r_value_offset, layout.checksum_offset)) {
    if (const StatusOr<ChecksumResult> result = CalculateChecksum(image, *spec); result.ok()) {
      source.checksum = *result;
    } else {
      LOG(ERROR) << "Failed calculating checksum: " << result.status();
    }
  }
  return source;
}

// Returns whether the source is good.
bool ReportChecksum(const WhiteBalanceSourceData& source) {
  if (source.IsGood()) return true;
  // checksum is set at this point, since IsGood is true without one.
  LOG(WARNING) << (source.checksum->all_0xff ? "Detected all 0xFFs in white balance data."
                                             : "Detected corrupted white balance data.")
               << " Data: " << source.layout << " Data range: " << source.checksum->covering_range;
  return false;
}

// Without a version byte the version is taken as 1, so references count as compensated. 0 sends
// each reference to its counterpart, and anything above 1 only logs a warning and is treated like
// 1.
bool IsCompensated(const WhiteBalanceCalibrationLayout& layout, EepromReader& reader) {
  const int version = layout.version_offset ? reader.Byte(*layout.version_offset) : 1;
  if (version == 0) {
    LOG(WARNING) << "LightPanel and GoldenModule white balance calibration will not be used. WB cal version: 0x"
                 << version;
  } else if (version > 1) {
    LOG(WARNING) << fmt::format("Unrecognized calibration version: 0x{:x}. Will assume calibration with compensation.",
                                version);
  }
  return version != 0;
}

// Gives the device entry of the same cct, under the reference's type and marked as substituted. A
// device entry that failed its own checksum is refused, so that one damaged measurement doesn't
// stand in for another.
StatusOr<WhiteBalanceCalibration> FindCounterpart(const WhiteBalanceSourceLayout& source, const DeviceSources& device) {
  LOG(INFO) << "Will try to replace " << source << " with DeviceModule counterpart.";
  const std::string_view type = WhiteBalanceDataTypeToString(source.type);
  const auto found = device.find(source.cct);
  if (found == device.end()) {
    LOG(WARNING) << "Could not find DeviceModule counterpart of " << type << " CCT " << source.cct
                 << ". Using this data instead.";
    return NotFoundError("DeviceModule counterpart for this CCT is not found");
  }
  if (!found->second.IsGood()) {
    LOG(WARNING) << "Data for " << type << " CCT " << source.cct << " has checksum errors";
    return DataLossError("DeviceModule counterpart for this CCT has checksum errors.");
  }
  WhiteBalanceCalibration entry = found->second.entry;
  entry.type = source.type;
  entry.substituted = true;
  return entry;
}

WhiteBalanceCalibration ResolveReference(const WhiteBalanceSourceData& source, bool compensated,
                                         const DeviceSources& device) {
  // Without compensation a reference is passed over even if its checksum is good, and its checksum
  // is then not reported.
  if (compensated && ReportChecksum(source)) return source.entry;
  const StatusOr<WhiteBalanceCalibration> counterpart = FindCounterpart(source.layout, device);
  if (counterpart.ok()) return *counterpart;
  LOG(ERROR) << "Failure to generate device module data for " << source.layout << ". Error: " << counterpart.status()
             << ". Will use the original data despite invalid.";
  // The last resort: the reference's own values, with substituted not set, so that the caller
  // still gets an entry for this source.
  return source.entry;
}

}  // namespace

// The enum value is the index, so the order of the names must follow the enum. A value outside the
// table gives "Unknown", and so does a negative one, which becomes a huge size_t.
std::string_view WhiteBalanceDataTypeToString(WhiteBalanceDataType type) {
  constexpr std::string_view kNames[] = {"DeviceModule", "GoldenModule", "LightPanel"};
  const auto index = static_cast<size_t>(type);
  return index < std::size(kNames) ? kNames[index] : "Unknown";
}

StatusOr<std::vector<WhiteBalanceCalibration>> ParseWhiteBalanceCalibration(const WhiteBalanceCalibrationLayout& layout,
                                                                            EepromImage image) {
  EepromReader reader(image, "White balance");
  const auto parse = [&](const WhiteBalanceSourceLayout& source) {
    return ParseWhiteBalanceSource(source, image, reader, layout.ratio_divisor);
  };
  DeviceSources device;
  // The device sources are read first because a reference may stand before its counterpart in the
  // list.
  for (const WhiteBalanceSourceLayout& source : layout.sources) {
    if (source.type != WhiteBalanceDataType::kDeviceModule) continue;
    const WhiteBalanceSourceData data = parse(source);
    // The result is not used: a damaged device measurement still gets its entry, but
    // FindCounterpart won't lend it to a reference.
    ReportChecksum(data);
    // Of two device sources with the same cct the map keeps the first, and both then get its
    // entry.
    device.emplace(source.cct, data);
  }
  const bool compensated = IsCompensated(layout, reader);

  std::vector<WhiteBalanceCalibration> entries;
  for (const WhiteBalanceSourceLayout& source : layout.sources) {
    // at() finds a key for each device source, as the first loop has added them all.
    entries.push_back(source.type == WhiteBalanceDataType::kDeviceModule
                          ? device.at(source.cct).entry
                          : ResolveReference(parse(source), compensated, device));
  }
  return reader.Finish(std::move(entries));
}

StatusOr<std::vector<WhiteBalanceCalibration>> ParseWhiteBalanceRatioCalibration(const WhiteBalanceRatioLayout& layout,
                                                                                 EepromImage image) {
  EepromReader reader(image, "White balance");
  std::vector<WhiteBalanceCalibration> entries;
  for (const WhiteBalanceRatioSourceLayout& source : layout.sources) {
    WhiteBalanceCalibration entry = {.gb_value = 1,
                                     .r_over_g = reader.SignedWord(source.r_over_g_offset) / layout.ratio_divisor,
                                     .b_over_g = reader.SignedWord(source.b_over_g_offset) / layout.ratio_divisor,
                                     .gr_over_gb = reader.SignedWord(source.gr_over_gb_offset) / layout.ratio_divisor,
                                     .cct = source.cct,
                                     .type = source.type};
    // With gb fixed at 1, gr takes the ratio itself, and green is the mean of the two, so gr must
    // be set first. Ratios of 3 for gr, 2 for r and 0.5 for b give a gr of 3, a green of 2, an r
    // of 4 and a b of 1.
    entry.gr_value = SaturatingCast<int32_t>(entry.gr_over_gb);
    const float green = (entry.gr_value + 1.f) * 0.5f;
    entry.r_value = SaturatingCast<int32_t>(entry.r_over_g * green);
    entry.b_value = SaturatingCast<int32_t>(entry.b_over_g * green);
    entries.push_back(entry);
  }
  return reader.Finish(std::move(entries));
}

}  // namespace rezaz
