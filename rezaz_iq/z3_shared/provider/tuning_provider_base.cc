/*
 * Turns tuning files into an index of forests and answers requests for the tuning of one
 * sub-block. Init sorts the input paths by file name, calibrates and registers the forests of the
 * tuning files, and only then reads the fallback maps, whose entries refer to forests already in
 * the index. A bad file is logged and skipped, and Init fails only if no tuning remains.
 * GetSubBlockTuning and IsSubBlockEnabled go the same way: forest of the use case, tree of the
 * block and, if that tree is missing, once more with the sensor alone.
 */
#include "rezaz_iq/z3_shared/provider/tuning_provider_base.h"

#include <algorithm>
#include <filesystem>

#include "absl/strings/ascii.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"
#include "rezaz_iq/z3_shared/interpolation/interpolator.h"
#include "rezaz_iq/z3_shared/protos/tuning_usecase_kinds.h"
#include "rezaz_iq/z3_shared/provider/tuning_properties.h"

namespace rezaz {
namespace {

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using zeruzeve::GoldenSensorFactoryCalibrationData;
using zeruzeve::TuningTree;
using zeruzeve::TuningUsecase;

constexpr Property<bool> kForceSelector{"vendor.camera.debug.force_tuning_selector_on", false,
                                        "tuning that stands in is chosen by features, not by the closest key"};
constexpr Property<bool> kStrictMatching{"vendor.camera.debug.enable_strict_tuning_usecase_matching", false,
                                         "no tuning stands in when a forest is looked up"};
constexpr Property<bool> kDisableCalibration{"vendor.camera.debug.disable_lsc_eeprom_calibration", false,
                                             "lens shading is corrected as on the golden module"};

// Sorts paths by the end of their names without opening the files: x_fallback_map.binarypb is
// taken for a fallback map, and a binarypb with neither special ending for tuning.
struct TuningInputs {
  bool ClassifyTuningInput(const std::string& path) {
    if (Extension(Basename(path)) != "binarypb") {
      LOG(WARNING) << path << " is not a binarypb.";
      return false;
    }
    if (path.ends_with("golden_sensor_factory_calibration_data.binarypb")) {
      golden.push_back(path);
    } else {
      (path.ends_with("fallback_map.binarypb") ? fallback_maps : tuning).push_back(path);
    }
    return true;
  }

  void Add(const std::string& path) {
    LOG(VERBOSE) << "Input entry: " << path;
    std::error_code error;
    // The overload with an error code does not throw. A path that does not exist counts as no
    // directory, is accepted on its name alone and fails later, when it is read.
    if (!std::filesystem::is_directory(path, error)) {
      const bool accepted = ClassifyTuningInput(path);
      LOG(VERBOSE) << (accepted ? "Input entry is binarypb." : "Input entry is not directory and not binarypb.");
      return;
    }
    LOG(VERBOSE) << "Input entry is directory. Searching for binarypbs.";
    std::vector<std::string> entries;
    for (std::filesystem::directory_iterator it(path, error), end; !error && it != end; it.increment(error)) {
      entries.push_back(it->path());
    }
    // Directory iteration has no fixed order. Sorting makes it repeatable which of two files for
    // the same use case comes first, and LoadTuningFile keeps the first.
    std::ranges::sort(entries);
    bool any = false;
    for (const std::string& entry : entries) any |= ClassifyTuningInput(entry);
    if (!any) LOG(VERBOSE) << "No binarypb was found in the directory.";
  }

