#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/android/profiler.h"

namespace rezaz {

class CameraLatencyAnalyzer;

// The profiler that the framework gets for option 0x80: wraps the platform's, and hands its latencies to the analyzer
// when it is destroyed.
class CameraLatencyProfiler : public vorivu::camera_common::Profiler {
 public:
  explicit CameraLatencyProfiler(int32_t option);
  ~CameraLatencyProfiler() override;

  void SetProfileName(std::string name) override { profiler_->SetProfileName(std::move(name)); }
  void SetDumpPrefix(const std::string& prefix) override { profiler_->SetDumpPrefix(prefix); }
  void BeginInterval(const std::string& name, int32_t id) override { profiler_->BeginInterval(name, id); }
  void EndInterval(const std::string& name, int32_t id) override { profiler_->EndInterval(name, id); }
  void PrintResult() override { profiler_->PrintResult(); }
  void TickFrameRate(const std::string& name) override { profiler_->TickFrameRate(name); }
  void SetFrameRateInterval(int32_t seconds) override { profiler_->SetFrameRateInterval(seconds); }
  std::vector<std::pair<std::string, float>> GetLatencies() override { return profiler_->GetLatencies(); }
  std::string GetProfileName() const override { return profiler_->GetProfileName(); }

 private:
  CameraLatencyAnalyzer* analyzer_;  // null: latency analysis is off
  std::shared_ptr<vorivu::camera_common::Profiler> profiler_;
};

}  // namespace rezaz
