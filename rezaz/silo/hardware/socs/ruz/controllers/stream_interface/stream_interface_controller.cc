/*
 * Gives each end of a link between two blocks a context, and lets both ends write their terms into
 * one connection. AcquireProcessingContext looks up the caller's port, then AddSide finds or makes
 * the connection, enters the side and counts it in links_. Destroying the context takes the side
 * off again through ReleaseSide. The first synchronised side also powers the hardware and fills
 * the pools of cache partitions, and the release that empties links_ undoes both. This bookkeeping
 * is done under mutex_, while contexts read the terms of their connection without it.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/stream_interface_controller.h"

#include <algorithm>
#include <future>
#include <ranges>
#include <utility>

#include "absl/algorithm/container.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/compression_hw_params.h"

namespace rezaz {
namespace {

// Both switches are read once, in the constructor, so a change reaches only controllers built
// later. Switched off, the link is still made but gets no partition.
constexpr Property<bool> kEnableItpToZtnrMergeSlc{
    "vendor.camera.debug.enable_itp_to_ztnr_merge_slc", true,
    "the link from the image pipe to the denoiser gets a cache partition"};
constexpr Property<bool> kEnableGdcToScalerSlc{"vendor.camera.debug.enable_gdc_to_scaler_slc", true,
                                               "the links from the warp engines to the scalers get cache partitions"};

constexpr int kMaxRefcountAllowed = 2;
constexpr ConnectedIpPair kItpToZtnrMerge{IspBlock::kItp, IspBlock::kZtnrMerge};
constexpr ConnectedIpPair kGdcToScaler{IspBlock::kGdc, IspBlock::kScaler};

struct BlockPorts {
  VotfIp producer;
  VotfIp consumer;
  std::optional<ConnectedIpPair> synchronised_input = {};  // that it can take
};

// Indexed by LinkableBlock::kind, so the rows must follow the order of that enum. The port can
// depend on the role: the third row sends as kItsc but receives as kDns.
constexpr BlockPorts kPorts[LinkableBlock::kNumKinds] = {
    {VotfIp::kCsis, VotfIp::kCsis},
    {VotfIp::kPdp, VotfIp::kPdp},
    {VotfIp::kItsc, VotfIp::kDns},
    {VotfIp::kTnr, VotfIp::kTnr, kItpToZtnrMerge},
    {VotfIp::kGdc0, VotfIp::kGdc0},
    {VotfIp::kGdc1, VotfIp::kGdc1},
    {VotfIp::kMcsc, VotfIp::kMcsc, kGdcToScaler},
    {VotfIp::kScsc, VotfIp::kScsc, kGdcToScaler},
};

// The shared id has to be present, since two empty ones would compare equal and join unrelated
// cameras. Heights must match but widths may differ: 1920x1078 and 1600x1078 can share, 1920x1078
// and 1920x1080 cannot.
bool CanShare(const StreamConnectionKey& key, const StreamConnection::Terms& terms, const IpConnection& side) {
  return key.shared_camera_id.has_value() && key.shared_camera_id == side.key.shared_camera_id &&
         key.connected_ip_pair == side.key.connected_ip_pair && key.instance_id == side.key.instance_id &&
         terms.stream_size.height == side.stream_size.height;
}

// Of that kind there is one link only. Whoever comes first gets both ends.
bool IsRivalOf(const StreamConnectionKey& link, const StreamConnectionKey& other) {
  return link.connected_ip_pair == kItpToZtnrMerge && other.connected_ip_pair == kItpToZtnrMerge && !(link == other);
}

}  // namespace

// One side's hold on a link. It keeps a reference to the controller and calls it on destruction,
// so it has to be destroyed before the controller.
class RuzStreamInterfaceController::Context final : public StreamInterfaceContext {
 public:
  Context(RuzStreamInterfaceController& controller, const StreamConnectionKey& key,
          std::shared_ptr<StreamConnection> connection)
      : controller_(controller), key_(key), connection_(std::move(connection)) {}
  ~Context() override {
    connection_.reset();  // with its partition, while the cache is powered
    controller_.ReleaseSide(key_);
  }

  Status SetUpConnection(const StreamSetupInfo& setup_info) override { return connection_->SetUp(setup_info); }
  Status Flush() override { return connection_->Flush(); }

  StatusOr<std::shared_ptr<CachePartition>> GetSlcBuffer() const override {
    StreamConnection::Terms terms = connection_->GetTerms();
    // A null partition is an error only if the link is synchronised, wants the cache and is of a
    // pair that gets one. Otherwise null is a regular answer, and callers must expect it.
    if (terms.slc_buffer == nullptr && terms.slc_enabled && terms.hw_dma_sync_enabled &&
        controller_.IsCached(key_.connected_ip_pair)) {
      return InternalErrorBuilder() << kStreamInterfacePrefix
                                    << "Error! can not find SLC buffer in this dma connection";
    }
    return std::move(terms.slc_buffer);
  }

  bool IsHwDmaSyncEnabled() const override {
    const StreamConnection::Terms terms = connection_->GetTerms();
    return terms.IsComplete() && terms.hw_dma_sync_enabled;
  }

  BufferCompression GetCompression() const override {
    const StreamConnection::Terms terms = connection_->GetTerms();
    // Until the link is complete, the stored value is just the first side's wish, which the second
    // can still overturn.
    return terms.IsComplete() ? terms.compression : BufferCompression::kNone;
  }

 private:
  RuzStreamInterfaceController& controller_;
  const StreamConnectionKey key_;
  std::shared_ptr<StreamConnection> connection_;
};

RuzStreamInterfaceController::RuzStreamInterfaceController(std::unique_ptr<VotfDriver> votf_driver,
                                                           std::shared_ptr<SlcDriver> slc_driver,
                                                           std::vector<LinkableBlock> blocks,
                                                           ChipRevision chip_revision)
    : votf_driver_(std::move(votf_driver)),
      slc_driver_(std::move(slc_driver)),
      blocks_(std::move(blocks)),
      chip_revision_(chip_revision),
      enable_itp_to_ztnr_merge_slc_(kEnableItpToZtnrMergeSlc.Get()),
      enable_gdc_to_scaler_slc_(kEnableGdcToScalerSlc.Get()) {
  CHECK(votf_driver_ != nullptr);
  CHECK(slc_driver_ != nullptr);
}

bool RuzStreamInterfaceController::IsCached(const ConnectedIpPair& pair) const {
  return (pair == kItpToZtnrMerge && enable_itp_to_ztnr_merge_slc_) ||
         (pair == kGdcToScaler && enable_gdc_to_scaler_slc_);
}

StatusOr<std::unique_ptr<StreamInterfaceContext>> RuzStreamInterfaceController::AcquireProcessingContext(
    const StreamInterfaceRequirements& requirements) {
  const auto block = std::ranges::find(blocks_, requirements.driver_name, &LinkableBlock::driver_name);
  if (block == blocks_.end())
    return NotFoundErrorBuilder() << "HW IP number for " << requirements.driver_name << " has not found!";
  const IpConnection& side = requirements.conn_info;
  const VotfIp port = side.role == LinkRole::kProducer ? kPorts[block->kind].producer : kPorts[block->kind].consumer;

  MutexLock lock(mutex_);
  StatusOr<std::shared_ptr<StreamConnection>> connection = AddSide(side, port, block->driver_name);
  if (connection.ok()) return std::make_unique<Context>(*this, side.key, *std::move(connection));
  // AddSide may have powered the hardware before it failed, for example when no partition was
  // found. With no link left to release, nothing else would turn it off.
  if (links_.empty()) PowerDownHwDmaSync();
  return connection.status();
}

// The link's connection, one that it can share, or a new one.
StatusOr<std::shared_ptr<StreamConnection>> RuzStreamInterfaceController::FindConnection(
    const IpConnection& side, VotfIp port, std::string_view driver_name) const {
  std::shared_ptr<StreamConnection> shared;
  // The scan goes on after a shareable link is found, as a later link may still occupy the port.
  // Ports clash only between synchronised links, so others are passed over.
  for (const auto& [key, link] : links_) {
    StreamConnection::Terms terms = link.connection->GetTerms();
    if (!side.hw_dma_sync_enabled || !terms.hw_dma_sync_enabled) continue;
    // Sharing is tested first, because a sharing camera comes with the very port that the link
    // already uses.
    if (CanShare(key, terms, side)) {
      shared = link.connection;
    } else if (terms.port(side.role) == port || IsRivalOf(key, side.key)) {
      return UnavailableErrorBuilder() << kStreamInterfacePrefix << driver_name
                                       << " is already acquired for other hw dma sync";
    }
  }
  const auto own = links_.find(side.key);
  if (own == links_.end()) return shared != nullptr ? shared : std::make_shared<StreamConnection>(*votf_driver_);
  if (own->second.connection->GetTerms().hw_dma_sync_enabled != side.hw_dma_sync_enabled) {
    return InvalidArgumentError("The hardware dma sync enable status for consumer and producer are not the same");
  }
  if (side.hw_dma_sync_enabled && own->second.sides >= kMaxRefcountAllowed) {
    return FailedPreconditionErrorBuilder()
           << "This processing context has already reached max refcount, which is " << kMaxRefcountAllowed;
  }
  return own->second.connection;
}

// Works on a copy of the terms. Taking a partition is the last step that can fail, and the
// connection and links_ change only after it, so a refused side leaves no trace in either.
StatusOr<std::shared_ptr<StreamConnection>> RuzStreamInterfaceController::AddSide(const IpConnection& side, VotfIp port,
                                                                                  std::string_view driver_name) {
  ASSIGN_OR_RETURN(std::shared_ptr<StreamConnection> connection, FindConnection(side, port, driver_name));
  // An empty power_downs_ means that nothing is powered. Unsynchronised sides never power
  // anything.
  if (side.hw_dma_sync_enabled && power_downs_.empty()) RETURN_IF_ERROR(PowerUpHwDmaSync(side));

  StreamConnection::Terms terms = connection->GetTerms();
  const ConnectedIpPair& pair = side.key.connected_ip_pair;
  // Only these two pairs can go on without a partition when switched off. Another pair that asks
  // for the cache fails in TakePartition, as it has no pool.
  const bool switched_off = (pair == kItpToZtnrMerge || pair == kGdcToScaler) && !IsCached(pair);
  // The second side, or a camera that shares the connection, finds the partition already in the
  // terms.
  if (side.hw_dma_sync_enabled && side.slc_enabled && !switched_off && terms.slc_buffer == nullptr) {
    ASSIGN_OR_RETURN(terms.slc_buffer, TakePartition(pair));
  }
  // A side that let go leaves its port in the terms while the other side holds on, so one that
  // returns on another port finds the old value here.
  if (const VotfIp old = std::exchange(terms.port(side.role), port); old != VotfIp::kInvalid && old != port) {
    // Normal when the broker tries its next scaler.
    LOG(INFO) << "Note: processing_context->" << (side.role == LinkRole::kProducer ? "producer" : "consumer")
              << " is being re-assigned from " << EnumToValue(old) << " to " << EnumToValue(port);
  }
  terms.hw_dma_sync_enabled = side.hw_dma_sync_enabled;
  terms.slc_enabled = side.slc_enabled;
  terms.stream_size = side.stream_size;

  Link& link = links_[side.key];
  // The count before the increment tells whether this is the link's first side. The port must be
  // in the terms by now, as support for a compression depends on it.
  AgreeOnCompression(side, /*is_first=*/link.sides++ == 0, terms);
  connection->SetTerms(std::move(terms));
  return link.connection = std::move(connection);
}

