// The system-level cache, in whose partitions blocks keep intermediate images instead of in memory. Thread-safe.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <ostream>
#include <string>
#include <string_view>

#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

class SlcDriver;

// Keeps the system-level cache powered, and shares its named partitions among those who hold the context.
class SlcContext {
 public:
  SlcContext(SlcDriver& driver, std::string name);  // by the driver
  ~SlcContext();

  // A named context keeps named partitions, and gives the same one again whatever the size.
  StatusOr<std::shared_ptr<CachePartition>> AllocateBuffer(uint64_t size, std::string_view name,
                                                           bool large_ways = false);

 private:
  friend class SlcDriver;

  SlcDriver& driver_;
  const std::string name_;
  Mutex mutex_;  // taken after the driver's
  std::map<std::string, std::shared_ptr<CachePartition>, std::less<>> buffers_ ABSL_GUARDED_BY(mutex_);
};

class SlcDriver {
 public:
  explicit SlcDriver(std::unique_ptr<QmisClient> client);
  virtual ~SlcDriver();  // outlives its contexts
  virtual std::string GetName() const { return "SlcDriver"; }
  StatusOr<std::shared_ptr<SlcContext>> AcquireContext(std::string_view name);  // empty: one of your own
  std::ostream& DumpState(std::ostream& out) const;  // never waits: what is locked is left out

 private:
  friend class SlcContext;
  void ReleaseContext(const SlcContext& context);

  const std::unique_ptr<QmisClient> io_;
  mutable Mutex mutex_;
  struct NamedContext {
    std::weak_ptr<SlcContext> shared;
    SlcContext* context = nullptr;  // valid while it stands here, also when its last holder has let go
  };
  std::map<std::string, NamedContext, std::less<>> contexts_ ABSL_GUARDED_BY(mutex_);
  int context_count_ ABSL_GUARDED_BY(mutex_) = 0;  // unnamed ones too
};

}  // namespace rezaz
