#include "rezaz/controllers/calibration_data/module_calibration_dump.h"

#include <fmt/format.h>

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/controllers/calibration_data/calibration_data_dump.h"

namespace rezaz {
namespace {

// What the log says about one kind.
struct DumpWords {
  std::string unavailable;
  std::string failed;
  std::string dumped;
};

class Dumper {
 public:
  Dumper(std::string_view name, const std::string& directory) : name_(name), path_prefix_(directory + name_) {}

  bool IsAvailable(const auto& result, const DumpWords& words) const {
    if (!result.ok()) LOG(ERROR) << name_ << " Could not get " << words.unavailable << ". " << result.status();
    return result.ok();
  }

  void Write(const auto& record, auto dump, const std::string& suffix, const DumpWords& words) const {
    const std::string path = path_prefix_ + suffix;
    if (const Status status = dump(record, name_, path); status.ok()) {
      LOG(INFO) << name_ << " successfully dumped " << words.dumped << ": " << path;
    } else {
      LOG(ERROR) << "Failed to dump " << words.failed << status;
    }
  }

  void Whole(const auto& result, auto dump, const std::string& suffix, const DumpWords& words) const {
    if (IsAvailable(result, words)) Write(*result, dump, suffix, words);
  }

  // For records that are nothing without their `data`.
  void UnlessEmpty(const auto& result, auto dump, const std::string& suffix, const DumpWords& words) const {
    if (result.ok() && result->data.empty()) return LogEmpty(words);
    Whole(result, dump, suffix, words);
  }

  void Raw(const StatusOr<Span<const EepromImage>>& blocks) const {
    const DumpWords words = {"raw EEPROM data", "raw data:  ", "raw EEPROM data"};
    if (!IsAvailable(blocks, words)) return;
    for (size_t i = 0; i < blocks->size(); ++i) {
      Write((*blocks)[i], DumpRawEepromData, blocks->size() > 1 ? fmt::format("_Raw_{}_OTP.bin", i) : "_Raw_OTP.bin",
            words);
    }
  }

  void WhiteBalance(const StatusOr<std::vector<WhiteBalanceCalibration>>& entries) const {
    if (entries.ok() && entries->empty()) {
      LOG(WARNING) << name_ << " White balance calibration data is empty. Will not dump.";
      return;
    }
    Whole(entries, DumpWhiteBalanceCalibration, "_WB_OTP.txt",
          {"white balance calibration data", "WB data: ", "white balance calibration data"});
  }

  void LensDistortion(const StatusOr<std::vector<LensDistortionCalibration>>& records) const {
    constexpr std::string_view kModelNames[] = {"D5", "D12", "D10"};  // from model 1 on
    const DumpWords words = {"Lens distortion calibration data",
                             "lens distortion data:  ", "lens distortion calibration data"};
    if (!IsAvailable(records, words)) return;
    if (records->empty()) LogEmpty(words);
    for (const LensDistortionCalibration& record : *records) {
      if (record.model < 1 || record.model > std::size(kModelNames)) {
        LOG(ERROR) << "Unexpected distortion model: " << int{record.model};
        continue;
      }
      Write(record, DumpLensDistortionCalibration, fmt::format("_Distortion_OTP_{}.txt", kModelNames[record.model - 1]),
            words);
    }
  }

  void Focus(float setting, const StatusOr<AutoFocusCalibration>& record) const {
    const std::string words = "AF calibration data" + OfSetting(setting);
    Whole(record, DumpAutoFocusCalibration, SettingPrefix(setting) + "_AF_OTP.txt",
          {words, "focus data" + OfSetting(setting) + ". ", words});
  }

  void LensShading(float setting, const StatusOr<LensShadingCalibration>& record) const {
    const std::string words = "LSC calibration data" + OfSetting(setting);
    Whole(record, DumpLensShadingCalibration, SettingPrefix(setting) + "_LSC_OTP.txt",
          {words, "lens shading data" + OfSetting(setting) + ". ", words});
  }

  void Pdaf(float setting, const StatusOr<std::vector<PdafCalibration>>& records) const {
    constexpr std::string_view kTypeWords[] = {"Vbin_", "Hbin_", "HVbin_", "PartialPd_"};
    const DumpWords words = {fmt::format("PDAF calibration data. calibration setting: {:.2f}", setting),
                             "PDAF data" + OfSetting(setting) + " for ", "PDAF calibration data" + OfSetting(setting)};
    if (!IsAvailable(records, words)) return;
    if (records->empty())
      LOG(ERROR) << name_ << " Pdaf calibration data" << OfSetting(setting) << " is empty. Skipping dump.";
    for (const PdafCalibration& record : *records) {
      const std::string_view type =
          kTypeWords[static_cast<size_t>(std::min(record.pd_data_type, PdDataType::kPartialPd))];
      Write(record, DumpPdafCalibration,
            fmt::format("{}_PDAF_{}OTP.txt", SettingPrefix(setting), records->size() > 1 ? type : ""), words);
    }
  }

