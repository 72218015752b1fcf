#include "rezaz_iq/camera_sensor.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz_iq/z3_shared/provider/usecase_key.h"

namespace rezaz {
namespace {

using enum ProductId;

constexpr CameraSensor kNone = INVALID_CAMERA_SENSOR;

// One number for all instances of a module, or one for the real and one for the virtual.
struct ModuleSensors {
  constexpr ModuleSensors(CameraSensor any = kNone) : of_real(any), of_virtual(any), of_other(any) {}
  constexpr ModuleSensors(CameraSensor real, CameraSensor twin) : of_real(real), of_virtual(twin) {}

  CameraSensor Of(SensorInstance instance) const {
    return instance == SensorInstance::kReal ? of_real : instance == SensorInstance::kVirtual ? of_virtual : of_other;
  }

  CameraSensor of_real;
  CameraSensor of_virtual;
  CameraSensor of_other = kNone;
};

constexpr std::pair<CameraPosition, LensType> kPlaces[] = {
    {CameraPosition::kRear, LensType::kNormal},       {CameraPosition::kRear, LensType::kWide},
    {CameraPosition::kRear, LensType::kTele},         {CameraPosition::kFront, LensType::kNormal},
    {CameraPosition::kFrontInner, LensType::kNormal}, {CameraPosition::kFrontOuter, LensType::kNormal},
};

struct Product {
  ProductId id;
  int group;  // its generation, for kBringupSensors
  ModuleSensors modules[std::size(kPlaces)];
  CameraSensor every_module = kNone;
};

constexpr Product kProducts[] = {
    {PRODUCT_01, 10, {{7, 11}, 8, {}, 5}},
    {PRODUCT_02, 10, {{7, 11}, 8, 9, {6, 13}}},
    {PRODUCT_03, 10, {19, 20, {}, 21}},
    {PRODUCT_04, 11, {{22, 29}, 24, {23, 35}, {25, 36}}},
    {PRODUCT_05, 11, {{26, 31}, 27, {}, {28, 37}}},
    {PRODUCT_06, 11, {{32, 39}, 33, {}, 34}},
    {PRODUCT_07, 20, {}, /*every_module=*/38},
    {PRODUCT_08, 21, {}, /*every_module=*/38},
    {PRODUCT_09, 11, {40, {}, {}, 41}},
    {PRODUCT_10, 11, {{42, 43}, 45, 44, {}, 46, 47}},
    {PRODUCT_11, 20, {{48, 55}, 49, {50, 56}, {51, 57}}},
    {PRODUCT_12, 20, {{52, 58}, 53, {}, {54, 59}}},
    {PRODUCT_13, 20, {{52, 58}, 53, {}, {54, 59}}},
    {PRODUCT_14, 20, {{60, 61}, 62, {}, 63}},
    {PRODUCT_15, 21, {{64, 65}, 67, 66, {}, 68, 69}},
    {PRODUCT_16, 21, {{71, 82}, 72, {}, {73, 83}}},
    {PRODUCT_17, 21, {{74, 84}, {76, 90}, {75, 85}, {77, 86}}},
    {PRODUCT_18, 21, {{78, 87}, {80, 91}, {79, 88}, {81, 89}}},
    {PRODUCT_19, 21, {{93, 94}, 95, {}, 96}},
    {PRODUCT_20, 21, {97, {}, {}, 98}},
    {PRODUCT_21, 20, {99, 100}},
    {PRODUCT_22, 50, {}, /*every_module=*/101},
    {PRODUCT_23, 40, {{102, 103}, {104, 105}, {106, 107}, {108, 109}}},
    {PRODUCT_24, 40, {{110, 111}, {112, 113}, {114, 115}, {116, 117}}},
    {PRODUCT_25, 40, {{118, 119}, 120, 121, {122, 123}}},
    {PRODUCT_26, 21, {124, 125}},
    {PRODUCT_27, 40, {{126, 127}, 128, 129, {}, 130, 131}},
    {PRODUCT_28, 21, {{143, 144}, 145, {}, 146}},
    {PRODUCT_29, 50, {{147, 148}, {151, 152}, {149, 150}, {153, 154}}},
    {PRODUCT_30, 50, {{155, 156}, {159, 160}, {157, 158}, {161, 162}}},
    {PRODUCT_31, 50, {{163, 164}, {165, kNone}, {166, kNone}, {167, 168}}},
    {PRODUCT_32, 50, {{169, 170}, {171, kNone}, {172, kNone}, {}, {173, kNone}, {174, kNone}}},
    {PRODUCT_33, 50, {{175, 176}, {177, kNone}, {}, {178, kNone}}},
    {PRODUCT_34, 60, {{179, kNone}, {181, kNone}, {180, kNone}, {182, kNone}}},
    {PRODUCT_35, 60, {{183, kNone}, {185, kNone}, {184, kNone}, {186, kNone}}},
    {PRODUCT_36, 60, {{187, kNone}, {189, kNone}, {188, kNone}, {}, {190, kNone}, {191, kNone}}},
    {PRODUCT_37, 60, {{193, kNone}, {195, kNone}, {194, kNone}, {196, kNone}}},
    {PRODUCT_38, 60, {}},
};

// From each of these groups on.
constexpr std::pair<int, CameraSensor> kBringupSensors[] = {{60, 142}, {41, 101}, {22, 70},
                                                            {20, 38},  {11, 14},  {0, 10}};

constexpr std::pair<ProductId, int32_t> kFaceAuthenticationCodes[] = {
    {PRODUCT_11, 1}, {PRODUCT_12, 1}, {PRODUCT_14, 1},  {PRODUCT_15, 1},  {PRODUCT_16, 1},  {PRODUCT_17, 1},
    {PRODUCT_18, 1}, {PRODUCT_19, 1}, {PRODUCT_33, 2},  {PRODUCT_27, 3},  {PRODUCT_28, 3},  {PRODUCT_23, 4},
    {PRODUCT_24, 4}, {PRODUCT_25, 4}, {PRODUCT_30, 18}, {PRODUCT_31, 18}, {PRODUCT_32, 18}, {PRODUCT_29, 19},
};

// One that is not listed counts as the newest, which has no sensors yet.
const Product& FindProduct(ProductId id) {
  return *std::ranges::find(std::begin(kProducts), std::prev(std::end(kProducts)), id, &Product::id);
}

}  // namespace

CameraSensor ToCameraSensor(ProductId product, const ModuleSpec& module) {
  if (module.spectrum != LightSpectrum::kVisible) return kNone;
  const Product& row = FindProduct(product);
  if (row.every_module != kNone) return row.every_module;
  const auto* place = std::ranges::find(kPlaces, std::pair(module.position, module.lens_type));
  const CameraSensor sensor = place != std::end(kPlaces) ? row.modules[place - kPlaces].Of(module.instance) : kNone;
  if (sensor == kNone) {
    LOG_EVERY_N_SEC(WARNING, 5) << "CameraSensor not found for " << " product id: " << static_cast<uint32_t>(product)
                                << " position: " << CameraPositionToString(module.position)
                                << " lens_type: " << LensTypeToString(module.lens_type);
  }
  return sensor;
}

CameraSensor GetBringupCameraSensor(ProductId product) {
  const int group = FindProduct(product).group;
  return std::ranges::find_if(kBringupSensors, [&](const auto& row) { return group >= row.first; })->second;
}

zeruzeve::TuningUsecase GetBringupTuningUsecase(ProductId product) {
  return MakeTuningUsecase(GetBringupCameraSensor(product), zeruzeve::FULL_4_3_FULL_15_30FPS, zeruzeve::VIEWFINDER);
}

int32_t GetFaceAuthenticationCode(ProductId product) {
  const auto* row = std::ranges::find(kFaceAuthenticationCodes, product, &std::pair<ProductId, int32_t>::first);
  return row != std::end(kFaceAuthenticationCodes) ? row->second : 0;
}

}  // namespace rezaz
