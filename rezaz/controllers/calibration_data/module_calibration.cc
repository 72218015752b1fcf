#include "rezaz/controllers/calibration_data/module_calibration.h"

namespace rezaz {
namespace {

// `parsers` has one function for each layout of the source.
template <typename Record, typename... Layouts>
StatusOr<Record> Evaluate(const CalibrationSource<Record, Layouts...>& source, const StatusOr<EepromImage>& image,
                          StatusOr<Record> (*... parsers)(const Layouts&, EepromImage)) {
  if (!image.ok()) return image.status();
  StatusOr<Record> result = std::holds_alternative<Record>(source) ? std::get<Record>(source) : Record();
  ((std::holds_alternative<Layouts>(source) ? void(result = parsers(std::get<Layouts>(source), *image)) : void()), ...);
  return result;
}

ModuleCalibration::PerSetting EvaluateSetting(const auto& config, const StatusOr<EepromImage>& image) {
  return {Evaluate(config.auto_focus, image, ParseFocusCalibration), Evaluate(config.pdaf, image, ParsePdafCalibration),
          Evaluate(config.lens_shading, image, ParseLensShadingCalibration)};
}

}  // namespace

ModuleCalibration::ModuleCalibration(const CalibrationDataConfig& config, const StatusOr<EepromImage>& image)
    : per_setting{{0.f, EvaluateSetting(config, image)}},
      white_balance(
          Evaluate(config.white_balance, image, ParseWhiteBalanceCalibration, ParseWhiteBalanceRatioCalibration)),
      lens_distortion(Evaluate(config.lens_distortion, image, ParseLensDistortionCalibration)),
      aec_sync(Evaluate(config.aec_sync, image, ParseAecSyncCalibration)),
      entry_table(Evaluate(config.entry_table, image, ParseEntryTableBlock)),
      value_set(Evaluate(config.value_set, image, ParseValueSetBlock)),
      ois_code_per_degree(Evaluate(config.ois_code_per_degree, image, ParseOisCodePerDegreeCalibration)),
      geo(Evaluate(config.geo, image, ParseGeoCalibration)),
      fatp(Evaluate(config.fatp, image, ParseFatpEntries)),
      qsc(Evaluate(config.qsc, image, ParseQscCalibration)),
      dark_shading(Evaluate(config.dark_shading, image, ParseDarkShadingCalibration)),
      static_dpc(Evaluate(config.static_dpc, image, ParseStaticDpcCalibration)),
      culma(Evaluate(config.culma_calibration, image, ParseCulmaCalibration)),
      amberlyn(Evaluate(config.amberlyn_calibration, image, ParseAmberlynCalibration)) {
  if (!image.ok()) return;
  if (!HasData(config.value_set)) value_set = kNeutralValueSet;
  if (std::holds_alternative<AmberlynCalibration>(config.amberlyn_calibration))
    amberlyn->source = AmberlynDataSource::kFixedConstant;
  for (const CalibrationSettingConfig& aperture : config.calibration_settings) {
    settings.push_back(aperture.setting);
    if (aperture.setting != 0) per_setting[aperture.setting] = EvaluateSetting(aperture, image);
  }
}

}  // namespace rezaz
