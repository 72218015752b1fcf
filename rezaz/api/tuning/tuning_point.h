#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/metadata/opaque_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/time/time.h"

namespace zeruzeve {

class TuningUsecase;
}

namespace rezaz {

// Where in the tuning trees a frame lies; field order of zeruzeve.LevelCoordinates.
struct TuningCoordinates {
  float led_influence = 0;
  float cct = 0;
  float bv = 0;
  float real_gain = 0;
  float exp_ratio = 0;
  float mired_cct = 0;
  float scaler_ratio = 0;
  float pre_scaler_ratio = 0;
  int32_t frame_count = 0;
  float exposure_time_msecs = 0;
  float drc_gain = 0;
  float dark_boost = 0;
  float portrait_gain = 0;
  float ltm_digital_gain = 0;
  float lens_position = 0;
  float zavav_ratio = 0;
  float sensor_junction_temperature = 0;
  float device_skin_temperature = 0;
  float color_checker_scene_confidence = 0;
  float amberlyn_value = 0;
  float inv_scaler_ratio = 0;
  float inv_pre_scaler_ratio = 0;
  float pyramid_level = 0;
  float snapshot_stage = 0;

  bool operator==(const TuningCoordinates&) const = default;  // a NaN never equals

  // Whether the step to `other` would be invisible, so that tuning can be reused. False with a NaN.
  bool IsWithinIqThreshold(const TuningCoordinates& other) const;

  // Also logs the first coordinate that is too far off.
  bool IsWithinIqThresholdWithLog(const TuningCoordinates& other) const;
};
static_assert(sizeof(TuningCoordinates) == 24 * 4);

// Selects the tuning of one exposure of a frame. All consumers of the frame share it: change coordinates only on a
// Clone().
// Nothing in this program calls CloneAsStandardDynamicRange or CloneWithStreamMode.
class TuningPoint {
 public:
  virtual ~TuningPoint() = default;

  // The status that the fence was signalled with, or DeadlineExceeded.
  virtual Status WaitForDone(Duration timeout) const;
  virtual SoftwareFence* GetFence() const;  // never null, lives as long as the point
  virtual float GetZavavRatio() const = 0;
  virtual const TuningCoordinates& GetCoordinates() const = 0;
  virtual TuningCoordinates& GetCoordinates() = 0;
  virtual std::shared_ptr<const zeruzeve::TuningUsecase> GetTuningUsecase() const = 0;  // may be null
  virtual std::unique_ptr<TuningPoint> Clone() const = 0;
  virtual rezaz_api::ColorSpace GetColorSpace() const = 0;
  virtual rezaz_api::DynamicRangeProfile GetDynamicRangeProfile() const = 0;

  // Unlike the other clones, this one has a fence of its own.
  virtual std::unique_ptr<TuningPoint> CloneForReprocessing() const = 0;
  virtual std::unique_ptr<TuningPoint> CloneAsStandardDynamicRange() const = 0;
  virtual std::unique_ptr<TuningPoint> CloneWithStreamMode(rezaz_api::StreamMode stream_mode) const = 0;

 protected:
  TuningPoint();                              // a new fence
  TuningPoint(const TuningPoint&) = default;  // the same fence

 private:
  std::shared_ptr<SoftwareFence> fence_;
};

// The "TuningPoint" record of the data dump.
struct TuningPointOpaqueMetadata : OpaqueMetadata {
  std::shared_ptr<const TuningPoint> tuning_point;
  std::string tuning_usecase;           // serialized zeruzeve::TuningUsecase
  std::string selected_tuning_usecase;  // serialized zeruzeve::TuningUsecase
};

}  // namespace rezaz
