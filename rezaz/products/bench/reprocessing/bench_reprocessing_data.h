// Remembers each camera's latest frames, for applications that send raw images back. Thread-safe.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/reprocessing/reprocessing_data_controller.h"

namespace rezaz::bench {

class BenchReprocessingData : public ReprocessingDataController {
 public:
  static constexpr size_t kMaxRecords = 60;  // of a camera: two seconds

  std::string GetName() const override { return "BenchReprocessingData"; }
  std::shared_ptr<ReprocessingDataStore> GetStore(const CameraId& camera, bool debug_log) override;

 private:
  Mutex mutex_;
  std::map<CameraId, std::shared_ptr<ReprocessingDataStore>> stores_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz::bench
