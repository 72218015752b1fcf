/*
 * Turns a stored white-balance calibration of the LED flash into a table from camera position and
 * lens type to two ratios. The binary form is read as one message, whose numeric keys are checked
 * and then cast to the table's enums. The text form goes line by line through ParseLine, which
 * looks its words up in constant tables and sets one ratio each time; whether both ratios of a
 * module are there can be told only after the last line. Both ways fill a local table and return
 * it only if nothing failed, so a caller never sees half of one.
 */
#include "rezaz/controllers/awb/auto_white_balance_calibration_data_parser.h"

#include <algorithm>
#include <string>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/awb/awb_calibration.pb.h"

namespace rezaz {
namespace {

constexpr size_t kFieldsPerLine = 4;

struct PositionWord {
  std::string_view word;
  CameraPosition position;
};

struct LensWord {
  std::string_view word;
  LensType lens_type;
};

// The pointer to the member lets one row serve both for storing a ratio and for finding out later
// that it is missing.
struct RatioWord {
  std::string_view word;
  std::optional<float> LedFlashWbRatios::* ratio;
  std::string_view duplicate_error;
  std::string_view missing_error;
};

constexpr PositionWord kPositions[] = {{"rear", CameraPosition::kRear}, {"front", CameraPosition::kFront}};

// The factory calls the main camera "wide".
constexpr LensWord kLenses[] = {
    {"wide", LensType::kNormal}, {"uw", LensType::kWide}, {"uwide", LensType::kWide}, {"tele", LensType::kTele}};

// The order decides which ratio is reported if a module lacks one: r over g is looked at first.
constexpr RatioWord kRatios[] = {
    {"rg", &LedFlashWbRatios::r_over_g, "Duplicate flash calibration data on r over g value",
     "Missing flash calibration data on r over g value"},
    {"bg", &LedFlashWbRatios::b_over_g, "Duplicate flash calibration data on b over g value",
     "Missing flash calibration data on b over g value"},
};

// The match is exact, including case. The error text is completed by the word that was not found.
template <typename Row, size_t N>
StatusOr<Row> FindWord(const Row (&table)[N], std::string_view word, std::string_view error) {
  const Row* row = std::ranges::find(table, word, &Row::word);
  if (row == std::end(table)) return InternalError(StrCat(error, word));
  return *row;
}

// The order of the checks decides which fault is told: number of fields, position, lens, value,
// then tag. The table is touched only after all of them.
Status ParseLine(std::string_view line, LedFlashWbCalibration& table) {
  // Each single space separates, so a doubled or trailing one yields an empty field and a wrong
  // count.
  const std::vector<std::string_view> fields = StrSplit(line, ' ');
  if (fields.size() != kFieldsPerLine) {
    // The count is capped at 5, which stands for "too many": a line of six fields is also reported
    // as 5.
    return InternalErrorBuilder() << "Incorrect line split size: " << std::min(fields.size(), kFieldsPerLine + 1)
                                  << ", expected: 4";
  }
  ASSIGN_OR_RETURN(const auto position, FindWord(kPositions, fields[0], "Unsupported flash calibration position: "));
  ASSIGN_OR_RETURN(const auto lens, FindWord(kLenses, fields[1], "Unsupported flash calibration lens type: "));
  float value = 0;
  // SimpleAtof skips white space around the number, so the "\r" of a Windows line end does no
  // harm.
  if (!SimpleAtof(fields[3], &value))
    return InternalError(StrCat("Failed to convert flash calibration value into floating point, value: ", fields[3]));
  ASSIGN_OR_RETURN(const auto tag, FindWord(kRatios, fields[2], "Unexpected flash calibration value tag: "));

  // The first line of a module creates its entry with both ratios unset. As they are optional, a
  // ratio of 0 still counts as given when a second one comes.
  std::optional<float>& ratio = table[{position.position, lens.lens_type}].*tag.ratio;
  if (ratio) return InternalError(tag.duplicate_error);
  ratio = value;
  return OkStatus();
}

}  // namespace

StatusOr<LedFlashWbCalibration> ParseLedAwbCalibrationProto(std::string_view path) {
  AwbCalibrationPack pack;
  if (!ReadBinaryProto(DevicePath(path), &pack).ok()) return InternalError(StrCat("Failed to parse from ", path));

  LedFlashWbCalibration table;
  for (const auto& [position, lenses] : pack.camera_position_map()) {
    // The keys of the message are plain integers, so they are checked before the casts below,
    // which rely on both enums using the same numbers.
    if (!AwbCameraPosition_IsValid(position)) return InternalError(StrCat("Unknown camera position: ", position));
    for (const auto& [lens_type, data] : lenses.lens_type_map()) {
      if (!AwbLensType_IsValid(lens_type)) return InternalError(StrCat("Unknown lens type: ", lens_type));
      table[{static_cast<CameraPosition>(position), static_cast<LensType>(lens_type)}] = {data.rg(), data.bg()};
    }
  }
  return table;
}

StatusOr<LedFlashWbCalibration> ParseLedAwbCalibrationText(std::string_view path) {
  // The lines and their fields are views into this text, which therefore has to outlive the loop.
  const StatusOr<std::string> text = ReadFile(DevicePath(path));
  if (!text.ok()) return InternalError(StrCat("Failed to open ", path));

  std::vector<std::string_view> lines = StrSplit(*text, '\n');
  // Splitting gives at least one piece, so there is a last one even for an empty file. Only the
  // piece after a final line break is dropped; an empty line elsewhere is an error.
  if (lines.back().empty()) lines.pop_back();
  LedFlashWbCalibration table;
  for (const std::string_view line : lines) RETURN_IF_ERROR(ParseLine(line, table));

  for (const auto& [module, ratios] : table) {
    for (const RatioWord& tag : kRatios) {
      if (!(ratios.*tag.ratio)) return InternalError(tag.missing_error);
    }
  }
  if (table.empty()) return InternalError("Empty flash calibration data file");
  return table;
}

}  // namespace rezaz
