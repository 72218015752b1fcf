/*
 * Translates enumerations, pixel formats and data spaces between the framework's numbers and the
 * program's, mostly by searching small constant tables. LookUp serves the tables of pairs, while
 * formats have rows of their own because several program formats share one framework format. Data
 * spaces take one of two paths: those with colour bits are split into three bit fields or packed
 * from them, and the others are found in tables. Outputs are written once a conversion is sure to
 * succeed, except for the compression option, which is cleared first.
 */
#include "rezaz_hwl/conversion/type_conversions.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "rezaz/api/image/data_space_to_string.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

using android::ui::Dataspace;
using android::ui::PixelFormat;
using rezaz_api::ColorSpace;
using rezaz_api::CustomDataSpace;
using rezaz_api::DynamicRangeProfile;
using rezaz_api::StreamUseCase;
using Range = ColorSpace::Range;
using Standard = ColorSpace::Standard;
using Transfer = ColorSpace::Transfer;

// The first of each pair is the key that LookUp searches for, so this table runs from the
// framework to the program and the next one the other way.
constexpr std::pair<zch::RequestTemplate, RequestTemplate> kRequestTemplates[] = {
    {zch::RequestTemplate::kPreview, RequestTemplate::kPreview},
    {zch::RequestTemplate::kStillCapture, RequestTemplate::kStillCapture},
    {zch::RequestTemplate::kVideoRecord, RequestTemplate::kVideoRecord},
    {zch::RequestTemplate::kVideoSnapshot, RequestTemplate::kVideoSnapshot},
    {zch::RequestTemplate::kZeroShutterLag, RequestTemplate::kZeroShutterLag},
    {zch::RequestTemplate::kManual, RequestTemplate::kManual},
};

constexpr std::pair<RezazTorchModeStatus, zch::TorchModeStatus> kTorchStatuses[] = {
    {RezazTorchModeStatus::kNotAvailable, zch::TorchModeStatus::kNotAvailable},
    {RezazTorchModeStatus::kAvailableOff, zch::TorchModeStatus::kAvailableOff},
    {RezazTorchModeStatus::kAvailableOn, zch::TorchModeStatus::kAvailableOn},
};

// Zero has no row, nor has any other number without a counterpart; ConvertStreamUseCaseFromZch
// turns these into the default.
constexpr std::pair<int32_t, StreamUseCase> kUseCases[] = {
    {1, StreamUseCase::kPreview},           {2, StreamUseCase::kStillCapture},  {3, StreamUseCase::kVideoRecord},
    {4, StreamUseCase::kPreviewVideoStill}, {5, StreamUseCase::kVideoCall},     {6, StreamUseCase::kCroppedRaw},
    {0x10000, StreamUseCase::kVendor0},     {0x10001, StreamUseCase::kVendor1}, {0x10002, StreamUseCase::kVendor2},
};

constexpr std::pair<int32_t, DynamicRangeProfile> kDynamicRangeProfiles[] = {
    {1, DynamicRangeProfile::kStandard},
    {2, DynamicRangeProfile::kHlg10},
};

// One program format and what the framework and its allocator need for it. The program's format is
// the unique key; `zch_format` may repeat.
struct FormatRow {
  HalPixelFormat format;
  PixelFormat zch_format;
  uint32_t compression = 0;
  // Off unless a row says otherwise, so a format added without it can be converted to the
  // framework but not accepted from it.
  bool requestable = false;
};

// YCBCR_420_888 stands in three rows, with compression 0, 6 and 9, and YCBCR_P010 likewise. Only
// the plain row of each is requestable, which keeps the way back from the framework unambiguous.
constexpr FormatRow kFormats[] = {
    {HalPixelFormat::RGB_888, PixelFormat::RGB_888, 0, true},
    {HalPixelFormat::RAW16, PixelFormat::RAW16, 0, true},
    {HalPixelFormat::BLOB, PixelFormat::BLOB, 0, true},
    {HalPixelFormat::IMPLEMENTATION_DEFINED, PixelFormat::IMPLEMENTATION_DEFINED, 0, true},
    {HalPixelFormat::YCBCR_420_888, PixelFormat::YCBCR_420_888, 0, true},
    {HalPixelFormat::RAW10, PixelFormat::RAW10, 0, true},
    {HalPixelFormat::RAW12, PixelFormat::RAW12, 0, true},
    {HalPixelFormat::YCBCR_P010, PixelFormat::YCBCR_P010, 0, true},
    {HalPixelFormat::YCBCR_420_HBWC, PixelFormat{305}},
    {HalPixelFormat::YCBCR_10_HBWC, PixelFormat{307}},
    {HalPixelFormat::YCBCR_420_HBWC_L64, PixelFormat{336}},
    {HalPixelFormat::YCBCR_420_HBWC_L96, PixelFormat{337}},
    {HalPixelFormat::YCBCR_10_HBWC_L64, PixelFormat{368}},
    {HalPixelFormat::YCBCR_10_HBWC_L96, PixelFormat{369}},
    {HalPixelFormat::YCBCR_10_HBWC_L128, PixelFormat{370}},
    {HalPixelFormat::YCBCR_420_VIDEO_307, PixelFormat{775}},
    {HalPixelFormat::YCBCR_420_VIDEO, PixelFormat{291}},
    {HalPixelFormat::YCBCR_10_PACKED_GPU, PixelFormat{774}},
    {HalPixelFormat::YCBCR_420_TILE_6, PixelFormat::YCBCR_420_888, 6},
    {HalPixelFormat::YCBCR_420_TILE_9, PixelFormat::YCBCR_420_888, 9},
    {HalPixelFormat::YCBCR_P010_TILE_6, PixelFormat::YCBCR_P010, 6},
    {HalPixelFormat::YCBCR_P010_TILE_9, PixelFormat::YCBCR_P010, 9},
};

