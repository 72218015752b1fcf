// One value for each exposure of a frame, for sensor modes that expose more than once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/sensor/exposure_mode.h"

namespace rezaz {

// The values, shortest exposure first. Asking for an exposure that the set does not have is fatal. To send them through
// a graph, see ExposureSet.
template <typename T>
class ExposureSetBase {
 public:
  struct NamedExposure {
    std::string_view name;  // "default", or "short", "medium" and "long"
    uint32_t exposure_type;
    const T* exposure;
  };

  // Without exposures.
  ExposureSetBase() = default;

  // With a default value for each exposure of the mode.
  explicit ExposureSetBase(rezaz_api::ExposureMode mode) : mode_(mode), exposures_(GetExposureCount(mode)) {}

  ExposureSetBase(rezaz_api::ExposureMode mode, absl::InlinedVector<T, 2> exposures)
      : mode_(mode), exposures_(std::move(exposures)) {}

  rezaz_api::ExposureMode GetMode() const { return mode_; }
  size_t size() const { return exposures_.size(); }
  bool empty() const { return exposures_.empty(); }
  auto begin() const { return exposures_.begin(); }
  auto end() const { return exposures_.end(); }

  const T& GetPrimaryExposure() const { return GetFirstExposure(); }
  const T& GetFirstExposure() const { return Get(0, /*required=*/1); }
  const T& GetMiddleExposure() const { return Get(1, /*required=*/3); }
  const T& GetLastExposure() const { return Get(size() - 1, /*required=*/2); }

  T& GetPrimaryExposure() { return GetFirstExposure(); }
  T& GetFirstExposure() { return const_cast<T&>(std::as_const(*this).GetFirstExposure()); }
  T& GetMiddleExposure() { return const_cast<T&>(std::as_const(*this).GetMiddleExposure()); }
  T& GetLastExposure() { return const_cast<T&>(std::as_const(*this).GetLastExposure()); }
  void SetMiddleExposure(T value) { GetMiddleExposure() = std::move(value); }
  void SetLastExposure(T value) { GetLastExposure() = std::move(value); }

  // The exposures as dumps label them, in their order: a medium one comes last.
  absl::InlinedVector<NamedExposure, 2> GetNamedExposures() const;

 private:
  const T& Get(size_t index, size_t required) const {
    if (size() < required) {
      LOG(FATAL) << "Check failed: exposures_.size() >= " << required << " (exposures_.size()=" << size() << ", "
                 << required << "=" << required << ") ";
    }
    return exposures_[index];
  }

  rezaz_api::ExposureMode mode_ = rezaz_api::ExposureMode::kSingleExposure;
  absl::InlinedVector<T, 2> exposures_;
};

template <typename T>
auto ExposureSetBase<T>::GetNamedExposures() const -> absl::InlinedVector<NamedExposure, 2> {
  constexpr uint32_t kShort = 0;
  constexpr uint32_t kMedium = 1;
  constexpr uint32_t kLong = 2;
  if (mode_ == rezaz_api::ExposureMode::kSingleExposure) return {{"default", kShort, &GetFirstExposure()}};
  absl::InlinedVector<NamedExposure, 2> named = {{"short", kShort, &GetFirstExposure()},
                                                 {"long", kLong, &GetLastExposure()}};
  if (mode_ == rezaz_api::ExposureMode::kTripleExposure) named.push_back({"medium", kMedium, &GetMiddleExposure()});
  return named;
}

}  // namespace rezaz
