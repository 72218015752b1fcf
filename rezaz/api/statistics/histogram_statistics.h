#pragma once

#include <cstdint>
#include <vector>

#include "rezaz/api/statistics/stats_buffer.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/time/time.h"

namespace rezaz_api {

// Histograms of red, green, blue and luma over one region of a frame. A bin outside the range is fatal, as is an
// operation that the implementation does not offer.
// GetOverflowCount, GetBinDepth, the pixel counts and the cumulative histograms are for algorithms that read the
// statistics themselves; nothing in this program calls them.
class RgbyHistogram {
 public:
  virtual ~RgbyHistogram() = default;
  virtual uint32_t GetRed(int bin_index) const = 0;
  virtual uint32_t GetGreen(int bin_index) const = 0;
  virtual uint32_t GetBlue(int bin_index) const = 0;
  virtual uint32_t GetLuma(int bin_index) const = 0;
  virtual uint32_t GetOverflowCount() const { return 0; }
  virtual uint64_t GetRedTotalPixelCount() const;
  virtual uint64_t GetGreenTotalPixelCount() const;
  virtual uint64_t GetBlueTotalPixelCount() const;
  virtual uint64_t GetLumaTotalPixelCount() const;
  virtual std::vector<uint64_t> GetRedCdf() const;
  virtual std::vector<uint64_t> GetGreenCdf() const;
  virtual std::vector<uint64_t> GetBlueCdf() const;
  virtual std::vector<uint64_t> GetLumaCdf() const;
  virtual int GetBinDepth() const = 0;  // bits per bin, 32
  virtual int GetNumBins() const = 0;   // red, green, blue
  virtual int GetNumLumaBins() const = 0;
  virtual rezaz::FenceState WaitForDone(rezaz::Duration timeout) const = 0;
  virtual StatsBuffer GetHistogramStatsBuffer() const;
  rezaz::Fence* GetFence() const { return &fence_; }

 protected:
  mutable rezaz::SoftwareFence fence_;
};

}  // namespace rezaz_api