StatusOr<std::shared_ptr<CachePartition>> RuzStreamInterfaceController::TakePartition(const ConnectedIpPair& pair) {
  const auto pool = slc_partition_map_.find(pair);
  if (pool == slc_partition_map_.end() || pool->second.empty()) {
    return InternalErrorBuilder() << (pool == slc_partition_map_.end() ? "can not find slc partition"
                                                                       : "all slc partitions are already assigned")
                                  << " for connected_ip_pair: " << pair;
  }
  std::shared_ptr<CachePartition> partition = std::move(pool->second.front());
  pool->second.pop_front();
  return partition;
}

// A wish that the port does not support counts as kNone. The first side's result is stored and the
// second has to match it: kHbwcLossy96 against kNone gives kNone.
void RuzStreamInterfaceController::AgreeOnCompression(const IpConnection& side, bool is_first,
                                                      StreamConnection::Terms& terms) const {
  const bool supported = SupportsCompression(chip_revision_, terms.port(side.role), side.role,
                                             side.key.connected_ip_pair, side.compression);
  const BufferCompression wanted = supported ? side.compression : BufferCompression::kNone;
  if (!is_first && wanted != terms.compression) {
    LOG(WARNING) << "The compression enable status for consumer: " << BlockIdToString(terms.consumer)
                 << " and producer: " << BlockIdToString(terms.producer)
                 << " are not the same. Will fall back to non-compressed type.";
    terms.compression = BufferCompression::kNone;
    return;
  }
  terms.compression = wanted;
  if (wanted == BufferCompression::kNone || !terms.IsComplete()) return;
  LOG(INFO) << "Compression(" << CompressionToString(wanted) << ") enabled for " << BlockIdToString(terms.producer)
            << " -> " << BlockIdToString(terms.consumer) << " for camera " << CameraIdToString(side.key.camera_id)
            << " with instance id " << side.key.instance_id;
}

