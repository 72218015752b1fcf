#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "platform/thread/mutex.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/util/source_location.h"

namespace z3a_coordinator {

// The link to the 3A debug GUI, which watches values and may override them.
class CommunicationManager {
 public:
  enum class Property : uint32_t {
    kInputImage = 1,
    kInjectedOutputImage = 2,
    kMessage = 4,
  };

  enum class DataType : uint32_t {
    kDouble = 1,
    kFloat = 2,
    kMessage = 9,
  };

  static CommunicationManager* GetSharedInstance();  // null: no GUI

  virtual ~CommunicationManager() = default;
  virtual std::vector<uint8_t> FetchOverride(uint64_t key, int64_t frame_number) = 0;  // empty: none
  virtual bool IsKeyRequested(uint64_t key) = 0;
  virtual void Publish(rezaz::SourceLocation location, Property property, std::string_view name, uint64_t key_hash,
                       DataType type, std::span<const uint8_t> data, int64_t frame_number, int64_t offset) = 0;
  virtual bool IsActive() = 0;

  virtual void PublishImage(rezaz::SourceLocation location, Property property, std::string_view label,
                            uint64_t key_hash, const rezaz::Image& image, int64_t frame_number, uint32_t camera_id) = 0;
  virtual void CheckAndNotifyIdChange(uint32_t camera_id) = 0;

  // Publishes `size` bytes at `values`.
  void SendToNetworkImpl(rezaz::SourceLocation location, Property property, std::string_view name, uint64_t key_hash,
                         size_t size, int64_t frame_number, DataType type, const void* values);
  bool HasClients() const;  // enabled flag, or client count of at least 1

 protected:
  // For the link that implements this.
  void SetEnabled(bool enabled) {
    const platform::MutexLock lock(mutex_);
    enabled_ = enabled;
  }
  void SetClientCount(int32_t count) { client_count_ = count; }

 private:
  mutable platform::Mutex mutex_;
  bool enabled_ ABSL_GUARDED_BY(mutex_) = false;
  std::atomic<int32_t> client_count_{0};
};

// The hash by which the GUI knows a key.
uint64_t HashKey(std::string_view key);

}  // namespace z3a_coordinator
