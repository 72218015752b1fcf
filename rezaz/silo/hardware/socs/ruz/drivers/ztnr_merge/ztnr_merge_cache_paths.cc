#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_cache_paths.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

// Stands for two streams: that of secure buffers, and behind it that of the others.
struct StreamPair {
  std::string_view name;
  int32_t first_id;
  SsmtStreamConfig::Direction direction;
  bool allocates;
  int32_t register_block;
};

constexpr auto kRead = SsmtStreamConfig::kRead, kWrite = SsmtStreamConfig::kWrite;

constexpr StreamPair kPyramidStreams[] = {
    {"Luma_pyramid_L1", 0, kWrite, true, 6},           {"Luma_pyramid_L2", 4, kWrite, true, 6},
    {"Luma_pyramid_L3", 8, kWrite, true, 6},           {"Luma_pyramid_L4", 12, kWrite, true, 6},
    {"Luma_Collapse_L1 to L4", 0, kRead, false, 6},    {"Luma_pyramid_L0", 0, kWrite, true, 7},
    {"Luma_Collapse_L0", 0, kRead, false, 7},          {"chroma tile_to_otf_tile", 0, kWrite, true, 8},
    {"chroma tile_to_otf_linear", 0, kRead, false, 8},
};

std::vector<SsmtStreamConfig> Expand(std::span<const StreamPair> pairs) {
  std::vector<SsmtStreamConfig> streams;
  for (const StreamPair& pair : pairs) {
    for (const int32_t id : {pair.first_id, pair.first_id + 1}) {
      streams.push_back({pair.name, id, pair.direction, 4 * id, pair.allocates, pair.register_block});
    }
  }
  return streams;
}

// Of the two DMAs that read an image.
std::vector<SsmtStreamConfig> ImageStreams(int32_t first_register_block, bool allocates) {
  std::vector<StreamPair> pairs;
  for (const int32_t block : {first_register_block, first_register_block + 1}) {
    pairs.push_back({"luma / HBWC payload", 0, kRead, allocates, block});
    pairs.push_back({"luma / HBWC header", 2, kRead, allocates, block});
    pairs.push_back({"chroma / HBWC payload", 4, kRead, allocates, block});
    pairs.push_back({"chroma / HBWC header", 6, kRead, allocates, block});
  }
  return Expand(pairs);
}

}  // namespace

ZtnrMergeCachePaths::ZtnrMergeCachePaths(QmisClient* client)
    : client_(client),
      pyramids_{&ZtnrMergeRequirement::ivotf_slc_buffer, "iVOTF", SlcSsmt(Expand(kPyramidStreams))},
      current_{&ZtnrMergeRequirement::cur_rdma_slc_buffer, "merge cur rdma", SlcSsmt(ImageStreams(4, false))},
      previous_{&ZtnrMergeRequirement::prev_rdma_slc_buffer, "merge prev rdma", SlcSsmt(ImageStreams(2, true))} {}

Status ZtnrMergeCachePaths::Use(const ZtnrMergeRequirement& requirement) {
  for (Path* const path : {&pyramids_, &current_, &previous_}) {
    const std::shared_ptr<CachePartition>& wanted = requirement.*path->requested;
    if (wanted == nullptr) continue;
    if (path->partition != nullptr && path->partition->GetPartitionId() != wanted->GetPartitionId()) {
      return InvalidArgumentErrorBuilder() << "Error! ZTNR " << path->name << " can only accept one SLC parition!";
    }
    RETURN_IF_ERROR(path->streams.Config(client_, true, wanted->GetPartitionId()))
        << "Failed to enable slc for ZTNR " << path->name << ".";
    path->partition = wanted;
  }
  return OkStatus();
}

void ZtnrMergeCachePaths::ReleaseUnused(const Requirements& requirements) {
  for (Path* const path : {&pyramids_, &current_, &previous_}) {
    if (path->partition == nullptr) continue;
    const auto names_it = [path](const ZtnrMergeRequirement* other) { return other->*path->requested != nullptr; };
    if (std::ranges::any_of(requirements, names_it)) continue;
    const Status status = path->streams.Config(client_, false, path->partition->GetPartitionId());
    if (!status.ok()) LOG(ERROR) << "Failed to disable slc for ZTNR " << path->name << " due to " << status;
    path->partition = nullptr;
  }
}

ZtnrMergeFrameBuilder::CacheUse ZtnrMergeCachePaths::GetUse() const {
  return {.current_image = current_.partition != nullptr, .pyramids = pyramids_.partition != nullptr};
}

}  // namespace rezaz
