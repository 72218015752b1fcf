#include "rezaz/core/subgraphs/graph_allocators.h"

#include "absl/algorithm/container.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/memory/quota_allocator.h"
#include "rezaz/memory/recycling_allocator.h"

namespace rezaz {
namespace {

constexpr uint64_t kByteQuota = uint64_t{1} << 32;
constexpr int32_t kStatisticsBuffers = 400;
constexpr uint32_t kStatisticsCountKey = 41;

}  // namespace

StatusOr<std::shared_ptr<Allocator>> MakeGraphAllocators(
    const std::shared_ptr<Allocator>& graph_allocator,
    const absl::flat_hash_map<uint32_t, uint32_t>& preallocation_counts) {
  ASSIGN_OR_RETURN(const auto shared, MakeQuotaAllocator("shared", graph_allocator),
                   "Failed to create shared QuotaAllocator");
  ASSIGN_OR_RETURN(const auto quota, QuotaAllocator::Create("stats_quota", shared, ItemQuota{kStatisticsBuffers}),
                   "Failed to make QuotaAllocator for StatisticsNode");
  const auto count = preallocation_counts.find(kStatisticsCountKey);
  ASSIGN_OR_RETURN(
      std::shared_ptr<Allocator> recycler,
      RecyclingAllocator::Create("stats_recycler", quota, ItemQuota{kStatisticsBuffers},
                                 /*clear_proxy_option=*/false, count != preallocation_counts.end() ? count->second : 0),
      "Failed to make RecyclingAllocator for StatisticsNode");
  return recycler;
}

StatusOr<std::shared_ptr<Allocator>> MakeQuotaAllocator(std::string_view name, std::shared_ptr<Allocator> parent) {
  ASSIGN_OR_RETURN(std::shared_ptr<Allocator> quota,
                   QuotaAllocator::Create(name, std::move(parent), ByteQuota{kByteQuota}));
  return quota;
}

std::vector<uint32_t> MakeCameraPriorityList(const CameraId& camera, const ModelSpecificDataController& model_data) {
  std::vector<uint32_t> list = {camera.GetVorivuCameraHalIdDeprecated()};
  const CameraPosition position = camera.GetModuleSpec().position;
  const auto add = [&](SensorInstance instance) {
    const StatusOr<CameraId> found = model_data.GetCameraIdFromModuleSpec({.position = position, .instance = instance});
    if (!found.ok()) {
      LOG(INFO) << "Failed to add camera id to priority map as the device doesn't support it: " << found.status();
    } else if (!absl::c_linear_search(list, found->GetVorivuCameraHalIdDeprecated())) {
      list.push_back(found->GetVorivuCameraHalIdDeprecated());
    }
  };
  if (position == CameraPosition::kFront) add(SensorInstance::kVirtual);
  if (position == CameraPosition::kFront || position == CameraPosition::kRear) add(SensorInstance::kReal);
  return list;
}

}  // namespace rezaz
