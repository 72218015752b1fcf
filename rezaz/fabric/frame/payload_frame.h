// The frames that carry payloads. There is no list of payload types: a class becomes one by being sent, by value
// (InlinePayloadFrame) or by std::shared_ptr (SharedPayloadFrame). Give two kinds of data two classes, or their ports
// can be connected by mistake.
#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>
#include <variant>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/fabric/frame/frame.h"
#include "rezaz/fabric/frame/multicam_routable_frame.h"

namespace rezaz {

class SharedMetadataSource;
template <typename T>
class DropPayloadFrame;

// The frames of one payload type T. They wait for what its `GetFence() const` returns, or for its member `fence`, if it
// has either; they are metadata when it derives from MetadataSource.
template <typename T>
class PayloadFrame : public Frame {
  static_assert(sizeof(T) > 0 && std::is_class_v<T> && !std::is_const_v<T>, "a number needs a struct that names it");

 public:
  static PayloadTypeId payload_type_id() { return TypeIdOf<T>(); }

  // Null for a frame without payload.
  virtual const void* GetPayloadPointer() const = 0;

  Fence* GetPayloadFence() const override {
    if constexpr (requires(const T& payload) { payload.GetFence(); }) {
      const T* const payload = static_cast<const T*>(GetPayloadPointer());
      return payload != nullptr ? payload->GetFence() : nullptr;
    } else if constexpr (requires(const T& payload) { payload.fence.GetFence(); }) {
      const T* const payload = static_cast<const T*>(GetPayloadPointer());
      return payload != nullptr ? payload->fence.GetFence() : nullptr;
    } else {
      return nullptr;
    }
  }

  const FrameType* GetFrameType() const override {
    if constexpr (kHoldsImages) {
      if (image_frame_type_.has_value()) return &*image_frame_type_;
    }
    static const FrameType kFrameType(FrameType::PayloadData{payload_type_id()});
    return &kFrameType;
  }

  const void* GetPayloadBase() const override { return GetPayloadPointer(); }
  PayloadTypeId GetPayloadTypeId() const override { return payload_type_id(); }

  std::shared_ptr<Frame> MakeDropFrame(std::optional<int64_t> frame_number = std::nullopt) override {
    const int64_t number = frame_number.value_or(GetAbsoluteFrameNumber());
    const StatusOr<const MulticamRoutingInfo*> routing_info = GetMulticamRoutingInfo();
    if (!routing_info.ok()) return std::make_shared<DropPayloadFrame<T>>(GetTimeDomain(), number);
    return std::make_shared<MulticamRoutableFrame<DropPayloadFrame<T>>>(**routing_info, GetTimeDomain(), number);
  }

  StatusOr<std::shared_ptr<const CameraMetadata>> AsMetadata() const override {
    const StatusOr<const MetadataSource*> source = AsMetadataSource<T>();
    if (!source.ok()) return source.status();
    return (*source)->GetMetadata();
  }

  StatusOr<absl::flat_hash_set<uint32_t>> GetMetadataTags() const override {
    const StatusOr<const MetadataSource*> source = AsMetadataSource<T>();
    if (!source.ok()) return source.status();
    return (*source)->GetMetadataTags();
  }

 protected:
  PayloadFrame(FrameStamp stamp, bool is_frame_drop) : Frame(std::move(stamp), is_frame_drop) {}

  // Frames of images tell more of themselves than their payload type.
  PayloadFrame(FrameStamp stamp, bool is_frame_drop, const T* payload) : Frame(std::move(stamp), is_frame_drop) {
    if constexpr (std::same_as<T, Image>) {
      image_frame_type_.emplace(FrameType::ForImage(payload));
    } else if constexpr (kHoldsImages) {
      if (payload != nullptr) image_frame_type_.emplace(FrameType::ForImageSet(*payload));
    }
  }

 private:
  static constexpr bool kHoldsImages = std::same_as<T, Image> || std::derived_from<T, ImageSet>;

  [[no_unique_address]] std::conditional_t<kHoldsImages, std::optional<FrameType>, std::monostate> image_frame_type_;
};

// Says that there is no T for a frame number.
template <typename T>
class DropPayloadFrame : public PayloadFrame<T> {
 public:
  DropPayloadFrame(std::shared_ptr<TimeDomain> time_domain, int64_t frame_number)
      : PayloadFrame<T>({std::move(time_domain), frame_number, frame_number}, /*is_frame_drop=*/true) {}

