#include "rezaz/products/bench/bench_model_data.h"

#include <map>

#include "rezaz/products/bench/bench_traits.h"

namespace rezaz {
namespace {

constexpr uint32_t kResourceCost = 50;  // of 100: two cameras may be open at once
constexpr uint32_t kLogicalNumber = 0;

constexpr uint32_t kWideLinkRates[] = {460'800, 479'232};  // kbit/s

constexpr char kLibrary[] = "/apex/com.vorivu.orlex.camera.hal/lib64/librezaz_hwl_bench.so";

// Raw frames of the logical camera are all the wide's, which then always leads.
ZoomLimitedCombination MakeRawLimit(const CameraCharacteristics& logical) {
  using enum HalPixelFormat;
  const SessionSettingCombination raw = {.stream_configs = {{{.pixel_formats = {{RAW10, RAW12, RAW16}}}}}};
  return {std::make_shared<SessionSettingCombination>(raw), 1, logical.control.zoom_ratio_range.max};
}

}  // namespace

BenchModelData::BenchModelData(const ModelDataSources& sources) {
  name_ = "Bench model specific data";
  const auto add = [&](const ModuleSpec& sensor_module, auto traits_of) {
    const auto build = [&](const auto& sensor, const Characteristics3A& algorithms, WhiteBalanceEntries white_balance) {
      return BuildCameraCharacteristics(traits_of(sensor), algorithms, white_balance);
    };
    return AddCamera(sources.Describe(sensor_module, build), kResourceCost);
  };

  const CameraId logical = add(bench::kWide, [&](const auto& wide_sensor) {
    return bench::LogicalRearTraits(
        wide_sensor, {sources.sensor_properties.at(bench::kUltraWide), sources.sensor_properties.at(bench::kTele)});
  });
  std::map<ModuleSpec, CameraId> cameras;
  for (const bench::Module& module : bench::kModules) {
    cameras[module.spec] = add(module.spec, [&](const auto& sensor) { return bench::PhysicalTraits(module, sensor); });
  }
  const CameraId front = cameras[bench::kFront];
  const CameraId wide = cameras[bench::kWide];
  const CameraId twin = cameras[bench::kTwin];

  camera_ids_ = {logical, front, wide};
  InstallPhysicalCameras(
      {{logical, {wide, cameras[bench::kUltraWide], cameras[bench::kTele], twin}}, {front, {}}, {wide, {}}});
  zoom_limits_ = {{logical, {MakeRawLimit(*logical.GetCameraCharacteristics())}}};
  exclusions_ = {{wide, {twin}}, {twin, {wide}}};
  graph_recycling_ids_ = {kLogicalNumber};
}

Span<const uint32_t> BenchModelData::GetSupportedMipiFrequencies(const CameraId& camera) const {
  return camera.GetModuleSpec().RealCounterpart() == bench::kWide ? kWideLinkRates : Span<const uint32_t>();
}

std::vector<ReadAheadFile> BenchModelData::GetReadAheadFiles() const {
  return {{.default_pin = true, .path = kLibrary}};
}

}  // namespace rezaz
