// The three numberings of a spectral sensor's channels: the product's, the library's, and the places in a report.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

#include "platform/algorithms/spectral/vbf_spectral_api.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct AlsSample;

inline constexpr int kSpectralChannels = 6;  // of the library

// The place in a report of each of the library's channels.
using SpectralChannelOrder = std::array<int, kSpectralChannels>;

// Fatal for a sensor whose order is neither native nor known.
SpectralChannelOrder GetChannelOrder(const std::string& sensor_name, bool native_channel_order);

StatusOr<uint32_t> ToApiChannelMask(uint32_t product_mask);
uint32_t ToPhysicalChannelMask(uint32_t api_mask, const SpectralChannelOrder& order);

// Brings the counts of the channels in `api_mask` to the smallest of their gains. One without counts or gain is 0.
AlsSample NormaliseAlsReport(std::span<const float> values, uint32_t api_mask, const SpectralChannelOrder& order);

bool IsSpectralSensorPresent(vbf::VbfSpectralApi& api, const std::string& sensor_name);

}  // namespace rezaz
