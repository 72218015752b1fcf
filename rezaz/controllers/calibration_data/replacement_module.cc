/*
 * Decides whether a camera module is a service replacement and writes the answer into small text
 * files. IsReplacementModule follows the configuration's indicator to the geo data or to the FATP
 * entries, and the FATP path looks either at the module type or at the serial number. kSlots ties
 * a camera to its FATP tag, its serial number files and its flag file, and serves both the
 * decision and WriteReplacementFlags. Helpers that cannot tell return nothing, which DecideByFatp
 * turns into "no replacement" after logging. The decision is not stored here: the caller hands it
 * to WriteReplacementFlags.
 */
#include "rezaz/controllers/calibration_data/replacement_module.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdint>
#include <sstream>
#include <string>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

using Entries = std::vector<FatpEntry>;

constexpr Property<std::string> kSerialNumberDirectory{
    "vendor.camera.debug.persist_serial_number_directory", "/mnt/vendor/persist/camera/sensor/",
    "holds the serial numbers of the modules that the device was built with"};
constexpr Property<std::string> kFlagDirectory{
    "vendor.camera.debug.replacement_module_flag_directory", "/mnt/vendor/persist/camera/",
    "gets a file for each camera that says whether its module is a replacement"};

// One camera that can be flagged, with all that is needed to check and mark it.
struct CameraSlot {
  CameraPosition position;
  std::optional<LensType> lens_type;  // nothing: any
  FatpTag serial_number_tag;
  std::string_view flag_file;
  std::string_view serial_number_file;
  // A second file name to try when the first cannot be read. Empty where there is just one.
  std::string_view other_serial_number_file = {};
};

// No two rows match the same camera, so their order does not affect FindSlot. The rear rows are
// also the set that WriteReplacementFlags marks together for a geo indicator.
constexpr CameraSlot kSlots[] = {
    {CameraPosition::kRear, LensType::kNormal, FatpTag::kRearSerialNumber, "rl_module_rear_main", "sensor_wide"},
    {CameraPosition::kRear, LensType::kWide, FatpTag::kRearWideSerialNumber, "rl_module_rear_wide", "sensor_uw"},
    {CameraPosition::kRear, LensType::kTele, FatpTag::kRearTeleSerialNumber, "rl_module_rear_tele", "sensor_tele"},
    {CameraPosition::kFront, {}, FatpTag::kFrontSerialNumber, "rl_module_front_cam", "sensor_fcam"},
    {CameraPosition::kFrontInner,
     {},
     FatpTag::kFrontInnerSerialNumber,
     "rl_module_front_inner_cam",
     "sensor_inner_fcam",
     "sensor_fcam_inner"},
    {CameraPosition::kFrontOuter,
     {},
     FatpTag::kFrontOuterSerialNumber,
     "rl_module_front_outer_cam",
     "sensor_outer_fcam",
     "sensor_fcam_outer"},
};

// Null if no row fits, such as for a rear camera whose lens type is none of the three listed. The
// result points into the constant table and stays valid.
const CameraSlot* FindSlot(const ModuleSpec& camera) {
  for (const CameraSlot& slot : kSlots) {
    // A row without a lens type takes the camera's own for the comparison and so matches any lens
    // in that position.
    if (slot.position == camera.position && slot.lens_type.value_or(camera.lens_type) == camera.lens_type) return &slot;
  }
  return nullptr;
}

// Nothing if the type is missing, malformed or unknown. For example, "1" gives true, "0" and "9"
// give false, and "2" or "1x" give nothing. If the tag occurs more than once, the first entry
// counts.
std::optional<bool> IsReplacementType(const Entries& entries) {
  constexpr int32_t kReplacementType = 1;
  constexpr int32_t kKnownTypes[] = {0, kReplacementType, 9};
  const auto entry = std::ranges::find(entries, FatpTag::kModuleType, &FatpEntry::tag);
  if (entry == entries.end()) {
    LOG(ERROR) << "No FATP property containing module type.";
  } else if (const std::optional<int32_t> type = ParseFatpNumber<int32_t>(entry->value); !type) {
    LOG(ERROR) << "Module type value is not fully convertible to int: " << entry->value;
  } else if (std::ranges::count(kKnownTypes, *type) == 0) {
    // The type declared in the condition above is still in scope here and is known to hold a
    // value.
    LOG(ERROR) << "Module type unknown: " << *type;
  } else {
    return *type == kReplacementType;
  }
  return std::nullopt;
}

// The first file that can be read decides, even if it holds no word; the second name is tried only
// after a failed read. The warning names the last path tried.
std::string ReadPersistedSerialNumber(const CameraSlot& slot) {
  const std::string directory = kSerialNumberDirectory.Get();
  std::string path;
  for (const std::string_view file : {slot.serial_number_file, slot.other_serial_number_file}) {
    // Stops before an empty name is joined to the directory, which would also put the wrong path
    // into the warning below.
    if (file.empty()) break;
    path = JoinPath(directory, file);
    if (const StatusOr<std::string> content = ReadFile(DevicePath(path)); content.ok()) {
      std::string first_word;
      // Extraction skips leading white space and stops at the next, so a file with "AB12" and a
      // newline compares equal to an entry "AB12".
      std::istringstream(*content) >> first_word;
      return first_word;
    }
  }
  LOG(WARNING) << "Could not open " << path;
  return "";
}

