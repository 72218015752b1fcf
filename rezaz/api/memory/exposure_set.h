// The exposures of a frame as a payload: one value for each, and a fence for all of them.
#pragma once

#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/exposure_set_base.h"
#include "rezaz/api/thread/fence.h"

namespace rezaz {

class Image;

// A complete set of exposures on its way through a graph, done when all of them are:
//   ExposureSetBase<std::shared_ptr<DrcStats>> stats(mode);
//   stats.GetFirstExposure() = ...;
//   port.SendPayload(frame_number, ExposureSet(std::move(stats)));
// The fence of an exposure is `GetFence()` of the object that it points to; exposures that are null or have none are
// done. Copies share objects and fence.
template <typename T>
class ExposureSet {
 public:
  // Exposures to be filled in through set(), which then goes to the other constructor.
  explicit ExposureSet(rezaz_api::ExposureMode mode, std::unique_ptr<Fence> fence = nullptr)
      : set_(mode), fence_(std::move(fence)) {}

  // Fatal unless there is one exposure for each of the mode. Several get a fence made of theirs, unless one is given.
  explicit ExposureSet(ExposureSetBase<T> exposures, std::shared_ptr<Fence> fence = nullptr)
      : set_(std::move(exposures)), fence_(std::move(fence)) {
    CHECK(!set_.empty());
    CHECK_EQ(GetExposureCount(GetMode()), size());
    if (fence_ == nullptr && !IsSingleExposure()) fence_ = MergeExposureFences();
  }

  rezaz_api::ExposureMode GetMode() const { return set_.GetMode(); }
  size_t size() const { return set_.size(); }
  const T& GetPrimaryExposure() const { return set_.GetPrimaryExposure(); }
  const T& GetFirstExposure() const { return set_.GetFirstExposure(); }
  const T& GetMiddleExposure() const { return set_.GetMiddleExposure(); }
  const T& GetLastExposure() const { return set_.GetLastExposure(); }
  const ExposureSetBase<T>& set() const { return set_; }
  ExposureSetBase<T>& set() { return set_; }
  const std::shared_ptr<Fence>& fence() const { return fence_; }  // may be null

  // fence(), or else that of a single exposure. Null: done.
  Fence* GetFence() const {
    return fence_ == nullptr && IsSingleExposure() ? FenceOf(GetPrimaryExposure()) : fence_.get();
  }

 private:
  static constexpr bool HasFencedExposures() {
    if constexpr (requires { typename T::element_type; }) {
      static_assert(sizeof(typename T::element_type) > 0, "the class of the exposures must be defined here");
      return requires(const T& exposure) { exposure->GetFence(); };
    }
    return false;
  }

  static Fence* FenceOf([[maybe_unused]] const T& exposure) {
    if constexpr (HasFencedExposures()) return exposure != nullptr ? exposure->GetFence() : nullptr;
    return nullptr;
  }

  bool IsSingleExposure() const { return GetMode() == rezaz_api::ExposureMode::kSingleExposure; }

  std::shared_ptr<Fence> MergeExposureFences() const {
    std::vector<std::shared_ptr<FencedObject>> fences;
    if constexpr (HasFencedExposures()) {
      for (const T& exposure : set_) {
        if (Fence* const fence = FenceOf(exposure)) fences.emplace_back(exposure, fence);
      }
    }
    return fences.empty() ? nullptr : MergeFences(std::move(fences));
  }

  ExposureSetBase<T> set_;
  std::shared_ptr<Fence> fence_;
};

using ImageSet = ExposureSet<std::shared_ptr<Image>>;

// Raw images as the sensor and the front end hand them on. Its ports have the pattern of an ImageSet; readers name the
// type that was sent.
class RawImageSet : public ImageSet {
 public:
  using ImageSet::ImageSet;
};

}  // namespace rezaz
