// The memory from which a warp engine gets the mesh of one batch. It is in use until the batch ends, and then serves
// the next one of the same number of frames.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/core/data_types/warp_mesh.h"
#include "rezaz/silo/hardware/socs/common/drivers/cmdq/cmdq_builder.h"

namespace rezaz {

class GdcAdapter;

inline constexpr Size kGdcMeshSize{33, 33};  // vertices

class MeshWarpResource {
 public:
  // With a `header_allocator` the engine's command queue fetches the mesh, otherwise it is written register by
  // register.
  static StatusOr<std::unique_ptr<MeshWarpResource>> Make(const std::shared_ptr<QmisClient>& client, uint32_t engine,
                                                          std::shared_ptr<Allocator> header_allocator,
                                                          int32_t num_frames);
  explicit MeshWarpResource(int32_t num_frames) : num_frames_(num_frames) {}

  int32_t num_frames() const { return num_frames_; }

  // Appends what loads the mesh and starts the frames; the entries point into this object.
  Status SetMeshRegisters(const WarpMesh& mesh, const GdcAdapter& adapter, IoEntryBuilder& io);

 private:
  // The queue reads whole chunks of 16 words, which leaves the last vertex over.
  struct Axis {
    std::shared_ptr<HwBufferBackedMem<int32_t>> plane;
    int32_t last = 0;
  };

  const int32_t num_frames_;
  std::array<Axis, WarpMesh::kNumDims> axes_;
  std::optional<CmdqBuilder> mesh_cmdq_builder_;  // owns the program's headers
  IoEntryVec cmdq_per_frame_io_entries_;
};

}  // namespace rezaz
