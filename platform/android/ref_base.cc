#include "platform/android/ref_base.h"

namespace android {

void RefBase::incStrong(const void* /*id*/) const {
  if (strong_.fetch_add(1, std::memory_order_relaxed) == 0) {
    const_cast<RefBase*>(this)->onFirstRef();
  }
}

void RefBase::decStrong(const void* /*id*/) const {
  if (strong_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
}

}  // namespace android
