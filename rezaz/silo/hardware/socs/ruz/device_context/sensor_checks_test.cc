#include "rezaz/silo/hardware/socs/ruz/device_context/sensor_checks.h"

#include <vector>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"

namespace rezaz {
namespace {

using testing::HasSubstr;
using Mode = GorlanVariant::Mode;

constexpr ModuleSpec kRear = {.position = CameraPosition::kRear};
constexpr ModuleSpec kFront = {.position = CameraPosition::kFront};
constexpr int32_t kLineLength = 4800;

Mode ModeOf(Size size, float fps = 30, int32_t binning = 1) {
  return {size, binning, fps, {.multiplier = 300, .frame_length = static_cast<int32_t>(153'600 * binning / fps)}};
}

TEST(SensorChecksTest, ASensorThatTheChipCannotServeIsNamedWithTheLimit) {
  const struct {
    ModuleSpec module;
    Size array;
    std::vector<Mode> modes;
    std::string refusal = "";
    rezaz_api::CsiDataType data_type = rezaz_api::CsiDataType::kRaw10;
    ColorFilterArrangement filters = ColorFilterArrangement::kGrbg;
  } kCases[] = {
      {kRear, {4032, 3024}, {ModeOf({2016, 1512}, 30, 2), ModeOf({4032, 3024}, 24), ModeOf({4032, 2268})}},
      {kRear, {4640, 3480}, {ModeOf({4640, 3480})}},
      {kRear, {4644, 3480}, {ModeOf({4644, 3480})}, "4644x3480, which must not be wider than 4640"},
      {kFront, {4496, 3368}, {ModeOf({4496, 3368})}},
      {kFront, {4496, 3372}, {ModeOf({4496, 3372})}, "4496x3372, whose sides must be multiples of 8"},
      {kFront, {4640, 3480}, {ModeOf({4640, 3480})}, "which must not be wider than 4496"},
      {kFront, {3000, 2250}, {ModeOf({3000, 2250})}, "3000x2250, whose sides must be multiples of 4"},
      {kFront, {3000, 2250}, {ModeOf({3000, 2248})}, "no mode of the size of its pixel array, 3000x2250"},
      {kFront, {2592, 1944}, {ModeOf({2592, 1944}), ModeOf({1296, 728}, 30, 2)}},
      {kFront, {2592, 1944}, {ModeOf({2592, 1944}), ModeOf({864, 648}, 30, 3)}, "must not be smaller than 1280x960"},
      {kRear, {4032, 3024}, {ModeOf({4032, 3024})}, "with 12 bits", rezaz_api::CsiDataType::kRaw12},
      {kRear, {4032, 3024}, {ModeOf({4032, 3024})}, "filters MONO", {}, ColorFilterArrangement::kMono},
  };
  for (const auto& [module, array, modes, refusal, data_type, filters] : kCases) {
    const SensorModuleInfo info = {.name = "odd", .module_spec = module, .color_filter_arrangement = filters};
    SensorTables tables = MakeGorlanTables({"ODD", array, 1, {}, kLineLength, modes}, info);
    for (rezaz_api::SensorMode& mode : tables.modes) mode.output.image.data_type = data_type;
    const Status status = CheckSensorFitsChip(info, array, tables.modes);
    if (refusal.empty()) {
      EXPECT_OK(status) << array;
    } else {
      EXPECT_THAT(status, StatusIs(StatusCode::kInvalidArgument, AllOf(HasSubstr("sensor odd"), HasSubstr(refusal))));
    }
  }
}

}  // namespace
}  // namespace rezaz
