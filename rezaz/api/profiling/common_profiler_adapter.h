#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "platform/android/profiler.h"

namespace rezaz {

// The program's own use of the platform's profiler; without one every operation does nothing.
class CommonProfilerAdapter {
 public:
  static std::unique_ptr<CommonProfilerAdapter> Create(int32_t mode);  // never null
  virtual ~CommonProfilerAdapter() = default;

  virtual void SetProfileName(std::string name);
  virtual void SetDumpPrefix(const std::string& prefix);
  virtual void BeginInterval(const std::string& name, int32_t id);
  virtual void EndInterval(const std::string& name, int32_t id);
  virtual void TickFrameRate(const std::string& name);
  virtual void SetFrameRateInterval(int32_t seconds);  // below 1: ignored
  virtual void SetEnabled(bool enabled);               // modes with bit 0x20 measure intervals only while enabled

 private:
  bool MeasuresIntervals() const;

  std::shared_ptr<vorivu::camera_common::Profiler> profiler_;
  int32_t mode_ = 0;
  std::atomic<bool> enabled_ = false;
};

}  // namespace rezaz