void RuzStreamInterfaceController::ReleaseSide(const StreamConnectionKey& key) {
  MutexLock lock(mutex_);
  const auto link = links_.find(key);
  CHECK(link != links_.end()) << "The context to release is not owned.";
  if (--link->second.sides > 0) return;

  std::shared_ptr<StreamConnection> connection = std::move(link->second.connection);
  // Erased before the scan below, which then sees only the other links. The key belongs to the
  // context and survives this.
  links_.erase(link);
  // Cameras may share the connection, so flushing it and giving back its partition wait for its
  // last link.
  if (absl::c_none_of(links_, [&](const auto& other) { return other.second.connection == connection; })) {
    if (const Status status = connection->Flush(); !status.ok()) {
      LOG(ERROR) << kStreamInterfacePrefix
                 << "Failed to flush connection for connected_ip_pair: " << key.connected_ip_pair << ": " << status;
    }
    if (auto partition = connection->GetTerms().slc_buffer)
      slc_partition_map_[key.connected_ip_pair].push_back(std::move(partition));
  }
  // The connection still refers to its partition, so it has to go before the cache is powered
  // down.
  connection.reset();
  if (links_.empty()) PowerDownHwDmaSync();
}

// Side by side, since each takes milliseconds.
Status RuzStreamInterfaceController::PowerUpHwDmaSync(const IpConnection& first_side) {
  using PowerDown = LinkableBlock::PowerDown;
  std::vector<std::future<StatusOr<PowerDown>>> tasks;
  for (const LinkableBlock& block : blocks_) tasks.push_back(std::async(std::launch::async, block.power_up));
  // Added last, so its power-down is also stored last and, as they run in reverse, comes first.
  tasks.push_back(std::async(std::launch::async, [votf = votf_driver_.get()]() -> StatusOr<PowerDown> {
    RETURN_IF_ERROR(votf->PowerUp());
    return PowerDown([votf] { return votf->PowerDown(); });
  }));

  std::string errors;
  if (auto context = slc_driver_->AcquireContext(""); context.ok()) {
    slc_context_ = *std::move(context);
  } else {
    errors = context.status().ToString() + "; ";
  }
  // Every task is awaited even after an error, so that each block that did come up leaves a
  // power-down to undo it. Results are stored in the order of the tasks, not in the order they
  // finish.
  for (auto& task : tasks) {
    if (StatusOr<PowerDown> result = task.get(); result.ok()) {
      power_downs_.push_back(*std::move(result));
    } else {
      errors += result.status().ToString() + "; ";
    }
  }
  const Status status =
      errors.empty() ? FillPartitionPools(first_side) : InternalError("PowerUpHwDmaSync failed!; " + errors);
  if (!status.ok()) PowerDownHwDmaSync();
  return status;
}

