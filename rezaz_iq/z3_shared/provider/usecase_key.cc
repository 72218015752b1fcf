#include "rezaz_iq/z3_shared/provider/usecase_key.h"

#include <algorithm>
#include <iterator>

#include "rezaz/api/strings/strings.h"
#include "rezaz_iq/z3_shared/protos/tuning_usecase_kinds.h"

namespace rezaz {
namespace {

using enum TuningForestCategory;
using zeruzeve::TuningUsecase;

constexpr std::string_view kLabels[] = {
    "SDR",     "HDR",           "sensor only",    "sensor bringup",       "ZAVAV",
    "DODUD",   "DODUD & HDR",   "TAVELMERUN",     "TAVELMERUN & HDR",     "DISPLAY P3",
    "VAVUZAD", "VAVUZAD & HDR", "PORRICKVAVUZAD", "PORRICKVAVUZAD & HDR",
};
static_assert(std::size(kLabels) == kTuningForestCategories);

struct SensorFeature {
  std::string_view suffix;
  TuningForestCategory standard_range;
  TuningForestCategory high_range;
};

constexpr SensorFeature kSensorFeatures[] = {
    {"ZAVAV", kZavav, kHdr},
    {"DODUD", kDodud, kDodudHdr},
    {"VAVUZAD", kVavuzad, kVavuzadHdr},
    {"PORRICKVAVUZAD", kPorrickVavuzad, kPorrickVavuzadHdr},
    {"TAVELMERUN", kDodudZavav, kDodudZavavHdr},
};

bool IsDisplayP3Usecase(const TuningUsecase& usecase) {
  return usecase.camera_usecase() == zeruzeve::VIEWFINDER_DISPLAY_P3 ||
         usecase.camera_usecase() == zeruzeve::REPROCESSING_DISPLAY_P3;
}

}  // namespace

std::string MakeUsecaseKey(const TuningUsecase& usecase) {
  return StrCat("SENSOR", usecase.camera_sensor(), ",", SensorMode_Name(usecase.sensor_mode()), ",",
                CameraUsecase_Name(usecase.camera_usecase()));
}

TuningUsecase MakeTuningUsecase(uint32_t camera_sensor, zeruzeve::SensorMode sensor_mode,
                                zeruzeve::CameraUsecase camera_usecase) {
  TuningUsecase usecase;
  usecase.set_camera_sensor(camera_sensor);
  usecase.set_sensor_mode(sensor_mode);
  usecase.set_camera_usecase(camera_usecase);
  return usecase;
}

TuningForestCategory GetTuningForestCategory(const TuningUsecase& usecase) {
  if (IsSensorOnlyUsecase(usecase)) return kSensorOnly;
  if (IsSensorBringupUsecase(usecase)) return kSensorBringup;
  if (IsDisplayP3Usecase(usecase)) return kDisplayP3;
  const bool hdr = IsHdrUsecase(usecase);
  const auto* feature =
      std::ranges::find(kSensorFeatures, GetSensorModeSuffix(usecase.sensor_mode()), &SensorFeature::suffix);
  if (feature == std::end(kSensorFeatures)) return hdr ? kHdr : kSdr;
  return hdr ? feature->high_range : feature->standard_range;
}

std::string_view GetCategoryLabel(TuningForestCategory category) { return kLabels[static_cast<size_t>(category)]; }

bool IsHdrUsecase(const TuningUsecase& usecase) {
  return CameraUsecase_Name(usecase.camera_usecase()).find("_BT2020_HLG") != std::string::npos;
}

std::string_view GetSensorModeSuffix(zeruzeve::SensorMode mode) {
  const std::string_view name = SensorMode_Name(mode);
  return name.substr(name.rfind('_') + 1);  // all of it without an underscore
}

}  // namespace rezaz
