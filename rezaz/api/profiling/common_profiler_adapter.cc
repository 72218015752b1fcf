#include "rezaz/api/profiling/common_profiler_adapter.h"

#include <utility>

namespace rezaz {
namespace {

constexpr int32_t kIntervalMode = 0x20;

}  // namespace

std::unique_ptr<CommonProfilerAdapter> CommonProfilerAdapter::Create(int32_t mode) {
  auto adapter = std::make_unique<CommonProfilerAdapter>();
  adapter->profiler_ = vorivu::camera_common::Profiler::Create(mode);
  adapter->mode_ = mode;
  return adapter;
}

void CommonProfilerAdapter::SetProfileName(std::string name) {
  if (profiler_ != nullptr) profiler_->SetProfileName(std::move(name));
}

void CommonProfilerAdapter::SetDumpPrefix(const std::string& prefix) {
  if (profiler_ != nullptr) profiler_->SetDumpPrefix(prefix);
}

void CommonProfilerAdapter::BeginInterval(const std::string& name, int32_t id) {
  if (MeasuresIntervals()) profiler_->BeginInterval(name, id);
}

void CommonProfilerAdapter::EndInterval(const std::string& name, int32_t id) {
  if (MeasuresIntervals()) profiler_->EndInterval(name, id);
}

void CommonProfilerAdapter::TickFrameRate(const std::string& name) {
  if (profiler_ != nullptr) profiler_->TickFrameRate(name);
}

void CommonProfilerAdapter::SetFrameRateInterval(int32_t seconds) {
  if (profiler_ != nullptr && seconds >= 1) profiler_->SetFrameRateInterval(seconds);
}

void CommonProfilerAdapter::SetEnabled(bool enabled) { enabled_ = enabled; }

bool CommonProfilerAdapter::MeasuresIntervals() const {
  return profiler_ != nullptr && ((mode_ & kIntervalMode) == 0 || enabled_);
}

}  // namespace rezaz