// Runs once per power-up, so the stream size of the first synchronised side fixes the partition
// sizes until everything is powered down.
Status RuzStreamInterfaceController::FillPartitionPools(const IpConnection& first_side) {
  constexpr uint64_t kSmallPartition = 1'310'720;  // bytes
  constexpr uint64_t kLargePartition = 2'097'152;
  // Both limits must be exceeded: 3840x2160 passes, 1920x1078 does not. The larger stream gets the
  // smaller Itp-Ztnr partition.
  const bool is_4k = first_side.stream_size.width > 3791 && first_side.stream_size.height > 2131;
  const struct {
    ConnectedIpPair pair;
    // One for the single link that IsRivalOf allows, and two because two rows of kPorts take
    // kGdcToScaler.
    int count;
    const char* name;
    uint64_t size;
  } pools[] = {{kItpToZtnrMerge, 1, "Itp-Ztnr", is_4k ? kSmallPartition : kLargePartition},
               {kGdcToScaler, 2, "Gdc-Scaler", kSmallPartition}};
  for (const auto& pool : pools) {
    auto& partitions = slc_partition_map_[pool.pair];
    while (first_side.slc_enabled && IsCached(pool.pair) && std::ssize(partitions) < pool.count) {
      ASSIGN_OR_RETURN(std::shared_ptr<CachePartition> partition, slc_context_->AllocateBuffer(pool.size, pool.name));
      partitions.push_back(std::move(partition));
    }
  }
  return OkStatus();
}

