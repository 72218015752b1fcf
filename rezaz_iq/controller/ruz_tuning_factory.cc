/*
 * Makes the tuning controller out of two inputs, the tuning files in a directory and the lens
 * shading measured for each module. The shading is filtered first, brought to the hardware's grid
 * and keyed by camera sensor; the provider takes that map together with the directory, and the
 * controller takes the provider. Faults do not break the chain: an unusable record is logged and
 * left out, and unusable files leave the controller without a provider.
 */
#include "rezaz_iq/controller/ruz_tuning_factory.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/sensor_module_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/file.h"
#include "rezaz_iq/controller/common_tuning_controller.h"
#include "rezaz_iq/z3_shared/ruz/provider/ruz_tuning_provider.h"
#include "rezaz_iq/z3_shared/translator_utils/lsc_channels.h"
#include "rezaz_iq/z3_shared/translator_utils/lsc_table_geometry.h"

namespace rezaz {
namespace {

constexpr std::string_view kTuningDirectory = "/apex/com.vorivu.orlex.camera.hal/etc/lib64/camera/";
constexpr std::string_view kRedirectedTuningDirectory = "/data/vendor/camera/etc/";

constexpr Property<bool> kRedirect{"vendor.camera.debug.redirect_tuning_binary", false,
                                   "tuning files are read from /data/vendor/camera/etc/"};

// A mesh of a blank EEPROM says that the module does not shade at all, which would undo the tuning's correction.
bool HasBlankMesh(const LensShadingCalibration& shading) {
  // An empty mesh does not count as blank, though all_of alone would say so, and a single value
  // other than 0xFFFF is enough to clear a mesh.
  const auto is_blank = [](const std::vector<float>* mesh) {
    return !mesh->empty() && std::ranges::all_of(*mesh, [](float value) { return value == 0xFFFF; });
  };
  // One blank channel of the four condemns the whole record.
  return std::ranges::any_of(std::array{&shading.r_map, &shading.gr_map, &shading.gb_map, &shading.b_map}, is_blank);
}

// The part of the measured image that the tables are to cover.
StatusOr<RegionOfInterest> GetMeasuredRegion(const LensShadingGeometry& geometry) {
  const auto [image_width, image_height, crop_width, crop_height, x, y] = geometry;
  // Half the int32 range, 1073741823, so that x + crop_width and y + crop_height come to at most
  // 2147483646 and the casts below keep their values.
  constexpr uint32_t kLongestSide = std::numeric_limits<int32_t>::max() / 2;
  if (crop_width == 0 || crop_height == 0 ||
      std::max({image_width, image_height, crop_width, crop_height, x, y}) > kLongestSide) {
    return InvalidArgumentError("The crop is empty or too large.");
  }
  return MakeRegionOfInterest({static_cast<int32_t>(image_width), static_cast<int32_t>(image_height)},
                              Rect(x, y, x + crop_width, y + crop_height));
}

StatusOr<zeruzeve::LscTables> ToHardwareGrid(const LensShadingCalibration& shading) {
  zeruzeve::LscTables tables;
  tables.set_width(shading.mesh_width);
  tables.set_height(shading.mesh_height);
  // The order has to be that of MutableChannelsOf, as meshes and channels are matched by index
  // alone.
  const std::vector<float>* const meshes[] = {&shading.r_map, &shading.gr_map, &shading.gb_map, &shading.b_map};
  for (int i = 0; i < kLscChannels; ++i) MutableChannelsOf(tables)[i]->Add(meshes[i]->begin(), meshes[i]->end());
  ASSIGN_OR_RETURN(const RegionOfInterest region, GetMeasuredRegion(shading.geometry));
  // The tables are input and output at once: the measured mesh gives way to one of kLscGridHeight
  // by kLscGridWidth values for each channel.
  RETURN_IF_ERROR(LscCrop(region, kLscGridHeight, kLscGridWidth, tables, &tables));
  return tables;
}

}  // namespace

SensorEepromDataMap BuildTuningEepromData(ProductId product, const std::vector<ModuleLscCalibration>& calibrations,
                                          bool simulated_calibration) {
  SensorEepromDataMap data;
  for (const auto& [name, module_spec, shading] : calibrations) {
    // A mesh without width or height is dropped here only when the calibration is simulated;
    // otherwise it goes on to ToHardwareGrid. The blank check applies either way.
    if ((simulated_calibration && (shading.mesh_width == 0 || shading.mesh_height == 0)) || HasBlankMesh(shading)) {
      LOG_EVERY_N_SEC(WARNING, 5) << "Skipping empty calibration data for " << module_spec;
    } else if (const CameraSensor sensor = ToCameraSensor(product, module_spec); sensor == INVALID_CAMERA_SENSOR) {
      LOG_EVERY_N_SEC(WARNING, 5) << module_spec << " is not supported.";
    } else if (auto tables = ToHardwareGrid(shading); !tables.ok()) {
      LOG_EVERY_N_SEC(WARNING, 5) << name << " lsc calibration data resize failed. " << tables.status();
    } else {
      // Does nothing when the sensor already has tables. A record skipped above does not get here,
      // so it cannot keep out a later usable one for the same sensor.
      data.try_emplace(sensor, *std::move(tables));
    }
  }
  if (data.empty()) LOG_EVERY_N_SEC(WARNING, 5) << "BuildTuningEepromData: No eeprom data available";
  return data;
}

std::unique_ptr<TuningProviderBase> CreateRuzTuningProvider(ProductId product,
                                                            const std::vector<ModuleLscCalibration>& calibrations) {
  const SensorEepromDataMap eeprom_data =
      BuildTuningEepromData(product, calibrations, kEnableSimulatedCalibrationData.Get());
  const bool redirect = kRedirect.Get();
  if (redirect) LOG(INFO) << "Redirecting tuning binary paths to " << kRedirectedTuningDirectory;
  const std::string directory = DevicePath(redirect ? kRedirectedTuningDirectory : kTuningDirectory);
  auto provider = RuzTuningProvider::Create({directory}, eeprom_data);
  if (provider.ok()) return *std::move(provider);
  // Despite its wording this is logged as an error and the process goes on; the caller learns of
  // it by the null.
  LOG(ERROR) << "FATAL on device! " << provider.status() << " Looked in " << directory;
  return nullptr;
}

std::shared_ptr<TuningController> MakeRuzTuningController(ProductId product,
                                                          const std::vector<ModuleLscCalibration>& calibrations) {
  return std::make_shared<CommonTuningController>(
      "ruz-tuning-controller", product, CreateRuzTuningProvider(product, calibrations), MakeRuzTuningBlocks());
}

}  // namespace rezaz