  std::vector<std::string> tuning;
  std::vector<std::string> golden;
  std::vector<std::string> fallback_maps;
};

std::vector<GoldenSensorFactoryCalibrationData> ReadGoldenData(const std::vector<std::string>& paths) {
  std::vector<GoldenSensorFactoryCalibrationData> records;
  for (const std::string& path : paths) {
    // Parses in place. A record that failed is taken out again so that Calibrate cannot find it
    // half filled.
    const Status status = ReadBinaryProto(path, &records.emplace_back());
    if (status.ok()) continue;
    LOG(ERROR) << "Golden data parsing status: " << status;
    records.pop_back();
  }
  return records;
}

bool ReadOrLog(const std::string& path, Message* message) {
  const Status status = ReadBinaryProto(path, message);
  if (!status.ok()) LOG(ERROR) << "Failed to parse binarypb. Name: " << path << ": " << status;
  return status.ok();
}

// Null when the forest has none.
const TuningTree* FindTree(const Message& forest, const std::string& field_name) {
  const FieldDescriptor* field = forest.GetDescriptor()->FindFieldByName(field_name);
  if (field == nullptr || field->message_type() != TuningTree::descriptor()) return nullptr;
  // GetMessage on an unset field would return the default instance, which the caller could not
  // tell from a tree that is there.
  if (!forest.GetReflection()->HasField(forest, field)) return nullptr;
  // The cast holds because forests are made from the generated factory's prototype, whose
  // sub-messages are compiled classes and not dynamic ones.
  return static_cast<const TuningTree*>(&forest.GetReflection()->GetMessage(forest, field));
}

StatusOr<Message*> MutableMessageField(Message* message, const std::string& name) {
  const FieldDescriptor* field = message->GetDescriptor()->FindFieldByName(name);
  if (field == nullptr) return NotFoundError(StrCat(name, " field is not found in ", message->ShortDebugString()));
  return message->GetReflection()->MutableMessage(message, field);
}

// Down the first branch only.
Status UnpackFirstDynamicParam(const zeruzeve::Level& level, Message* dynamic_param) {
  for (const zeruzeve::Node& node : level.nodes()) {
    if (node.has_dynamic_param() && node.dynamic_param().UnpackTo(dynamic_param)) return OkStatus();
    // Returning here commits to this child: for the nodes [child A, leaf B], an A without a usable
    // leaf ends in the error, and B is not tried.
    if (node.has_child_level()) return UnpackFirstDynamicParam(node.child_level(), dynamic_param);
  }
  return InternalError("First dynamic_param not found.");
}

bool ResolveSubBlockEnable(const TuningTree& tree, TuningProviderBase::SubBlockControl control) {
  using enum TuningProviderBase::SubBlockControl;
  return control == kFromTuning ? tree.enable() : control == kForceEnable;
}

}  // namespace

// What one Init passes to its helpers. The properties are read once, when it is built, so a change
// during loading does not split the run. The caller's EEPROM map is only pointed at.
struct TuningProviderBase::Loading {
  const Message& tree_set_prototype;
  const SensorEepromDataMap* eeprom_data;
  std::vector<GoldenSensorFactoryCalibrationData> golden;
  bool calibration_disabled = kDisableCalibration.Get();
  bool log_usecases = kEnableTuningUsecaseLog.Get();

