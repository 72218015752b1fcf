// What a top-level graph prepares for the subgraphs of all its cameras.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/memory/allocator.h"

namespace rezaz {

class ModelSpecificDataController;

// The allocator of the statistics buffers. `preallocation_counts` are the model's.
StatusOr<std::shared_ptr<Allocator>> MakeGraphAllocators(
    const std::shared_ptr<Allocator>& graph_allocator,
    const absl::flat_hash_map<uint32_t, uint32_t>& preallocation_counts);

// A budget of 4 GiB.
StatusOr<std::shared_ptr<Allocator>> MakeQuotaAllocator(std::string_view name, std::shared_ptr<Allocator> parent);

// The numbers of the cameras whose nodes start first: the session's, then those that stand in for it.
std::vector<uint32_t> MakeCameraPriorityList(const CameraId& camera, const ModelSpecificDataController& model_data);

}  // namespace rezaz
