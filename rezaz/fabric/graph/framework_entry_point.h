#pragma once

#include <cstdint>
#include <optional>
#include <ostream>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct FreeImageBuffer;
struct GraphRequestParam;

// Where requests and free buffers enter a graph. Implemented by request-entry nodes, and by graphs that have several.
class FrameworkEntryPoint {
 public:
  virtual ~FrameworkEntryPoint() = default;

  virtual Status InjectRequest(std::vector<GraphRequestParam> params) = 0;
  virtual Status InjectFreeImageBuffer(uint32_t frame_number, FreeImageBuffer buffer) = 0;
  virtual Status WaitFlushedRequestsDone(const CameraId& camera) = 0;
  virtual Status WaitFlushedReprocessingRequestsDone(const CameraId& camera) = 0;
  virtual void DumpInflightRequests(std::ostream& out) = 0;

  // The watchdog asks these. They must not take a lock that a stuck thread may hold, or it would be stuck as well.
  virtual uint64_t GetInflightRequestCount() = 0;
  virtual std::optional<int64_t> GetMaxInflightManualExposureTime() = 0;  // ns; empty without a manual exposure
  virtual std::optional<uint32_t> GetOldestInflightRequestId() = 0;
  virtual bool HasResponsesBeingSent() = 0;
};
using RequestInjectionInterface = FrameworkEntryPoint;

}  // namespace rezaz
