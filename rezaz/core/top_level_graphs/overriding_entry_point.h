// The way into a graph whose requests may hand their zoom to the request before them: enters each request in the
// graph's tracker, and passes everything on to the node that takes requests.
#pragma once

#include <memory>

#include "rezaz/fabric/graph/framework_entry_point.h"

namespace rezaz {

class RequestOverrideTracker;

class OverridingEntryPoint : public FrameworkEntryPoint {
 public:
  // The injector outlives this. Without a tracker requests pass as they are.
  OverridingEntryPoint(RequestInjectionInterface& injector, std::shared_ptr<RequestOverrideTracker> tracker)
      : injector_(injector), tracker_(std::move(tracker)) {}

  Status InjectRequest(std::vector<GraphRequestParam> params) override;
  Status InjectFreeImageBuffer(uint32_t frame_number, FreeImageBuffer buffer) override;
  Status WaitFlushedRequestsDone(const CameraId& camera) override { return injector_.WaitFlushedRequestsDone(camera); }
  Status WaitFlushedReprocessingRequestsDone(const CameraId&) override { return OkStatus(); }
  void DumpInflightRequests(std::ostream& out) override { injector_.DumpInflightRequests(out); }
  uint64_t GetInflightRequestCount() override { return injector_.GetInflightRequestCount(); }
  std::optional<int64_t> GetMaxInflightManualExposureTime() override {
    return injector_.GetMaxInflightManualExposureTime();
  }
  std::optional<uint32_t> GetOldestInflightRequestId() override { return injector_.GetOldestInflightRequestId(); }
  bool HasResponsesBeingSent() override { return injector_.HasResponsesBeingSent(); }

 private:
  RequestInjectionInterface& injector_;
  const std::shared_ptr<RequestOverrideTracker> tracker_;
};

}  // namespace rezaz
