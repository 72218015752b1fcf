// The one kind of tuning point: all that decides the tuning of one exposure of a frame.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "rezaz/api/tuning/tuning_point.h"
#include "rezaz/api/tuning/use_case.h"
#include "rezaz_iq/tuning_sensor_state.h"

namespace rezaz {

// A copy shares the fence.
class CommonTuningPoint : public TuningPoint {
 public:
  // Without `tuning_usecase` the controller resolves it whenever it is asked.
  CommonTuningPoint(const UseCase& use_case, const TuningSensorState& sensor_state,
                    const TuningCoordinates& coordinates, const TuningStreamInfo& stream_info, uint64_t frame_number,
                    std::shared_ptr<const zeruzeve::TuningUsecase> tuning_usecase = nullptr)
      : use_case_(use_case),
        sensor_state_(sensor_state),
        coordinates_(coordinates),
        stream_info_(stream_info),
        frame_number_(frame_number),
        tuning_usecase_(std::move(tuning_usecase)) {}

  static const CommonTuningPoint& From(const TuningPoint& point) {
    return static_cast<const CommonTuningPoint&>(point);
  }

  const UseCase& use_case() const { return use_case_; }
  const TuningSensorState& sensor_state() const { return sensor_state_; }
  const TuningStreamInfo& stream_info() const { return stream_info_; }
  uint64_t frame_number() const { return frame_number_; }

  float GetZavavRatio() const override { return coordinates_.zavav_ratio; }
  const TuningCoordinates& GetCoordinates() const override { return coordinates_; }
  TuningCoordinates& GetCoordinates() override { return coordinates_; }
  std::shared_ptr<const zeruzeve::TuningUsecase> GetTuningUsecase() const override { return tuning_usecase_; }
  rezaz_api::ColorSpace GetColorSpace() const override { return use_case_.color_space(); }
  rezaz_api::DynamicRangeProfile GetDynamicRangeProfile() const override { return use_case_.dynamic_range_profile(); }

  std::unique_ptr<TuningPoint> Clone() const override { return std::make_unique<CommonTuningPoint>(*this); }

  // Where these change the use case, the new point has a fence of its own, which is pending.
  std::unique_ptr<TuningPoint> CloneForReprocessing() const override;
  std::unique_ptr<TuningPoint> CloneAsStandardDynamicRange() const override;
  std::unique_ptr<TuningPoint> CloneWithStreamMode(rezaz_api::StreamMode stream_mode) const override;

 private:
  std::unique_ptr<TuningPoint> CloneWith(const UseCase& use_case) const;

  const UseCase use_case_;
  const TuningSensorState sensor_state_;
  TuningCoordinates coordinates_;
  const TuningStreamInfo stream_info_;
  const uint64_t frame_number_;
  const std::shared_ptr<const zeruzeve::TuningUsecase> tuning_usecase_;
};

}  // namespace rezaz
