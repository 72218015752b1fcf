#pragma once

#include <cstddef>

#include "rezaz/api/statistics/grid_statistics.h"
#include "rezaz/api/statistics/histogram_statistics.h"
#include "rezaz/api/statistics/pixel_grid_statistics.h"
#include "rezaz/api/statistics/stats_config.h"

namespace rezaz_api {

class ExposureStatisticsExtension {
 public:
  virtual ~ExposureStatisticsExtension() = default;
  virtual void* Query(const void* argument) = 0;
};

// Everything measured for one exposure of a frame. The object owns what its pointers refer to; they are null for what
// was not measured, and a parameter is null unless its statistics exist.
class ExposureStatistics {
 public:
  virtual ~ExposureStatistics() = default;
  virtual const AeStatsGridBlockConfig* GetAeStatsParam() const = 0;
  virtual CommonPixelGridStatistics* GetAeStats() const = 0;
  virtual const AeStatsGridBlockConfig* GetPreLscAeStatsParam() const = 0;
  virtual CommonPixelGridStatistics* GetPreLscAeStats() const = 0;
  virtual const AeStatsGridBlockConfig* GetUnclippedAeStatsParam() const = 0;
  virtual UnclippedPixelGridStatistics* GetUnclippedAeStats() const = 0;

  // With `force`, the parameter is there even without statistics.
  virtual const AeStatsGridBlockConfig* GetWbStatsParam(bool force) const = 0;
  virtual CommonPixelGridStatistics* GetWbStats() const = 0;

  // Histograms have the indices 0 to 2.
  virtual const GridStatsRegionConfig* GetRgbyHistogramParam(size_t index) const = 0;
  virtual RgbyHistogram* GetRgbyHistogram(size_t index) const = 0;
  virtual FlickerStatistics* GetFlickerStats() const = 0;

  // Only when GetExtension() is not null.
  virtual void* QueryExtension(const void* argument) const = 0;
  virtual ExposureStatisticsExtension* GetExtension() const = 0;
};

}  // namespace rezaz_api
