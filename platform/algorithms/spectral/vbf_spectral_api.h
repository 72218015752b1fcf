// Ambient-light and flicker sessions of the phone's spectral sensors. Thread-safe; a result of 0 means done.
#pragma once

#include <cstddef>
#include <cstdint>

namespace vbf {

enum VbfLogLevel : int32_t { kVbfLogDefault = 2 };
enum AlsReportMode : uint32_t { kAlsContinuous = 1, kAlsOnChange = 2 };

// Six counts and their six gains, in the sensor's own order of channels; then the lux, a spare value, and in the last
// two the boot time as 64 bits.
struct AlsReport {
  uint64_t reserved;
  const float* values;
  uint64_t count;
};

struct FlickerReport {
  uint8_t saturated;
  uint8_t gain_changed;
  uint8_t uses_fallback_channel;
  uint16_t reserved_a;
  uint16_t gain;
  uint16_t channel_mask;
  int32_t num_samples;
  int32_t reserved_b;
  uint32_t min_sample;
  uint32_t max_sample;
  uint32_t mean_sample;
  uint32_t reserved_c;
  float sampling_hz;
  const int32_t* samples;  // in the buffer that was lent
};
static_assert(offsetof(FlickerReport, gain) == 6 && offsetof(FlickerReport, samples) == 40);

// Called on the library's thread, and for no session that has been closed. It must not call the library.
class VbfSpectralApiCallbackInterface {
 public:
  virtual ~VbfSpectralApiCallbackInterface() = default;
  virtual void OnAlsData(int32_t error, uint32_t session_id, const AlsReport* report) = 0;
  virtual void OnFlickerData(uint32_t session_id, const FlickerReport* report) = 0;
  virtual void OnConnected() = 0;
  virtual void OnDisconnected() = 0;
};

class VbfSpectralApi {
 public:
  static int32_t Create(VbfSpectralApi** api, VbfSpectralApiCallbackInterface* callback, VbfLogLevel level);
  static int32_t Destroy(VbfSpectralApi** api);  // ends the sessions and the callbacks

  virtual int32_t OpenAls(const char* sensor, uint32_t* session_id, uint32_t report_mode) = 0;
  virtual int32_t ChangeAlsReportMode(uint32_t session_id, uint32_t report_mode) = 0;
  virtual int32_t CloseAls(uint32_t session_id) = 0;

  // `buffer` holds `size` samples and is lent until the session is disabled.
  virtual int32_t SetFlickerChannel(const char* sensor, uint32_t channel_mask, uint32_t fallback_mask) = 0;
  virtual int32_t EnableFlicker(const char* sensor, int32_t* buffer, uint32_t size, uint32_t option,
                                uint32_t* session_id) = 0;
  virtual int32_t DisableFlicker(uint32_t session_id) = 0;

  virtual uint32_t QuerySensor(uint32_t kind, const char* sensor) = 0;  // bit 0: it is present
  virtual int32_t SetTorchState(uint32_t index, bool on) = 0;

 protected:
  ~VbfSpectralApi() = default;
};

}  // namespace vbf