  PayloadStorageKind GetStorageKind() const override { return PayloadStorageKind::kNone; }
  const void* GetPayloadPointer() const override { return nullptr; }

  std::shared_ptr<Frame> CloneWithMulticamState(const std::optional<Frame::MulticamState>& state,
                                                std::optional<MulticamRole> multicam_role,
                                                const std::optional<FrameStamp>& new_stamp, bool flag) const override {
    return MulticamRoutableFrame<DropPayloadFrame>::Clone(*this, state, multicam_role, new_stamp, flag);
  }

  std::shared_ptr<Frame> CloneToTimeDomain(const FrameStamp& stamp) const override {
    return std::make_shared<DropPayloadFrame>(stamp.time_domain, stamp.absolute_frame_number);
  }
};

// Holds its payload, in the same allocation as itself. Clones get a copy.
template <typename T>
class InlinePayloadFrame : public PayloadFrame<T> {
  static_assert(std::is_copy_constructible_v<T>, "send a payload that cannot be copied by std::shared_ptr");

 public:
  InlinePayloadFrame(std::shared_ptr<TimeDomain> time_domain, bool is_frame_drop, int64_t absolute_frame_number,
                     int64_t original_frame_number, T payload)
      : PayloadFrame<T>({std::move(time_domain), absolute_frame_number, original_frame_number}, is_frame_drop,
                        &payload),
        payload_(std::move(payload)) {}

  PayloadStorageKind GetStorageKind() const override { return PayloadStorageKind::kInline; }
  const void* GetPayloadPointer() const override { return &payload_; }

  std::shared_ptr<Frame> CloneWithMulticamState(const std::optional<Frame::MulticamState>& state,
                                                std::optional<MulticamRole> multicam_role,
                                                const std::optional<FrameStamp>& new_stamp, bool flag) const override {
    return MulticamRoutableFrame<InlinePayloadFrame>::Clone(*this, state, multicam_role, new_stamp, flag);
  }

  std::shared_ptr<Frame> CloneToTimeDomain(const FrameStamp& stamp) const override {
    auto clone = std::make_shared<InlinePayloadFrame>(*this);
    clone->stamp_ = stamp;
    return clone;
  }

 private:
  T payload_;
};

// Shares its payload with the producer and with its clones.
template <typename T>
class SharedPayloadFrame : public PayloadFrame<T> {
 public:
  // Fatal: a null payload in a frame that is no drop.
  SharedPayloadFrame(std::shared_ptr<TimeDomain> time_domain, bool is_frame_drop, int64_t absolute_frame_number,
                     int64_t original_frame_number, std::shared_ptr<T> payload)
      : PayloadFrame<T>({std::move(time_domain), absolute_frame_number, original_frame_number}, is_frame_drop,
                        payload.get()),
        payload_(std::move(payload)) {
    if (payload_ != nullptr || is_frame_drop) return;
    LOG(FATAL) << (std::same_as<T, Image> ? "Check failed: image_ != nullptr || is_frame_drop "
                                            "image cannot be nullptr unless is_frame_drop is true"
                                          : "Check failed: payload_ != nullptr || is_frame_drop "
                                            "payload cannot be nullptr unless is_frame_drop is true");
  }

  const std::shared_ptr<T>& payload() const { return payload_; }
  PayloadStorageKind GetStorageKind() const override { return PayloadStorageKind::kShared; }
  const void* GetPayloadPointer() const override { return payload_.get(); }

  std::shared_ptr<Frame> CloneWithMulticamState(const std::optional<Frame::MulticamState>& state,
                                                std::optional<MulticamRole> multicam_role,
                                                const std::optional<FrameStamp>& new_stamp, bool flag) const override {
    return MulticamRoutableFrame<SharedPayloadFrame>::Clone(*this, state, multicam_role, new_stamp, flag);
  }

  std::shared_ptr<Frame> CloneToTimeDomain(const FrameStamp& stamp) const override {
    auto clone = std::make_shared<SharedPayloadFrame>(*this);
    clone->stamp_ = stamp;
    return clone;
  }

 private:
  std::shared_ptr<T> payload_;
};

// Result metadata of a frame.
using Metadata = SharedMetadataSource;

// The type of the drops that a connector makes for positions that no producer fills.
struct PlaceholderPayload {};

// A flag for one frame: ready, enabled, processed or updated.
struct ReadySignal {
  bool value = false;
};

}  // namespace rezaz
