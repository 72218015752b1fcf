// Multiplies the factors of all boost rules of the process into one, caps it, and logs each change with its reasons.
// Thread-safe.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/dynamic_boost/dynamic_boost_instance.h"

namespace rezaz {

class DynamicBoostManager {
 public:
  static constexpr int64_t kRefused = -1;

  static DynamicBoostManager& GetInstance();

  DynamicBoostManager();

  // The rule's identifier. Only reprocessing and the image-processing service may have several rules: a second one for
  // another reason gives kRefused and stays with the caller.
  int64_t AddRule(std::unique_ptr<DynamicBoostRule>&& rule, bool mandatory_cooldown);
  Status DeleteRule(int64_t id);

  // The factor that is in force from now on. A rule that fails is left out.
  StatusOr<float> ApplyRules(const BoostInput& input);

 private:
  const float maximum_boost_factor_;

  Mutex mutex_;
  float boost_factor_ ABSL_GUARDED_BY(mutex_) = 1;
  int64_t next_id_ ABSL_GUARDED_BY(mutex_) = 0;
  std::map<int64_t, DynamicBoostInstance> instances_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
