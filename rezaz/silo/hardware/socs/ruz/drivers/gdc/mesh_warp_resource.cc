/*
 * Turns mesh displacements into fixed-point planes and appends the entries that hand them to the
 * engine. Make allocates one plane per axis and, for queue use, builds the queue's program once
 * around those planes. SetMeshRegisters refills the same memory for each batch, so it must not be
 * called again while an earlier batch may still read it.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/mesh_warp_resource.h"

#include <span>
#include <utility>

#include "platform/processor/widest_vectors.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/gdc_adapter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/gdc_registers.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"

namespace rezaz {
namespace {

constexpr RegisterDescriptor kGrids[] = {{"gdc", "gdc_grid_dx", 0x2000}, {"gdc", "gdc_grid_dy", 0x3200}};

constexpr uint32_t kVertices = kGdcMeshSize.width * kGdcMeshSize.height;
// 33 * 33 = 1089 vertices leave 1088, which is 68 chunks of 16 words.
constexpr uint32_t kPlaneEntries = kVertices - 1;
constexpr int32_t kFirstEngineQueue = 6;
constexpr uint32_t kQueueHeaders = 152;
constexpr uint32_t kQueuePayloadBytes = 12288;

// Nine fraction bits: a displacement of 1.5 becomes 768.
WIDEST_VECTORS void ToFixedPoint(const float* displacements, size_t count, int32_t* words) {
  for (size_t i = 0; i < count; ++i) words[i] = Round(displacements[i] * 512);
}

}  // namespace

StatusOr<std::unique_ptr<MeshWarpResource>> MeshWarpResource::Make(const std::shared_ptr<QmisClient>& client,
                                                                   uint32_t engine,
                                                                   std::shared_ptr<Allocator> header_allocator,
                                                                   int32_t num_frames) {
  auto resource = std::make_unique<MeshWarpResource>(num_frames);
  for (Axis& axis : resource->axes_) {
    ASSIGN_OR_RETURN(axis.plane, HwBufferBackedMem<int32_t>::Make(client.get(), client.get(), kPlaneEntries));
  }
  if (header_allocator == nullptr) return resource;

  CmdqBuilder& queue =
      resource->mesh_cmdq_builder_.emplace(kFirstEngineQueue + engine, client, std::move(header_allocator), client);
  RETURN_IF_ERROR(queue.Reserve(kQueueHeaders, kQueuePayloadBytes / sizeof(CmdqPayloadChunk)));
  for (size_t i = 0; i < std::size(kGrids); ++i) queue.WriteBytes(kGrids[i], *resource->axes_[i].plane);
  ASSIGN_OR_RETURN(resource->cmdq_per_frame_io_entries_, queue.Build(num_frames));
  return resource;
}

Status MeshWarpResource::SetMeshRegisters(const WarpMesh& mesh, const GdcAdapter& adapter, IoEntryBuilder& io) {
  // Also keeps the subspans below inside the vector, which holds all values of one axis before
  // those of the next.
  if (mesh.size() != kGdcMeshSize || mesh.mesh().size() != WarpMesh::ExpectedMeshVectorSize(kGdcMeshSize)) {
    return InvalidArgumentErrorBuilder() << "GDC needs a filled mesh of " << kGdcMeshSize << ", not " << mesh;
  }
  for (size_t i = 0; i < axes_.size(); ++i) {
    const auto values = std::span(mesh.mesh()).subspan(i * kVertices, kVertices);
    ToFixedPoint(values.data(), kPlaneEntries, axes_[i].plane->GetCpuAddr());
    // With a queue the engine reads this memory itself, so the CPU's writes must be out of the
    // cache before the entries run.
    RETURN_IF_ERROR(axes_[i].plane->FlushCache(BufferAccessMode::kReadWrite));
    ToFixedPoint(&values.back(), 1, &axes_[i].last);
    io.WriteBytes(gdc::kBlock, kGrids[i][kPlaneEntries], sizeof(int32_t), &axes_[i].last);
  }
  // The program built in Make stands in for both the plane writes and AddFrameStart.
  if (mesh_cmdq_builder_) {
    io.Append(cmdq_per_frame_io_entries_);
    return OkStatus();
  }
  for (size_t i = 0; i < axes_.size(); ++i) {
    io.WriteBytes(gdc::kBlock, kGrids[i], kPlaneEntries * sizeof(int32_t), axes_[i].plane->GetCpuAddr());
  }
  // The start must follow the grid writes, or frames could run with an old mesh.
  adapter.AddFrameStart(num_frames_, io);
  return OkStatus();
}

}  // namespace rezaz
