// What a product tells the generic device context: which peripherals and features it has, and how it wants them.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/controllers/bokeh/murlane_portrait_blur_controller.h"
#include "rezaz/controllers/bokeh/murlane_video_bokeh_controller.h"
#include "rezaz/drivers/sensors/module_descriptions.h"

namespace rezaz {

class ActuatorDriver;
class AmberlynDriver;
class DiscreteValueMapper;
class FlashDriver;
class ModelSpecificDataController;
class OisDriver;
class QmisClientWithEventThread;
class RealDeviceFactory;
class TofDriver;
enum class AmberlynValueMapperType : uint8_t;
enum class LtcMode : uint32_t;
struct LtcParams;
struct MotionSensorControllerOptions;
struct SpectralDriverConfig;

// The constructor of a peripheral gets the client of the opened node.
struct FlashEntry {
  std::string device_node;
  std::function<StatusOr<std::unique_ptr<FlashDriver>>(std::unique_ptr<QmisClient> client)> constructor;
};

struct TofEntry {
  std::string device_name;  // when it is no node of the imaging driver, the constructor gets no client
  std::function<StatusOr<std::unique_ptr<TofDriver>>(std::unique_ptr<QmisClient> client)> constructor;
};

struct OisEntry {
  std::string device_node;
  ModuleSpec module_spec;
  std::function<std::unique_ptr<OisDriver>(std::unique_ptr<QmisClient> client, const ModuleSpec& module)> constructor;
  int32_t binning_factor = 1;
  bool power_flag = false;  // the power-down may be deferred
  Duration alignment_interval;
  std::optional<Duration> stream_on_delay;
  bool async_stream_on = false;
};

struct ActuatorEntry {
  std::string device_node;
  ModuleSpec module_spec;
  std::function<StatusOr<std::unique_ptr<ActuatorDriver>>(std::unique_ptr<QmisClient> client, const ModuleSpec& module)>
      constructor;
  LtcMode ltc_mode{};
  std::shared_ptr<const LtcParams> ltc_configuration;  // null: none
  bool power_flag = false;
  Duration alignment_interval;
};

// A variable aperture.
struct AmberlynEntry {
  struct Transition {
    float from = 0;  // f-numbers
    float to = 0;
    Duration settling_time;
  };

  std::string device_node;
  std::string name;
  ModuleSpec module_spec;
  std::function<StatusOr<std::unique_ptr<AmberlynDriver>>(std::unique_ptr<QmisClientWithEventThread> client,
                                                          std::unique_ptr<DiscreteValueMapper> mapper)>
      constructor;
  AmberlynValueMapperType mapper_type{};
  std::vector<Transition> transitions;
  std::vector<std::pair<float, uint32_t>> fixed_values;  // f-number and DAC code
  float default_value = 0;
};

// "..._default" is the value of a debug property that is not set.
struct GenericDeviceContextOptions {
  std::string device_name;
  const RealDeviceFactory* device_opener = nullptr;  // used while the device is set up
  std::shared_ptr<ModelSpecificDataController> model_data_controller;

  // 3A.
  bool force_simple_ae_default = false;
  bool force_simple_af_default = false;
  bool force_simple_asd_default = false;
  bool force_simple_awb_default = false;
  std::vector<uint32_t> camera_ids;  // whose algorithms are made at once, not at the first session
  bool vqp_enabled_default = false;  // the DSP
  std::optional<bool> saliency_enabled;
  bool prebuilt_swfv_enabled = false;
  bool flicker_processing_default = false;
  bool asd_option = false;

  // Peripherals. A device has at most one flash and one ranging sensor.
  std::vector<FlashEntry> flash_entries;
  std::vector<TofEntry> tof_entries;
  std::vector<OisEntry> ois_entries;
  std::vector<ActuatorEntry> actuator_entries;
  std::vector<AmberlynEntry> amberlyn_entries;
  std::vector<EepromModuleDescription> eeprom_entries;
  bool simulated_calibration_default = false;

  // What belongs to cameras and to the device as a whole.
  std::shared_ptr<const MotionSensorControllerOptions> motion_sensor_settings;
  bool system_imu_present = false;
  bool actuator_option = false;  // of every actuator: the sensor's stream-on may be delayed
  bool display_brightness_default = false;
  bool display_brightness_option = false;  // there is a second display
  bool spectral_present = false;
  std::shared_ptr<const SpectralDriverConfig> spectral_settings;
  uint32_t tuning_device_code = 0;
  bool ilk_enabled = false;
  bool ai_zoom_enabled = false;
  uint32_t display_reader_config = 0;  // mask of displays

  // Features in software.
  bool has_rectiface = false;
  bool has_autocal = false;
  bool has_eis = false;
  bool has_roi_tracking = false;
  std::array<bool, 2> rectiface_settings{};
  uint32_t autocal_calibration_source = 0;
  std::array<bool, 3> eis_settings{};
  rezaz_api::Range<float> fusion_zoom_range;
  bool tele_always_on = false;
  std::optional<bool> blur_refinement_setting;   // supports 10-bit HDR; required
  uint32_t phase_detection_capability_mode = 0;  // 3: phase detection is used for more at low frame rates
  std::optional<VideoBokehOptions> video_bokeh;
  std::optional<PortraitBlurOptions> portrait_blur;
  bool power_hal_option = false;
};

}  // namespace rezaz
