#include "rezaz/products/bench/reprocessing/bench_reprocessing_data.h"

#include <cstddef>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/feature_dump_metadata.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz::bench {
namespace {

// The application has a frame's result before the frame is saved, and may send it back at once.
constexpr Duration kLongestSave = Milliseconds(20);

// What a record holds must not come from the pools that the stream needs.

// A grid or a curve with memory of its own.
template <typename Base>
class Copy final : public Base {
 public:
  explicit Copy(const Base& source) : Base(source.GetDesc()) {
    const auto* const data = static_cast<const std::byte*>(source.GetData());
    if (data != nullptr) data_.assign(data, data + source.GetDesc().GetBufferSize());
  }

  void* GetData() override { return data_.empty() ? nullptr : data_.data(); }
  const void* GetData() const override { return data_.empty() ? nullptr : data_.data(); }

 private:
  std::vector<std::byte> data_;
};

std::shared_ptr<LocalToneMappingDataV1> CopyOf(const std::shared_ptr<const LocalToneMappingDataV1>& source) {
  using Data = LocalToneMappingDataV1;
  if (source == nullptr) return nullptr;
  const Data& data = *source;
  auto copy = std::make_shared<Data>(std::make_shared<Copy<Data::Grid>>(data.grid()),
                                     std::make_shared<Copy<Data::Curve>>(data.guide_curve()),
                                     std::make_shared<Copy<Data::Curve>>(data.post_global_tone_curve()));
  copy->SetScaledDownDezoriEnabled(data.IsScaledDownDezoriEnabled());
  return copy;
}

// The records alone, without the images and buffers.
std::shared_ptr<CamDataDump> CopyOf(const std::shared_ptr<CamDataDump>& dump) {
  if (dump == nullptr) return nullptr;
  auto copy = std::make_shared<CamDataDump>();
  copy->tuning_records = dump->tuning_records;
  copy->metadata = dump->metadata;
  copy->metadata_fence = dump->metadata_fence;
  copy->register_dumps = dump->register_dumps;
  for (NamedTuningRecord& record : copy->tuning_records) {
    if (record.name != LtmControllerOutputMetadata::kName) continue;
    auto output = std::make_shared<LtmControllerOutputMetadata>();
    output->data = CopyOf(static_cast<const LtmControllerOutputMetadata&>(*record.data).data);
    record.data = std::move(output);
  }
  return copy;
}

class Store : public ReprocessingDataStore {
 public:
  explicit Store(bool debug_log) : debug_log_(debug_log) {}

  void SetReprocessingCrop(Deferrable<NormalizedCrop>* crop) override {
    const MutexLock lock(mutex_);
    crop_ = crop;
  }
  Deferrable<NormalizedCrop>* GetReprocessingCrop() override {
    const MutexLock lock(mutex_);
    return crop_;
  }

  Status Save(int64_t sensor_timestamp, ReprocessingData&& data, int32_t raw_fd) override {
    data.local_tone_mapping = CopyOf(data.local_tone_mapping);
    for (auto* const dump : {&data.cam_data_dump_sensor, &data.cam_data_dump_awb, &data.cam_data_dump_davad,
                             &data.cam_data_dump_local_tone_mapping}) {
      *dump = CopyOf(*dump);
    }
    if (debug_log_) LOG(INFO) << "Saved the frame of " << sensor_timestamp << " with raw buffer " << raw_fd;
    std::map<int64_t, ReprocessingData>::node_type oldest;  // released after the lock
    const MutexLock lock(mutex_);
    records_.insert_or_assign(sensor_timestamp, std::move(data));
    if (records_.size() > BenchReprocessingData::kMaxRecords) oldest = records_.extract(records_.begin());
    saved_.SignalAll();
    return OkStatus();
  }

  StatusOr<ReprocessingData> Fetch(int64_t sensor_timestamp) override {
    MutexLock lock(mutex_);
    saved_.WaitFor(mutex_, Stretched(kLongestSave), [&] {
      mutex_.AssertHeld();
      return !records_.empty() && records_.rbegin()->first >= sensor_timestamp;
    });
    const auto record = records_.find(sensor_timestamp);
    if (record != records_.end()) return record->second;
    return NotFoundErrorBuilder() << "No frame of " << sensor_timestamp << " among the latest " << records_.size();
  }

 private:
  const bool debug_log_;
  Mutex mutex_;
  CondVar saved_;
  Deferrable<NormalizedCrop>* crop_ ABSL_GUARDED_BY(mutex_) = nullptr;
  std::map<int64_t, ReprocessingData> records_ ABSL_GUARDED_BY(mutex_);  // by timestamp, so the oldest is the first
};

}  // namespace

std::shared_ptr<ReprocessingDataStore> BenchReprocessingData::GetStore(const CameraId& camera, bool debug_log) {
  const MutexLock lock(mutex_);
  std::shared_ptr<ReprocessingDataStore>& store = stores_[camera];
  if (store == nullptr) store = std::make_shared<Store>(debug_log);
  return store;
}

}  // namespace rezaz::bench
