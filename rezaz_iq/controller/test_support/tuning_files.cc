/*
 * Gives a test its own copy of the built tuning files in a scratch directory, to be damaged at
 * will, and makes controllers. The constructor forces the root property before it fills the
 * directory; the destructor puts the former root back and deletes the copy. Each instance restores
 * the root that it found, so instances that overlap have to be destroyed in the reverse order of
 * their making.
 */
#include "rezaz_iq/controller/test_support/tuning_files.h"

#include <cstdlib>
#include <filesystem>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/file.h"
#include "rezaz_iq/camera_sensor.h"
#include "rezaz_iq/controller/ruz_tuning_factory.h"
#include "rezaz_iq/z3_shared/protos/golden_sensor_factory_calibration_data.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/sensor_factory_calibration_data.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/tuning_tree_set.pb.h"

namespace rezaz {
namespace {

constexpr char kRootProperty[] = "ro.vendor.camera.root";

std::string MakeScratchDirectory() {
  std::string path = std::filesystem::temp_directory_path() / "rezaz-tuning-XXXXXX";
  // mkdtemp replaces the X's in place, so the string holds the real name afterwards.
  CHECK(mkdtemp(path.data()) != nullptr);
  return path;
}

std::filesystem::path BuiltFiles() {
  // Found from the running binary, so the working directory does not matter.
  return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tuning/vistelpro";
}

LensShadingCalibration GoldenShading() {
  zeruzeve::GoldenSensorFactoryCalibrationData file;
  // Read from the built files, not the scratch copy, so a test that damages the copy still gets
  // the same shading.
  CHECK(ReadBinaryProto(BuiltFiles() / "sensor40_golden_sensor_factory_calibration_data.binarypb", &file).ok());
  zeruzeve::brackenfold::RuzSensorFactoryCalibrationData data;
  CHECK(file.calibration_data().UnpackTo(&data));
  const auto mesh = [](const auto& values) { return std::vector<float>(values.begin(), values.end()); };
  const zeruzeve::LscTables& lsc = data.lsc();
  // The crop is the whole 3280 by 2464 image, so no part of the mesh is cut away.
  return {lsc.width(),
          lsc.height(),
          mesh(lsc.lsc_grid_gain_r()),
          mesh(lsc.lsc_grid_gain_gr()),
          mesh(lsc.lsc_grid_gain_gb()),
          mesh(lsc.lsc_grid_gain_b()),
          {3280, 2464, 3280, 2464, 0, 0}};
}

}  // namespace

TuningFiles::TuningFiles()
    : root_(MakeScratchDirectory()), previous_root_(android::base::GetProperty(kRootProperty, "")) {
  platform::ForceProperty(kRootProperty, root_);
  std::filesystem::create_directories(PathOf(""));
  std::filesystem::copy(BuiltFiles(), PathOf(""));
}

TuningFiles::~TuningFiles() {
  platform::ForceProperty(kRootProperty, previous_root_);
  std::filesystem::remove_all(root_);
}

std::string TuningFiles::PathOf(std::string_view file) const {
  return JoinPath(DevicePath("/data/vendor/camera/etc"), file);
}

void TuningFiles::EditRearTrees(const std::function<void(zeruzeve::brackenfold::TuningTreeSet&)>& edit) const {
  zeruzeve::TuningUsecaseData data;
  zeruzeve::brackenfold::TuningTreeSet trees;
  CHECK(ReadBinaryProto(PathOf("sensor40.binarypb"), &data).ok() && data.tuning_tree_set().UnpackTo(&trees));
  edit(trees);
  // The trees were unpacked into a copy, so the edit reaches the file only by being packed again.
  data.mutable_tuning_tree_set()->PackFrom(trees);
  CHECK(WriteBinaryProto(PathOf("sensor40.binarypb"), data).ok());
}

std::shared_ptr<TuningController> TuningFiles::MakeController() const {
  // Only the rear module gets shading.
  return MakeRuzTuningController(ProductId::PRODUCT_09, {{"rear", ModuleSpec(), GoldenShading()}});
}

}  // namespace rezaz