// Goes on after a failed power-down so that the rest still get their turn. After a failed start it
// can run twice, the second time with nothing to do.
void RuzStreamInterfaceController::PowerDownHwDmaSync() {
  for (const LinkableBlock::PowerDown& power_down : std::views::reverse(power_downs_)) {
    if (const Status status = power_down(); !status.ok())
      LOG(ERROR) << kStreamInterfacePrefix << "Failed to power down: " << status;
  }
  // The empty list is what tells AddSide to power up again.
  power_downs_.clear();
  slc_partition_map_.clear();
  slc_context_.reset();
}

BufferCompression RuzStreamInterfaceController::GetDefaultHwDmaSyncCompression(const ConnectedIpPair& pair,
                                                                               bool prefer_small, float min_fps,
                                                                               float max_fps) const {
  // The smaller format is considered only at a fixed 30 fps; with a range of 30 to 60,
  // prefer_small is ignored.
  return GetHwDmaSyncDefaultCompression(chip_revision_, pair, prefer_small && min_fps == 30 && max_fps == 30);
}

uint32_t RuzStreamInterfaceController::GetNumAvailableHwDmaSyncConsumers(const ConnectedIpPair& pair,
                                                                         std::optional<int32_t> num_outputs) const {
  if (pair == kGdcToScaler) CHECK(num_outputs.has_value()) << "num_outputs is required when scaler is the output.";
  MutexLock lock(mutex_);
  uint32_t available = 0;
  for (const LinkableBlock& block : blocks_) {
    const BlockPorts& ports = kPorts[block.kind];
    // cmp_less compares signed with unsigned by value. With scalers of 5 and 2 outputs, a request
    // for 3 leaves only the first.
    if (ports.synchronised_input != pair || (pair == kGdcToScaler && std::cmp_less(block.max_outputs, *num_outputs)))
      continue;
    // Adds 1 if no synchronised link of this pair has the block as its consumer. Nothing is
    // reserved, so the count can be outdated as soon as the lock is released.
    available += absl::c_none_of(links_, [&](const auto& link) {
      const StreamConnection::Terms terms = link.second.connection->GetTerms();
      return link.first.connected_ip_pair == pair && terms.hw_dma_sync_enabled && terms.consumer == ports.consumer;
    });
  }
  return available;
}

}  // namespace rezaz
