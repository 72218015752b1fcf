/*
 * Translates channel masks between the three numberings and turns a raw ambient report into a
 * sample by library channel. A configured mask goes through ToApiChannelMask first; the order from
 * GetChannelOrder then leads from a library channel to its place in a report, for masks as well as
 * values.
 */
#include "rezaz/drivers/spectral/spectral_channels.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "platform/algorithms/z3a/algo_records.h"
#include "platform/android/utils.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

SpectralChannelOrder GetChannelOrder(const std::string& sensor_name, bool native_channel_order) {
  const bool support_native_channel_order = native_channel_order;
  // The index is the library's channel and the entry its place: channel 1 of this sensor is at
  // place 3. The native flag takes precedence over the name.
  if (!support_native_channel_order && sensor_name.starts_with("SPCTR6")) return {0, 3, 2, 5, 4, 1};
  CHECK(support_native_channel_order) << sensor_name;
  return {0, 1, 2, 3, 4, 5};
}

StatusOr<uint32_t> ToApiChannelMask(uint32_t product_mask) {
  constexpr int kCustom = 5;
  // Indexed by product bit. Bits 4, 6 and 7 share one library channel, so a mask may have one of
  // them at most: 0b0101'0000 is refused. Bits above 7 are ignored.
  constexpr int kApiChannels[] = {0, 1, 2, 3, kCustom, 4, kCustom, kCustom};
  uint32_t api_mask = 0;
  for (size_t bit = 0; bit < std::size(kApiChannels); ++bit) {
    const uint32_t channel = (product_mask >> bit & 1) << kApiChannels[bit];
    if ((api_mask & channel) != 0) {
      return InvalidArgumentErrorBuilder() << "Duplicated VBF channel Custom in spectral channel mask " << product_mask;
    }
    api_mask |= channel;
  }
  return api_mask;
}

uint32_t ToPhysicalChannelMask(uint32_t api_mask, const SpectralChannelOrder& order) {
  uint32_t mask = 0;
  for (int channel = 0; channel < kSpectralChannels; ++channel) mask |= (api_mask >> channel & 1) << order[channel];
  return mask;
}

AlsSample NormaliseAlsReport(std::span<const float> values, uint32_t api_mask, const SpectralChannelOrder& order) {
  constexpr float kCountsPerUnit = 256;
  // Mirrors the report's layout. The 13 floats take 52 bytes and `time` is aligned to 56, so
  // element 13 is padding and the time fills elements 14 and 15.
  struct {
    float counts[kSpectralChannels];
    float gains[kSpectralChannels];
    float value;
    uint64_t time;
  } report = {};
  static_assert(sizeof(report) == 16 * sizeof(float));
  // A short report leaves the rest at zero, and those channels count as not measured; a longer one
  // is cut.
  if (!values.empty()) std::memcpy(&report, values.data(), std::min(values.size_bytes(), sizeof(report)));

  AlsSample sample = {.channel_mask = static_cast<uint8_t>(api_mask),
                      .report_value = report.value,
                      .report_time = report.time,
                      .gain = std::numeric_limits<float>::max(),
                      .received_ns = systemTime(SYSTEM_TIME_BOOTTIME)};
  // Requiring a gain above 0 also keeps the division below from dividing by zero.
  const auto is_measured = [&](int channel) {
    return (api_mask >> channel & 1) != 0 && report.counts[order[channel]] > 0 && report.gains[order[channel]] > 0;
  };
  for (int channel = 0; channel < kSpectralChannels; ++channel) {
    if (is_measured(channel)) sample.gain = std::min(sample.gain, report.gains[order[channel]]);
  }
  for (int channel = 0; channel < kSpectralChannels; ++channel) {
    if (!is_measured(channel)) continue;
    const int place = order[channel];
    // With a smallest gain of 2, a count of 512 at gain 8 becomes 512 * (2 / 8) / 256 = 0.5.
    sample.channels[channel] = report.counts[place] * (sample.gain / report.gains[place]) / kCountsPerUnit;
  }
  return sample;
}

bool IsSpectralSensorPresent(vbf::VbfSpectralApi& api, const std::string& sensor_name) {
  constexpr uint32_t kSpectralSensorKind = 3;
  return (api.QuerySensor(kSpectralSensorKind, sensor_name.c_str()) & 1) != 0;
}

}  // namespace rezaz
