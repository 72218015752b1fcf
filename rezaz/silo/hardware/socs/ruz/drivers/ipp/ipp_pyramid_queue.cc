#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_pyramid_queue.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_registers.h"

namespace rezaz {
namespace {

using namespace ipp;

TransactionSubmitResult Submit(TransactionBuilder& transaction, QmisClient& client, bool exact) {
  return exact ? transaction.Submit(&client) : transaction.SubmitWithRetry(&client);
}

std::string DescribeCounters(const TransactionSubmitResult& result) {
  return fmt::format("current trigger event counter: {} trigger event counter: {}", result.event_count,
                     result.trigger_event_counter);
}

Status ReadMotionVector(const TransactionResponse& response, TnrAlignStats& stats) {
  if (response.results.empty())
    return InvalidArgumentErrorBuilder() << "IPP got empty TransactionResponse results. response.error_code: "
                                         << response.error_code;
  const auto& bytes = response.results.front().bytes;
  if (bytes.size() < sizeof(uint32_t)) {
    return InvalidArgumentErrorBuilder() << "IPP got unexpected value size for GlobalMotionVector: " << bytes.size()
                                         << ", expected GE: " << sizeof(uint32_t);
  }
  stats.gmv_y = static_cast<int8_t>(bytes[0]);
  stats.gmv_x = static_cast<int8_t>(bytes[1]);
  return OkStatus();
}

}  // namespace

void SignalTnrAlignData(const TnrAlignData& data, const Status& status) {
  for (const std::shared_ptr<ImagePyramid>& pyramid : data.gaussian_pyramids) {
    for (int level = pyramid->GetFirstLevel(); level <= pyramid->GetLastLevel(); ++level) {
      if (const auto buffer = pyramid->GetBufferForLevel(level); buffer.ok()) (*buffer)->Signal(status);
    }
  }
  for (const std::shared_ptr<Buffer>& alias_map : data.alias_maps) alias_map->Signal(status);
  data.align_stats->Signal(status);
}

void IppPyramidQueue::Start(Size input_size, bool fro) {
  const MutexLock lock(mutex_);
  block_ = IppBlockGp(core_.index());
  input_size_ = input_size;
  fro_ = fro;
  gp_counter_ = 0;
  started_ = true;
}

void IppPyramidQueue::Stop(std::string_view reason) {
  {
    const MutexLock lock(mutex_);
    started_ = false;
  }
  ClearGpData(reason);
}

StatusOr<int64_t> IppPyramidQueue::ConfigureGp(std::optional<int64_t> batches_before, const IppGpInput& input,
                                               const TnrAlignData& outputs, CamDataDump* dump_data) {
  const MutexLock lock(mutex_);
  if (!started_) return AbortedError("The pyramids are stopped");
  const bool exact = batches_before.has_value();
  int64_t number = batches_before.value_or(gp_counter_);
  if (gp_counter_ == 0 && number != 0) LOG(INFO) << "IPP(" << core_.index() << ") skipped GP first frame processing";

  IppBlockGp block = block_;
  IppPendingGp batch{outputs};
  TransactionBuilder transaction(&core_.client());
  transaction.Reserve(256).SetBaseOffset(number == 0 ? 0 : kShadowOffset);
  RETURN_IF_ERROR(block.Configure(transaction, core_.client(), input_size_, input, outputs, dump_data))
      << "GP config failed";
  RETURN_IF_ERROR(SubmitConfiguration(transaction, exact, number, batch));

  const Status disabled = SubmitDmaDisable(++number, batch);
  const StatusOr<int64_t> read_id = disabled.ok() ? SubmitMotionRead(exact, number) : disabled;
  if (!read_id.ok()) {
    // Its owner gets the memory back, so nothing may be left that writes to it.
    if (!Cancel(batch.config_id)) {
      DisableDmaNow();
      configured_[number % 2] = outputs;
    }
    return read_id.status();
  }
  block_ = block;
  ++num_pending_;
  pending_gps_.insert_or_assign(*read_id, std::move(batch));
  return gp_counter_ = number;
}

Status IppPyramidQueue::SubmitConfiguration(TransactionBuilder& transaction, bool exact, int64_t& batches_before,
                                            IppPendingGp& batch) {
  if (batches_before == 0) {
    core_.AppendCopyToShadow(transaction);
    RETURN_IF_ERROR(core_.client().RegisterIoSubmit(transaction.Take()).status()) << "GP submit first frame failed";
    return OkStatus();
  }
  core_.SetTrigger(transaction.SetRunInEventContext(false), kGpConfig, batches_before);
  const TransactionSubmitResult result = Submit(transaction, core_.client(), exact);
  RETURN_IF_ERROR(result.status) << (exact ? "GP config SubmitSafe failed " : "GP config SubmitWithRetry failed ")
                                 << DescribeCounters(result);
  batches_before = result.trigger_event_counter;
  batch.config_id = result.transaction_id;
  return OkStatus();
}

Status IppPyramidQueue::SubmitDmaDisable(int64_t number, IppPendingGp& batch) {
  const int32_t index = core_.index();
  const auto make_transaction = [&] {
    TransactionBuilder transaction(&core_.client());
    IppBlockGp(index).DisableDma(transaction.SetBaseOffset(kShadowOffset));
    return transaction;
  };
  TransactionBuilder triggered = make_transaction();
  core_.SetTrigger(triggered, kGpDmaDisable, number);
  const TransactionSubmitResult result = triggered.Submit(&core_.client());
  // The first batch's configuration waits for no trigger, so it may have come after that start as well.
  if (result.status.code() != StatusCode::kNotFound || !batch.config_id) {
    RETURN_IF_ERROR(result.status) << "Submit GP DMA Disabling failed. affected frame: " << number;
    batch.dma_disable_id = result.transaction_id;
    return OkStatus();
  }

  LOG(WARNING) << "IPP(" << index
               << ") Submit GP DMA Disabling but SOF has already happened. affected frame: " << number;
  TransactionBuilder immediate = make_transaction();
  immediate.SetEmitSuccessEventId(kImmediateGpDmaDisable.Success(index));
  immediate.SetEmitErrorEventId(kImmediateGpDmaDisable.Error(index));
  RETURN_IF_ERROR(immediate.Submit(&core_.client()).status)
      << "Submit immediately GP DMA Disabling failed. affected frame: " << number;
  return OkStatus();
}

StatusOr<int64_t> IppPyramidQueue::SubmitMotionRead(bool exact, int64_t& number) {
  TransactionBuilder transaction(&core_.client());
  transaction.Read(core_.index(), kGpGlobalMotionVector);
  core_.SetTrigger(transaction, kMotionVectorRead, number);
  transaction.SetTriggerEventId(FrameEndEvent(core_.index(), fro_));
  const TransactionSubmitResult result = Submit(transaction, core_.client(), exact);
  RETURN_IF_ERROR(result.status) << "GP done submit failed " << DescribeCounters(result);
  number = result.trigger_event_counter;
  return result.transaction_id;
}

void IppPyramidQueue::HandleAnswer(const QmisEvent& event, const TransactionResponse& response) {
  const int32_t index = core_.index();
  if (response.error_code == -ECANCELED) return;
  if (event.id == kMotionVectorRead.Success(index) || event.id == kMotionVectorRead.Error(index))
    return CompleteBatch(event, response);

  TnrAlignData replaced;  // outlives the lock
  const MutexLock lock(mutex_);
  for (auto& [read_id, batch] : pending_gps_) {
    if (batch.config_id != response.transaction_id) continue;
    if (event.id == kGpConfig.Success(index)) {
      replaced = std::exchange(configured_[event.counter % 2], batch.data);
    } else {
      batch.outcome = InternalErrorBuilder() << "GP config failed: " << response.error_code;
      block_ = IppBlockGp(index);  // it may have carried the fixed registers
    }
  }
}

void IppPyramidQueue::CompleteBatch(const QmisEvent& event, const TransactionResponse& response) {
  decltype(pending_gps_)::node_type entry;
  {
    const MutexLock lock(mutex_);
    entry = pending_gps_.extract(response.transaction_id);
  }
  if (entry.empty()) {  // it was cleared while its answer was on the way
    LOG(INFO) << "IPP(" << core_.index() << ") failed to find GP with transaction ID: " << response.transaction_id
              << ", counter: " << event.counter;
    return;
  }
  if (IppPendingGp& batch = entry.mapped(); !batch.signalled) {
    if (response.error_code != 0) {
      batch.outcome = UnknownErrorBuilder()
                      << "IPP got GP read error: " << response.error_code
                      << ", transaction ID: " << response.transaction_id << ", counter: " << event.counter;
    }
    const Status status = batch.outcome.ok() ? ReadMotionVector(response, *batch.data.align_stats) : batch.outcome;
    if (!status.ok())
      LOG(ERROR) << "IPP(" << core_.index() << ") handle GP failed: " << status << ", counter: " << event.counter;
    SignalTnrAlignData(batch.data, status);
  }
  entry = {};
  --num_pending_;
}

bool IppPyramidQueue::Cancel(std::optional<int64_t> transaction_id) const {
  return transaction_id && core_.client().TransactionCancel(*transaction_id).ok();
}

void IppPyramidQueue::DisableDmaNow() const {
  IoEntryBuilder io(&core_.client());
  for (const int64_t base : {int64_t{0}, kShadowOffset}) IppBlockGp(core_.index()).DisableDma(io.SetBaseOffset(base));
  if (const Status status = io.Submit().status(); !status.ok())
    LOG(ERROR) << "IPP(" << core_.index() << ") Submit immediately GP DMA Disabling failed: " << status;
}

void IppPyramidQueue::Flush() {
  std::vector<TnrAlignData> cancelled;
  size_t num_removed = 0;
  {
    const MutexLock lock(mutex_);
    for (auto next = pending_gps_.begin(); next != pending_gps_.end();) {
      const auto entry = next++;
      auto& [read_id, batch] = *entry;
      if (!std::exchange(batch.signalled, true)) cancelled.push_back(batch.data);
      if (!Cancel(batch.config_id) || !Cancel(read_id)) continue;
      Cancel(batch.dma_disable_id);
      block_ = IppBlockGp(core_.index());  // it may have carried the fixed registers
      pending_gps_.erase(entry);
      ++num_removed;
    }
    if (!pending_gps_.empty())
      LOG(INFO) << "IPP(" << core_.index() << ") flush, count of remaining GP: " << pending_gps_.size();
  }
  const Status status = CancelledError(fmt::format("IPP({}) cancelled GP when flushing", core_.index()));
  for (const TnrAlignData& data : cancelled) SignalTnrAlignData(data, status);
  num_pending_ -= num_removed;
}

bool IppPyramidQueue::AreAllFlushed() const {
  const MutexLock lock(mutex_);
  return std::ranges::all_of(pending_gps_, [](const auto& entry) { return entry.second.signalled; });
}

void IppPyramidQueue::ClearGpData(std::string_view reason) {
  std::map<int64_t, IppPendingGp> cleared;
  std::array<TnrAlignData, 2> configured;
  {
    const MutexLock lock(mutex_);
    cleared.swap(pending_gps_);
    configured.swap(configured_);
    for (const auto& [read_id, batch] : cleared) {
      for (const std::optional<int64_t> id : {batch.config_id, std::optional(read_id), batch.dma_disable_id})
        Cancel(id);
    }
    if (cleared.empty()) return;
    DisableDmaNow();
    block_ = IppBlockGp(core_.index());
  }
  const Status status = CancelledError(fmt::format("IPP({}) cancelled GP when {}", core_.index(), reason));
  LOG(INFO) << "IPP(" << core_.index() << ") clearing up " << cleared.size() << " GP batches when " << reason;
  for (const auto& [read_id, batch] : cleared) {
    if (!batch.signalled) SignalTnrAlignData(batch.data, status);
  }
  num_pending_ -= cleared.size();
}

}  // namespace rezaz
