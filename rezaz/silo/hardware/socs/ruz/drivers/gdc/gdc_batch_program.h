// Checks a batch of images against what a warp engine can do, and writes its registers, all but the mesh and the start.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "rezaz/controllers/mesh_warp/gdc_requirement.h"
#include "rezaz/qmis/io_entry_builder.h"

namespace rezaz {

class GdcAdapter;

// The largest input, and the frame in whose units a mesh gives its displacements.
inline constexpr Size kGdcMaxCropSize{8192, 6144};

// 1 to 16 frames, none null; all inputs are alike, and so are all outputs.
struct GdcBatch {
  std::vector<std::shared_ptr<Image>> inputs;
  std::vector<std::shared_ptr<Image>> outputs;
};

// Leaves out the frames that have neither input nor output.
StatusOr<GdcBatch> MakeGdcBatch(const GdcProcessInput& input, std::span<const std::shared_ptr<Image>> outputs);

struct GdcProgramOptions {
  bool secure = false;
  bool votf = false;
  int32_t fps = 0;
  int32_t read_mo_override = 0;  // outstanding reads; 0: as the stream needs
};

// Enrols the images with the client.
Status AddBatchRegisters(const GdcBatch& batch, const GdcProcessInput& input, const GdcProgramOptions& options,
                         const GdcAdapter& adapter, QmisClient& client, IoEntryBuilder& io);

}  // namespace rezaz