// Nothing if the camera has no slot or the entries lack its tag. The persisted file is read only
// once an entry is found, and the comparison is of the exact text.
std::optional<bool> HasOtherSerialNumber(const ModuleSpec& camera, const Entries& entries) {
  const CameraSlot* const slot = FindSlot(camera);
  if (slot == nullptr) {
    LOG(ERROR) << "Unknown FATP serial number tag for " << camera;
    return std::nullopt;
  }
  const auto entry = std::ranges::find(entries, slot->serial_number_tag, &FatpEntry::tag);
  if (entry != entries.end()) return entry->value != ReadPersistedSerialNumber(*slot);
  LOG(ERROR) << "No fatp property containing tag " << static_cast<int32_t>(slot->serial_number_tag) << " in " << camera;
  return std::nullopt;
}

// The mere presence of geo data marks a replacement; its content is not looked at.
bool DecideByGeo(const CalibrationDataConfig& config, const StatusOr<GeoCalibration>& geo) {
  if (!HasData(config.geo)) {
    LOG(WARNING) << config.name << " has no geo parser despite replacement module indicator uses geo.";
    return false;
  }
  if (!geo.ok())
    LOG(ERROR) << config.name << " Problem getting geo data while ch;ecking for replacement module: " << geo.status();
  // The status has to be tested first, because a failed result has no value to look into.
  return geo.ok() && geo->present;
}

// Expects one of the FATP indicators: whatever is not kFatpModuleType is decided by serial number.
// IsReplacementModule has dealt with kNone and kGeo before.
bool DecideByFatp(const CalibrationDataConfig& config, const StatusOr<Entries>& entries) {
  if (!HasData(config.fatp)) {
    LOG(WARNING) << config.name << " has no fatp parser despite replacement module indicator uses fatp module type.";
    return false;
  }
  if (!entries.ok()) {
    LOG(ERROR) << config.name
               << " Problem getting FATP data while checking for replacement module: " << entries.status();
    return false;
  }
  const bool by_type = config.replacement_module_indicator == ReplacementModuleIndicator::kFatpModuleType;
  const std::optional<bool> decision =
      by_type ? IsReplacementType(*entries) : HasOtherSerialNumber(config.camera_id, *entries);
  if (!decision)
    LOG(ERROR) << config.name << (by_type ? " module type not found" : " fatp serial number entry not found.");
  // An undecided check counts as a factory module.
  return decision.value_or(false);
}

// Replaces the flag with one line, "true" or "false". A failure ends in the log and not with the
// caller, so one bad file does not keep the next from being written.
void WriteFlag(const CameraSlot& slot, bool is_replacement, std::string_view failure_words) {
  const std::string path = JoinPath(kFlagDirectory.Get(), slot.flag_file);
  if (WriteFileAtomically(DevicePath(path), is_replacement ? "true\n" : "false\n").ok()) return;
  LOG(ERROR) << "Could not open " << path;
  LOG(ERROR) << failure_words << InternalError("Failed to open: " + path);
}

}  // namespace

bool IsReplacementModule(const CalibrationDataConfig& config, const StatusOr<GeoCalibration>& geo,
                         const StatusOr<std::vector<FatpEntry>>& fatp_entries) {
  // Has to come first, since the choice below would send kNone to the FATP check.
  if (config.replacement_module_indicator == ReplacementModuleIndicator::kNone) return false;
  return config.replacement_module_indicator == ReplacementModuleIndicator::kGeo ? DecideByGeo(config, geo)
                                                                                 : DecideByFatp(config, fatp_entries);
}

void WriteReplacementFlags(const CalibrationDataConfig& config, bool is_replacement) {
  const ModuleSpec& camera = config.camera_id;
  if (config.replacement_module_indicator == ReplacementModuleIndicator::kNone ||
      camera.instance == SensorInstance::kVirtual)
    return;
  const std::string_view lens = LensTypeToString(camera.lens_type);
  const bool is_rear = camera.position == CameraPosition::kRear;
  // Needed even when all rear flags are written below: a rear camera without a row of its own
  // writes none.
  const CameraSlot* const own_slot = FindSlot(camera);
  if (own_slot == nullptr) {
    LOG(ERROR) << "Could not find replacement module flag filename for "
               << (is_rear ? "rear camera" : fmt::format("position: {}", CameraPositionToString(camera.position)))
               << " lens: " << lens;
    return;
  }

  LOG(INFO) << "Camera module " << lens
            << (is_replacement ? " has service replacement EEPROM." : " has factory EEPROM.");
  // Only a geo indicator on a rear camera goes on to the loop. There, a replaced tele module
  // writes "true" for main, wide and tele alike, whereas with a FATP indicator it would write just
  // the tele flag.
  if (config.replacement_module_indicator != ReplacementModuleIndicator::kGeo || !is_rear) {
    return WriteFlag(*own_slot, is_replacement, "There was an issue marking camera module. ");
  }
  // The rear cameras are calibrated, and replaced, as one assembly.
  for (const CameraSlot& slot : kSlots) {
    if (slot.position == CameraPosition::kRear)
      WriteFlag(slot, is_replacement, "Failed marking as replacement module. ");
  }
}

}  // namespace rezaz
