// How the tuning provider files a use case: under a text, in the map of one category.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "rezaz_iq/z3_shared/protos/tuning_usecase.pb.h"

namespace rezaz {

// "SENSOR3,FULL_16_9_1080P_30FPS,VIDEO_RECORDING". Use cases whose keys begin alike count as close.
std::string MakeUsecaseKey(const zeruzeve::TuningUsecase& usecase);

zeruzeve::TuningUsecase MakeTuningUsecase(uint32_t camera_sensor,
                                          zeruzeve::SensorMode sensor_mode = zeruzeve::INVALID_SENSOR_MODE,
                                          zeruzeve::CameraUsecase camera_usecase = zeruzeve::INVALID_CAMERA_USECASE);

// Tuning of one category never stands in for another, except that of bring-up for a category without any.
enum class TuningForestCategory : size_t {
  kSdr,
  kHdr,
  kSensorOnly,
  kSensorBringup,
  kZavav,
  kDodud,
  kDodudHdr,
  kDodudZavav,
  kDodudZavavHdr,
  kDisplayP3,
  kVavuzad,
  kVavuzadHdr,
  kPorrickVavuzad,
  kPorrickVavuzadHdr,
};
inline constexpr size_t kTuningForestCategories = 14;

TuningForestCategory GetTuningForestCategory(const zeruzeve::TuningUsecase& usecase);
std::string_view GetCategoryLabel(TuningForestCategory category);

bool IsHdrUsecase(const zeruzeve::TuningUsecase& usecase);

// The last word of the mode's name: its feature, or else its frame rate.
std::string_view GetSensorModeSuffix(zeruzeve::SensorMode mode);

}  // namespace rezaz