using CustomRow = std::pair<Dataspace, CustomDataSpace>;
// Searched by either column, so both must stay free of duplicates.
constexpr CustomRow kCustomDataSpaces[] = {
    {Dataspace::UNKNOWN, CustomDataSpace::kUnknown}, {Dataspace::ARBITRARY, CustomDataSpace::kArbitrary},
    {Dataspace::DEPTH, CustomDataSpace::kDepth},     {Dataspace::SENSOR, CustomDataSpace::kSensor},
    {Dataspace::JPEG_R, CustomDataSpace::kJpegR},
};

// Old values that have none of the three colour fields set and so cannot be unpacked. The table is
// read in one direction only; on the way back ColorField packs the colour space into bits.
constexpr std::pair<Dataspace, ColorSpace> kLegacyColorSpaces[] = {
    {Dataspace::LEGACY_JFIF, {Standard::kBt601_625, Transfer::kSmpte170M, Range::kFull}},
    {Dataspace{258}, {Standard::kBt601_625, Transfer::kSmpte170M, Range::kLimited}},
    {Dataspace{259}, {Standard::kBt601_525, Transfer::kSmpte170M, Range::kLimited}},
    {Dataspace{260}, {Standard::kBt709, Transfer::kSmpte170M, Range::kLimited}},
    {Dataspace{512}, {Standard::kBt709, Transfer::kLinear, Range::kFull}},
    {Dataspace{513}, {Standard::kBt709, Transfer::kSrgb, Range::kFull}},
};

// One of the three bit fields of a framework data space, which are numbered as the program's enumerations.
template <typename Value>
struct ColorField {
  const char* name;
  int shift;
  uint32_t mask;
  // The highest value that is accepted. It has to follow when the enumeration grows, or the new
  // values are refused.
  Value last;

  // Writes `*value` even when it is out of range, so callers unpack into a local. For example 12
  // << 16 gives the standard 12, one above kAdobeRgb, and is refused.
  bool Unpack(uint32_t bits, Value* value) const {
    *value = static_cast<Value>((bits & mask) >> shift);
    if (*value > last) LOG(ERROR) << "Unexpected ZCH Colorspace " << name << ": " << (bits & mask);
    return *value <= last;
  }

  // Adds to `*bits` with OR, so they must start at zero. A value that is too large is added as
  // well and may spill into the next field, so the bits are of use only if every Pack returned
  // true.
  bool Pack(Value value, uint32_t* bits) const {
    if (value > last) LOG(ERROR) << "Unexpected Rezaz Colorspace " << name << ": " << ColorSpace::ToString(value);
    *bits |= EnumToValue(value) << shift;
    return value <= last;
  }
};

// The fields lie side by side without overlap: bits 16 to 21, 22 to 26 and 27 to 29.
constexpr ColorField<Standard> kStandard = {"standard", 16, 0x3F0000, Standard::kAdobeRgb};
constexpr ColorField<Transfer> kTransfer = {"transfer", 22, 0x7C00000, Transfer::kHlg};
constexpr ColorField<Range> kRange = {"range", 27, 0x38000000, Range::kExtended};

// Leaves `*out` alone when there is no row, which callers rely on for trying a second table or
// keeping a default. `Out` is a type of its own so that a row's value can be assigned to a
// DataSpace, which holds either kind.
template <typename From, typename To, size_t N, typename Out>
status_t LookUp(const std::pair<From, To> (&table)[N], From from, Out* out) {
  const auto* row = std::ranges::find(table, from, &std::pair<From, To>::first);
  if (row == std::end(table)) return -EINVAL;
  *out = row->second;
  return OK;
}

}  // namespace

