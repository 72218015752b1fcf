// The controls of a sensor beside exposure: white balance, crosstalk compensation, phase detection, test patterns and
// what a developer adds. Most are written only when they change.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "rezaz/api/sensor/sensor_per_frame.h"
#include "rezaz/drivers/sensors/common/sensor_program.h"
#include "rezaz/drivers/sensors/common/sensor_setup.h"

namespace rezaz {

// Not thread-safe.
class SensorSideSettings {
 public:
  struct Frame {
    const rezaz_api::SensorPerFrameSettings& settings;
    const rezaz_api::SensorModeInfo& mode;
    int64_t frame_number = 0;
    bool is_streaming = false;
    bool is_remosaic = false;  // the frame is one of the virtual camera
    bool xtc_enabled = false;
  };

  explicit SensorSideSettings(const SensorSetup& setup) : setup_(setup), registers_(setup.registers) {}

  void AppendBeforeExposure(const Frame& frame, SensorProgram& program) const;
  void AppendAfterExposure(const Frame& frame, SensorProgram& program);

  // Nothing is known of the sensor's registers any more: the next frame writes them all.
  void Forget() { written_ = {}; }

 private:
  struct Written {
    std::vector<rezaz_api::PdafRoi> pd_rois;
    std::optional<uint32_t> pd_exposure;
    std::optional<int32_t> merger_select;
    std::optional<rezaz_api::PdafDodudType> dodud_pd_type;
    std::optional<uint8_t> vavuzad_pd_type;
    std::optional<std::array<int32_t, 4>> test_pattern_data;
    std::optional<int32_t> test_pattern_mode;
    std::optional<int32_t> frames_per_request;
  };

  void ApplyWhiteBalanceGains(const rezaz_api::SensorWhiteBalanceGains& gains,
                              const std::optional<WhiteBalanceRegisters>& layout, uint32_t post_process,
                              SensorProgram& program) const;
  void ApplyXtcLensPosition(const rezaz_api::SensorLensPosition& lens, SensorProgram& program) const;
  // These four give nothing, and a warning, for what the sensor cannot do.
  SensorRegisterSettings BuildRegionWindowSettings(const std::vector<rezaz_api::PdafRoi>& rois) const;
  SensorRegisterSettings GetPdExposureSettings(uint32_t exposure_index) const;
  std::span<const SensorRegisterSetting> GetDodudPdSelectSettings(rezaz_api::PdafDodudType type) const;
  std::span<const SensorRegisterSetting> GetVavuzadPdSelectSettings(uint8_t type) const;
  std::span<const SensorRegisterSetting> GetDodudMergerSelectSettings(int32_t select) const;  // 0 or 1
  void AppendPhaseDetection(const Frame& frame, SensorProgram& program);
  // The colours of a test pattern, and the choice between the image (0) and the patterns.
  void BuildFourValueSettings(const std::array<int32_t, 4>& data, SensorProgram& program) const;
  void AppendStreamControl(int32_t pattern, const rezaz_api::SensorModeInfo& mode, SensorProgram& program) const;
  void AppendDpcEnable(SensorProgram& program) const;
  void AddTestSettings(bool remosaic, SensorProgram& program) const;

  const SensorSetup& setup_;
  const SensorControlRegisters& registers_;
  Written written_;
};

}  // namespace rezaz
