// The way to the hardware that resamples an image by a mesh, for mesh-warp nodes and those that make their meshes.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/mesh_warp/gdc_requirement.h"

namespace rezaz {

struct CamDataDump;

struct MeshWarpProcessOutputs {
  std::vector<std::shared_ptr<Image>> images;   // one for each input, and null where that is
  std::shared_ptr<CamDataDump> dump = nullptr;  // null: nothing is dumped
};

// One stream. Thread-safe; must not outlive the controller that it came from.
class MeshWarpContext {
 public:
  virtual ~MeshWarpContext() = default;

  // Warps one batch; the outputs' fences tell how it ended. With `async` it returns once the batch is queued. After an
  // error the caller signals the fences that are still pending. Cancelled: a flush, or the consumer does not want it.
  virtual Status Process(bool async, int64_t frame_number, const GdcProcessInput& input,
                         const MeshWarpProcessOutputs& outputs) = 0;

  // While it is set, batches are refused: one that is on its way must not slip in behind a flush.
  virtual void SetFlushing(bool flushing) = 0;
  virtual Status Flush() = 0;

  // Standby waits for the queued batches, and none may follow until the next change.
  virtual Status UpdatePowerMode(PowerMode mode) = 0;

  // What an output must look like whose input is `reference`. Unavailable while a synchronised link lacks its consumer.
  virtual StatusOr<ImageFormat> GetOutputImageFormat(const Image& reference, const HalImageFormat& format,
                                                     BufferCompression compression, Size size) const = 0;
  virtual BufferCompression GetOutputCompression() const = 0;

  // The consumer reads the output while it is written, and says through a two-stage fence when it is ready to.
  virtual bool IsHwDmaSyncEnabled() const = 0;

  // Of the frame in whose units a mesh gives its displacements.
  virtual Size GetMeshCoordinateSize() const = 0;
};

// Thread-safe.
class MeshWarpController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kMeshWarp;

  virtual StatusOr<std::shared_ptr<MeshWarpContext>> CreateContext(const GdcRequirement& requirement) = 0;

  // In vertices.
  virtual StatusOr<Size> GetMeshWarpSize() const = 0;
};

}  // namespace rezaz