 private:
  static std::string OfSetting(float setting) { return fmt::format(" of calibration setting: {:.2f}", setting); }

  static std::string SettingPrefix(float setting) {
    std::string prefix = setting == 0 ? "" : fmt::format("_AMBERLYN_{:.2f}", setting);
    std::ranges::replace(prefix, '.', '_');
    return prefix;
  }

  void LogEmpty(const DumpWords& words) const {
    LOG(ERROR) << name_ << " " << words.unavailable << " is empty, will not dump.";
  }

  const std::string name_;
  const std::string path_prefix_;
};

void Announce(const CalibrationDataConfig& config, const std::string& directory) {
  std::string kinds = " Raw data,";
  for (const auto& [has_data, word] : {std::pair{HasData(config.auto_focus), " Autofocus,"},
                                       {HasData(config.white_balance), " White balance,"},
                                       {HasData(config.lens_shading), " Lens shading,"},
                                       {HasData(config.pdaf), " PDAF, "},
                                       {HasData(config.lens_distortion), " Lens distortion,"},
                                       {HasData(config.geo), " GEO,"},
                                       {HasData(config.qsc), " QSC,"},
                                       {HasData(config.dark_shading), " Dark shading,"},
                                       {HasData(config.static_dpc), " Defect pixel cluster,"},
                                       {HasData(config.ois_code_per_degree), " OIS code per degree,"},
                                       {HasData(config.amberlyn_calibration), " Amberlyn,"}}) {
    if (has_data) kinds += word;
  }
  LOG(INFO) << config.name << " will dump calibration data to " << directory << " :" << kinds;
}

}  // namespace

void DumpModuleCalibration(const CalibrationDataConfig& config, const ModuleCalibration& data,
                           const StatusOr<Span<const EepromImage>>& raw_blocks, const std::string& directory) {
  Announce(config, directory);
  const Dumper dump(config.name, directory);
  const ModuleCalibration::PerSetting& primary = data.per_setting.at(0);
  dump.Raw(raw_blocks);
  if (HasData(config.auto_focus)) dump.Focus(0, primary.auto_focus);
  if (HasData(config.white_balance)) dump.WhiteBalance(data.white_balance);
  if (HasData(config.lens_shading)) dump.LensShading(0, primary.lens_shading);
  if (HasData(config.pdaf)) dump.Pdaf(0, primary.pdaf);
  if (HasData(config.lens_distortion)) dump.LensDistortion(data.lens_distortion);
  if (HasData(config.geo)) {
    dump.UnlessEmpty(data.geo, DumpGeoCalibration, "_GEO_OTP.proto",
                     {"Geo calibration data", "Geo data:  ", "Geo data"});
  }
  if (HasData(config.qsc)) {
    dump.UnlessEmpty(data.qsc, DumpQscCalibration, "_QSC_OTP.txt", {"Qsc calibration data", "QSC data:  ", "Qsc data"});
  }
  if (HasData(config.dark_shading)) {
    dump.Whole(data.dark_shading, DumpDarkShadingCalibration, "_DS_OTP.txt",
               {"DS calibration data", "dark shading data:  ", "DS calibration data"});
  }
  if (HasData(config.static_dpc)) {
    dump.UnlessEmpty(data.static_dpc, DumpDpcCalibration, "_DPC_OTP.txt",
                     {"Dpc calibration data", "DPC data:  ", "Dpc data"});
  }
  if (HasData(config.ois_code_per_degree)) {
    dump.Whole(data.ois_code_per_degree, DumpOisSensitivity, "_OIS_OTP.txt",
               {"OIS cpd data", "OIS cpd data: ", "OIS cpd data"});
  }
  if (HasData(config.amberlyn_calibration)) {
    dump.Whole(data.amberlyn, DumpAmberlynCalibration, "_AMBERLYN_OTP.txt",
               {"amberlyn data", "amberlyn data: ", "amberlyn data"});
  }
  for (const float setting : data.settings) {
    if (setting == 0) continue;
    const ModuleCalibration::PerSetting& records = data.per_setting.at(setting);
    dump.Focus(setting, records.auto_focus);
    dump.LensShading(setting, records.lens_shading);
    dump.Pdaf(setting, records.pdaf);
  }
}

}  // namespace rezaz