status_t ConvertRequestTemplateFromZch(zch::RequestTemplate zch_request_template,
                                       RequestTemplate* rezaz_request_template) {
  if (rezaz_request_template == nullptr) return Refuse(-EINVAL, "rezaz_request_template is nullptr!");
  return LookUp(kRequestTemplates, zch_request_template, rezaz_request_template);
}

status_t ConvertTorchModeStatusToZch(RezazTorchModeStatus status, zch::TorchModeStatus* hal_torch_mode_status) {
  if (hal_torch_mode_status == nullptr) return Refuse(-EINVAL, "hal_torch_mode_status is nullptr!");
  return LookUp(kTorchStatuses, status, hal_torch_mode_status);
}

status_t ConvertPixelFormatFromZch(PixelFormat zch_format, HalPixelFormat* format) {
  for (const FormatRow& row : kFormats) {
    // Skips rows such as the one for 774, which the program can send but does not take, and the
    // compressed variants of YCBCR_420_888.
    if (!row.requestable || row.zch_format != zch_format) continue;
    *format = row.format;
    return OK;
  }
  LOG(ERROR) << "Unexpected ZCH format " << EnumToValue(zch_format);
  return -EINVAL;
}

status_t ConvertPixelFormatToZch(HalPixelFormat format, PixelFormat* zch_format, uint32_t* compression) {
  *compression = 0;
  const FormatRow* row = std::ranges::find(kFormats, format, &FormatRow::format);
  if (row == std::end(kFormats)) {
    LOG(ERROR) << "Unexpected Rezaz format " << FormatToString(format);
    return -EINVAL;
  }
  *zch_format = row->zch_format;
  *compression = row->compression;
  return OK;
}

status_t ConvertDataSpaceFromZch(Dataspace zch_data_space, DataSpace* rezaz_data_space) {
  if (rezaz_data_space == nullptr) return Refuse(-EINVAL, "rezaz_data_space is nullptr!");
  const auto bits = static_cast<uint32_t>(zch_data_space);
  // No colour field is set, so the number as a whole is the key. The two tables share no key, and
  // their order does not matter.
  if ((bits & (kStandard.mask | kTransfer.mask | kRange.mask)) == 0) {
    if (LookUp(kCustomDataSpaces, zch_data_space, rezaz_data_space) == OK ||
        LookUp(kLegacyColorSpaces, zch_data_space, rezaz_data_space) == OK) {
      return OK;
    }
    LOG(ERROR) << "Unexpected ZCH Dataspace: " << EnumToValue(zch_data_space);
    return -EINVAL;
  }
  // Filled field by field apart from the output, since a later field may still be refused.
  ColorSpace color;
  // Stops at the first bad field, so one error is logged for each data space. Bits outside the
  // three fields are ignored.
  if (!kStandard.Unpack(bits, &color.standard) || !kTransfer.Unpack(bits, &color.transfer) ||
      !kRange.Unpack(bits, &color.range)) {
    return -EINVAL;
  }
  *rezaz_data_space = color;
  return OK;
}

status_t ConvertDataSpaceToZch(const DataSpace& rezaz_data_space, Dataspace* zch_data_space) {
  if (zch_data_space == nullptr) return Refuse(-EINVAL, "zch_data_space is nullptr!");
  if (const auto* custom = std::get_if<CustomDataSpace>(&rezaz_data_space)) {
    // Custom data spaces without a row, such as kDynamicDepth, are refused.
    const CustomRow* row = std::ranges::find(kCustomDataSpaces, *custom, &CustomRow::second);
    if (row == std::end(kCustomDataSpaces)) {
      LOG(ERROR) << "Unexpected Rezaz Dataspace: " << DataSpaceToString(rezaz_data_space);
      return -EINVAL;
    }
    *zch_data_space = row->first;
    return OK;
  }
  const auto& color = std::get<ColorSpace>(rezaz_data_space);
  // BT.601 625 (2), SMPTE 170M (3) and full range (1) give 0x20000 | 0xC00000 | 0x8000000 =
  // 0x08C20000. A colour space whose fields are all 0 packs to 0, which reads back as the custom
  // kUnknown.
  uint32_t bits = 0;
  if (!kStandard.Pack(color.standard, &bits) || !kTransfer.Pack(color.transfer, &bits) ||
      !kRange.Pack(color.range, &bits)) {
    return -EINVAL;
  }
  *zch_data_space = static_cast<Dataspace>(bits);
  return OK;
}

StreamUseCase ConvertStreamUseCaseFromZch(int64_t use_case) {
  StreamUseCase converted = StreamUseCase::kDefault;
  // The status can be ignored, because a failed search leaves the default in place.
  LookUp(kUseCases, static_cast<int32_t>(use_case), &converted);
  return converted;
}

status_t ConvertDynamicRangeProfileFromZch(int32_t zch_profile, DynamicRangeProfile* profile) {
  return LookUp(kDynamicRangeProfiles, zch_profile, profile);
}

}  // namespace rezaz
