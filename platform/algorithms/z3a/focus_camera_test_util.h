#pragma once

#include <cstdint>
#include <deque>
#include <memory>

#include "platform/algorithms/z3a/auto_focus.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/camera/camera_characteristics.h"

namespace rezaz::z3a {

// A lens before a subject, moved by the focus law, for its tests and benchmarks. The members say what is there and what
// the application wants; each step takes one frame and answers one request. What the law decides is seen as many frames
// later as the pipeline is long, and phase detection tells of a frame one later than the contrast does.
class FocusCamera {
 public:
  static constexpr int kPipelineDelay = 2;

  // A lens that focuses no closer than 0 dioptres is fixed.
  FocusCamera(uint32_t id, float closest_diopters, std::shared_ptr<LeadLens<AutoFocus::Focus>> lead_lens,
              int pipeline_delay = kPipelineDelay);

  // The state that the application is told, which sees the lens `lead`, and saw `last_lead` in the request before.
  uint8_t Step(uint32_t lead, uint32_t last_lead, uint8_t trigger = ANDROID_CONTROL_AF_TRIGGER_IDLE);
  uint8_t Step(uint8_t trigger = ANDROID_CONTROL_AF_TRIGGER_IDLE) { return Step(id_, id_, trigger); }

  int CountScanFrames(int frames);

  // Where the lens was sent.
  float diopters() const { return newest_.diopters; }

  // The middle of what the next frame measures.
  PointF measured_point() const { return pending_.front().measured_point; }

  uint8_t mode = ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE;
  uint8_t intent = ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW;
  std::shared_ptr<AfAlgoInput> parsed_af = std::make_shared<AfAlgoInput>();

  float subject_diopters = 2;
  float detail = 1;
  float depth_of_detail = 0.7F;  // dioptres from the subject to where half of its detail is gone
  float noise = 0;               // what it adds to the contrast, of which a sharp subject with detail 1 has 1.2
  float light = 1;               // 0: the picture is black
  double exposure = 1;
  double overexposure = 1;     // of the frame's exposure by the one that was chosen since
  bool has_statistics = true;  // false: they are late
  Duration frame_duration = Milliseconds(33);

  bool has_phase_detection = true;
  bool is_phase_sure = true;
  float phase_error = 0;     // dioptres
  float phase_slope = 1;     // of what phase detection tells by what is
  float laser_diopters = 0;  // 0: it sees nothing

 private:
  struct Commands {
    float diopters = 0;
    PointF measured_point;
  };

  std::shared_ptr<AfSynchronizedInput> MeasureFrame();

  const uint32_t id_;
  CameraCharacteristics characteristics_;
  rezaz_api::SensorModeInfo mode_;
  AutoFocus focus_;
  Commands newest_;
  std::deque<Commands> pending_;                        // for the next frames, the nearest first
  std::shared_ptr<rezaz_api::PdafStatsResults> phase_;  // of the last frame
  int64_t frames_ = 0;
};

}  // namespace rezaz::z3a
