#include "platform/algorithms/z3a/focus_camera_test_util.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "rezaz/api/algo/data_types/ranging_results.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz::z3a {
namespace {

constexpr int kTravel = 1000;          // the actuator's codes
constexpr float kPhaseDiopters = 5;    // as far as phase detection sees
constexpr float kWithoutFocus = 0.2F;  // of the detail, which is too coarse to blur

class Contrast final : public rezaz_api::CdafCommonStatistics {
 public:
  Contrast(double contrast, double brightness) : CdafCommonStatistics(1) {
    cell_.values[1] = std::lround(1e6 * brightness * contrast);
    cell_.extended[0] = std::lround(1e6 * brightness);
  }
  rezaz_api::CdafStatsV1 GetCdafStatsV1(size_t) const override { return cell_; }

 private:
  rezaz_api::CdafStatsV1 cell_;
};

std::shared_ptr<rezaz_api::PdafStatsResults> MakePhase(float defocus, bool is_sure) {
  const rezaz_api::PdafDefocusValue value = {.defocus = defocus, .confidence = is_sure ? 1.0F : 0.0F};
  auto phase = std::make_shared<rezaz_api::PdafStatsResults>();
  phase->primary_results =
      std::make_unique<rezaz_api::PdafGridDefocusResults>(std::vector{value}, std::vector<rezaz_api::PdafRoi>(1), 1, 0);
  return phase;
}

}  // namespace

FocusCamera::FocusCamera(uint32_t id, float closest_diopters, std::shared_ptr<LeadLens<AutoFocus::Focus>> lead_lens,
                         int pipeline_delay)
    : id_(id), focus_(std::move(lead_lens)), phase_(MakePhase(0, /*is_sure=*/false)) {
  characteristics_.lens_infos = {{.focal_length = 4}};
  characteristics_.lens.info.minimum_focus_distance = closest_diopters;
  mode_.output.image.size = {4000, 3000};
  AfConfigData config = {.pipeline_delay = static_cast<uint32_t>(pipeline_delay),
                         .camera_characteristics = &characteristics_,
                         .sensor_mode = &mode_};
  config.calibration.emplace().macro_select_dac = kTravel;
  CHECK(focus_.ConfigureForSession(config, {}).ok());
  newest_.measured_point = {2000, 1500};
  pending_.assign(pipeline_delay, newest_);
}

std::shared_ptr<AfSynchronizedInput> FocusCamera::MeasureFrame() {
  const float error = pending_.front().diopters - subject_diopters;
  const float closest_diopters = characteristics_.lens.info.minimum_focus_distance;
  const double sharpness = 1 / (1 + std::pow(error / depth_of_detail, 2));
  auto frame = std::make_shared<AfSynchronizedInput>();
  frame->cdaf_roi_stats = std::make_shared<ExposureSet<std::shared_ptr<rezaz_api::CdafCommonStatistics>>>(
      ExposureSetBase<std::shared_ptr<rezaz_api::CdafCommonStatistics>>(
          rezaz_api::ExposureMode::kSingleExposure,
          {std::make_shared<Contrast>(detail * (kWithoutFocus + sharpness) + noise, light * exposure)}));
  frame->sensor_properties = std::make_shared<rezaz_api::SensorPerFrameProperties>();
  frame->sensor_properties->frame_duration = frame_duration;
  frame->sensor_properties->exposure_time = Nanoseconds(std::lround(1e7 * exposure));
  frame->ae_exposure_config =
      std::make_shared<ExposureConfig>(ExposureConfig{.exposure_time_ns = std::lround(1e7 * exposure / overexposure)});
  if (!has_phase_detection || closest_diopters == 0) return frame;
  const float seen = std::round(std::clamp(phase_slope * error + phase_error, -kPhaseDiopters, kPhaseDiopters));
  frame->hw_pdaf_stats = std::exchange(phase_, MakePhase(seen * kTravel / closest_diopters, is_phase_sure));
  return frame;
}

uint8_t FocusCamera::Step(uint32_t lead, uint32_t last_lead, uint8_t trigger) {
  CameraMetadataImplementation settings, result;
  UpdateMetadataOrDie(ANDROID_CONTROL_AF_MODE, mode, &settings);
  UpdateMetadataOrDie(ANDROID_CONTROL_AF_TRIGGER, trigger, &settings);
  UpdateMetadataOrDie(ANDROID_CONTROL_CAPTURE_INTENT, intent, &settings);
  const LensRoles roles = {.current_camera_id = id_, .lead_camera_id = lead, .previous_lead_camera_id = last_lead};
  AfInput input;
  input.settings_view = &settings;
  input.multicam_state = reinterpret_cast<const MulticamState*>(&roles);
  input.parsed_af = parsed_af;
  input.processing_mode = has_statistics ? AfProcessingMode::kEarly : AfProcessingMode::kBookkeeping;
  input.stats_sources = kAfStatsCdaf | (has_phase_detection ? kAfStatsHwPdaf : 0);
  input.synchronized_input = {{MeasureFrame(), ++frames_}};
  input.ldaf_data = std::make_shared<RangingResults>();
  input.ldaf_data->multi_target = {.valid = laser_diopters > 0,
                                   .targets_per_zone = 1,
                                   .zones = {{.target_count = 1}},
                                   .targets = {{.distance = 1000 / laser_diopters, .confidence = 1}}};
  CameraMetadata* const results[] = {&result};
  const std::vector<AutoFocusResult> decisions = *focus_.Process(input, results);
  const RectF measured = decisions.back().metering_rois.front().rect;
  newest_ = {result.GetEntryData<float>(ANDROID_LENS_FOCUS_DISTANCE)[0],
             {(measured.left() + measured.right()) / 2, (measured.top() + measured.bottom()) / 2}};
  pending_.pop_front();
  pending_.push_back(newest_);
  return result.GetEntryData<uint8_t>(ANDROID_CONTROL_AF_STATE)[0];
}

int FocusCamera::CountScanFrames(int frames) {
  int scans = 0;
  for (int i = 0; i < frames; ++i) scans += Step() == ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN;
  return scans;
}

}  // namespace rezaz::z3a