  int calibrations = 0;
  int canonical_fallbacks = 0;
  int backup_fallbacks = 0;
};

// Both options are read here once and are const in the index, so a later property change reaches
// only providers made afterwards.
TuningProviderBase::TuningProviderBase()
    : index_({.force_tuning_selector_on = kForceSelector.Get(), .strict_matching = kStrictMatching.Get()}) {}

Status TuningProviderBase::Init(const std::vector<std::string>& paths,
                                const google::protobuf::Descriptor& tree_set_descriptor,
                                const SensorEepromDataMap* eeprom_data) {
  if (paths.empty()) return InvalidArgumentError("Empty input paths.");
  TuningInputs inputs;
  for (const std::string& path : paths) inputs.Add(path);
  if (inputs.tuning.empty()) return InvalidArgumentError("No valid tuning binarypb path.");

  // The descriptor must belong to a compiled-in type, since the generated factory gives null for
  // others and the result is dereferenced at once.
  Loading loading = {*google::protobuf::MessageFactory::generated_factory()->GetPrototype(&tree_set_descriptor),
                     eeprom_data, ReadGoldenData(inputs.golden)};
  LOG(VERBOSE) << "Available sensor EEPROM data: " << (eeprom_data != nullptr ? eeprom_data->size() : 0);
  for (const std::string& path : inputs.tuning) LoadTuningFile(path, loading);
  // The order of entries matters: a use case registered by a canonical entry can be the canonical
  // or backup use case of a later entry, but not of an earlier one.
  for (const std::string& path : inputs.fallback_maps) {
    zeruzeve::TuningUsecaseMap map;
    if (!ReadOrLog(path, &map)) continue;
    for (const auto& entry : map.entries()) {
      // An entry with neither field set also goes to AddBackupFallbacks and ends there, because
      // its empty backup use case has sensor 0, which is not registered.
      entry.has_canonical_usecase() ? AddCanonicalFallbacks(entry, loading) : AddBackupFallbacks(entry, loading);
    }
  }

  size_t served = 0;
  std::string sizes;
  for (size_t i = 0; i < kTuningForestCategories; ++i) {
    const TuningForestCategory category{i};
    served += index_.size(category);
    StrAppend(&sizes, GetCategoryLabel(category), "(", index_.size(category), "), ");
  }
  if (served == 0) return InvalidArgumentError("No valid tuning binarypb.");
  LOG(INFO) << "Tuning binarypb found: " << inputs.tuning.size() << " Tuning binarypb parsed: " << sizes
            << " Golden data binarypb found(" << inputs.golden.size() << "), " << " Calibration applied("
            << loading.calibrations << "), " << " Canonical Fallbacks(" << loading.canonical_fallbacks << "), "
            << " Backup Fallbacks(" << loading.backup_fallbacks << ")";
  return OkStatus();
}

void TuningProviderBase::LoadTuningFile(const std::string& path, Loading& loading) {
  LOG(VERBOSE) << "Trying to parse: " << path;
  zeruzeve::TuningUsecaseData data;
  if (!ReadOrLog(path, &data)) return;
  const TuningUsecase& usecase = data.tuning_usecase();
  if (usecase.camera_sensor() == 0) {
    LOG(ERROR) << "Invalid tuning use case: " << usecase.ShortDebugString() << " in " << path;
    return;
  }
  // RegisterUsecase would fail its CHECK on a second forest, so the first file wins and later ones
  // are skipped with a log.
  if (index_.FindExactly(usecase) != nullptr) {
    LOG(ERROR) << "target_map already contains usecase_key: " << MakeUsecaseKey(usecase);
    return;
  }
  // Allocated on the arena, which frees it together with the other forests; hence there is no
  // delete when unpacking fails.
  Message* const forest = loading.tree_set_prototype.New(&tuning_forest_arena_);
  if (!data.tuning_tree_set().UnpackTo(forest)) {
    LOG(ERROR) << "Failed to unpack tuning_tree_set. Name: " << path;
    return;
  }
  // Done before registration, so that canonical fallbacks, which share this forest, get the
  // calibrated values too.
  Calibrate(usecase, forest, loading);
  index_.RegisterUsecase(usecase, forest);
}

void TuningProviderBase::Calibrate(const TuningUsecase& usecase, Message* forest, Loading& loading) {
  if (loading.eeprom_data == nullptr) return;
  const auto device = loading.eeprom_data->find(usecase.camera_sensor());
  const auto golden =
      std::ranges::find(loading.golden, usecase.camera_sensor(), &GoldenSensorFactoryCalibrationData::camera_sensor);
  // Tested before the switch, so the message about disabled calibration appears only for a sensor
  // that has both device and golden data.
  if (device == loading.eeprom_data->end() || golden == loading.golden.end()) return;
  if (loading.calibration_disabled) {
    LOG_EVERY_N_SEC(INFO, 10) << "EEPROM calibration is disabled bysystem property.";
    return;
  }
  const Status status = ApplySensorEepromCalibration(device->second, *golden, forest);
  // A kNotFound passes without a log. After either failure the caller still registers the forest.
  if (status.ok()) {
    ++loading.calibrations;
  } else if (status.code() != StatusCode::kNotFound) {
    LOG(ERROR) << status << " in " << MakeUsecaseKey(usecase);
  }
}

void TuningProviderBase::AddCanonicalFallbacks(const zeruzeve::TuningUsecaseMap::Entry& entry, Loading& loading) {
  const std::string canonical_key = MakeUsecaseKey(entry.canonical_usecase());
  const Message* const forest = index_.FindExactly(entry.canonical_usecase());
  if (forest == nullptr) {
    LOG(WARNING) << "Skipped populating fallbacks for canonical_usecase: " << canonical_key
                 << ". This is expected for fallbacks maps that support multiple devices.";
    return;
  }
  if (loading.log_usecases) LOG(INFO) << canonical_key << " is mapped for:";
  for (const TuningUsecase& supported : entry.supported_usecases()) {
    // Tuning that is already there wins over a fallback. This also catches a use case listed
    // twice, as its first mention has registered it.
    if (index_.FindExactly(supported) != nullptr) {
      LOG(ERROR) << "target_map already contains fallback usecase_key: " << MakeUsecaseKey(supported);
    } else if (supported.camera_sensor() == 0) {
      LOG(ERROR) << "Invalid tuning use case: " << supported.ShortDebugString() << " as fallback of " << canonical_key;
    } else {
      index_.RegisterUsecase(supported, forest);
      ++loading.canonical_fallbacks;
      if (loading.log_usecases) LOG(INFO) << "    " << MakeUsecaseKey(supported);
    }
  }
}

// Only notes the pairs: the supported use cases get no index entry here, so they add nothing to
// the category sizes and cannot become a closest match. Unlike in AddCanonicalFallbacks, one that
// has its own tuning is accepted, since the exact look-up comes before the backup.
void TuningProviderBase::AddBackupFallbacks(const zeruzeve::TuningUsecaseMap::Entry& entry, Loading& loading) {
  if (index_.FindExactly(entry.backup_usecase()) == nullptr) return;
  if (loading.log_usecases) LOG(INFO) << MakeUsecaseKey(entry.backup_usecase()) << " is mapped for:";
  for (const TuningUsecase& supported : entry.supported_usecases()) {
    index_.SetBackup(supported, entry.backup_usecase());
    ++loading.backup_fallbacks;
    if (loading.log_usecases) LOG(INFO) << "    " << MakeUsecaseKey(supported);
  }
}

// This answer is not kNotFound, so Calibrate logs it as an error, and the forest stays as it was
// loaded.
Status TuningProviderBase::ApplySensorEepromCalibration(const zeruzeve::LscTables&,
                                                        const GoldenSensorFactoryCalibrationData&, Message*) {
  return UnimplementedError("ApplySensorEepromCalibration not implemented");
}

// Fills `sub_block_tuning` step by step, so after an error it may hold only a part, for example
// the enable flag without parameters. The type of that message decides which tree is read.
Status TuningProviderBase::GetSubBlockTuning(const TuningUsecase& usecase, const zeruzeve::CameraState& camera_state,
                                             Message* sub_block_tuning, bool allow_closest_match,
                                             SubBlockControl control) const {
  if (sub_block_tuning == nullptr) return InvalidArgumentError("sub_block_tuning is nullptr.");
  const Message* const forest = index_.FindUsecase(usecase, allow_closest_match);
  if (forest == nullptr) return NotFoundError(StrCat("No tuning for ", MakeUsecaseKey(usecase)));

  const std::string field_name = ToTuningTreeFieldName(sub_block_tuning->GetDescriptor()->full_name());
  const TuningTree* const tree = FindTree(*forest, field_name);
  if (tree == nullptr && IsSensorOnlyUsecase(usecase)) {
    return NotFoundError(
        StrCat("TuningUsecaseData does not contain the requested sub block tuning tree for ", field_name));
  }
  if (tree == nullptr) {
    // Recurses at most once, as the new key names the sensor alone and then meets the check above.
    // It takes the requested sensor: if a forest of sensor 4 stood in for sensor 3, the second
    // look-up is still for 3.
    return GetSubBlockTuning(MakeTuningUsecase(usecase.camera_sensor()), camera_state, sub_block_tuning,
                             allow_closest_match, control);
  }

  const bool enabled = ResolveSubBlockEnable(*tree, control);
  if (const FieldDescriptor* enable = sub_block_tuning->GetDescriptor()->FindFieldByName("enable")) {
    sub_block_tuning->GetReflection()->SetBool(sub_block_tuning, enable, enabled);
  }
  ASSIGN_OR_RETURN(Message* const static_param, MutableMessageField(sub_block_tuning, "static_param"));
  if (!tree->static_param().UnpackTo(static_param)) {
    return InternalError(StrCat("Failed to unpack static_param. ", usecase.DebugString(), "block: ", field_name));
  }
  ASSIGN_OR_RETURN(Message* const dynamic_param, MutableMessageField(sub_block_tuning, "dynamic_param"));
  // A block that is off still gets dynamic parameters, taken from the first branch without regard
  // to the camera state.
  return enabled ? InterpolateTuningTree(*tree, camera_state, dynamic_param)
                 : UnpackFirstDynamicParam(tree->dynamic_top_level(), dynamic_param);
}

// False means switched off as well as not found, and only the log tells them apart. The answer is
// the tree's own flag, so a SubBlockControl given to GetSubBlockTuning has no effect here.
bool TuningProviderBase::IsSubBlockEnabled(const TuningUsecase& usecase, std::string_view name,
                                           bool allow_closest_match) const {
  const Message* const forest = index_.FindUsecase(usecase, allow_closest_match);
  if (forest == nullptr) {
    LOG(ERROR) << "IsSubBlockEnabled: tuning not found for: " << usecase.DebugString()
               << " allow_closest_match: " << allow_closest_match;
    return false;
  }
  if (const TuningTree* tree = FindTree(*forest, ToTuningTreeFieldName(name))) return tree->enable();
  if (!IsSensorOnlyUsecase(usecase)) {
    return IsSubBlockEnabled(MakeTuningUsecase(usecase.camera_sensor()), name, allow_closest_match);
  }
  LOG(ERROR) << "IsSubBlockEnabled: sub-block not found for: " << name << " with usecase: " << usecase.DebugString()
             << " allow_closest_match: " << allow_closest_match;
  return false;
}

// Derives the field name from the type name: "pkg.ToneMapTuning" is cut to "ToneMapTuning",
// becomes "tone_map_tuning" and ends as "tone_map". A name without a dot is used whole, because
// npos + 1 is 0, and a field name such as "tone_map" comes out unchanged.
std::string ToTuningTreeFieldName(std::string_view type_name) {
  constexpr std::string_view kEnding = "_tuning";
  std::string name;
  for (const char letter : type_name.substr(type_name.rfind('.') + 1)) {
    if (absl::ascii_isupper(letter) && !name.empty()) name += '_';
    name += absl::ascii_tolower(letter);
  }
  if (name.ends_with(kEnding)) name.resize(name.size() - kEnding.size());
  return name;
}

// Goes depth first and in node order through all branches, unlike UnpackFirstDynamicParam. The
// pointers lead into `level`, so they hold only while its nodes stay in place.
std::vector<google::protobuf::Any*> CollectDynamicParams(zeruzeve::Level& level) {
  std::vector<google::protobuf::Any*> leaves;
  for (zeruzeve::Node& node : *level.mutable_nodes()) {
    if (node.has_dynamic_param()) {
      leaves.push_back(node.mutable_dynamic_param());
    } else if (node.has_child_level()) {
      std::ranges::copy(CollectDynamicParams(*node.mutable_child_level()), std::back_inserter(leaves));
    }
  }
  return leaves;
}

}  // namespace rezaz
