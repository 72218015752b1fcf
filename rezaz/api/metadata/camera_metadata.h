// The interface behind which request settings, results and characteristics travel through the whole program.
//
//   const float zoom = settings.GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO).value_or(1);
//   const auto crop = settings.GetEntryData<int32_t>(ANDROID_SCALER_CROP_REGION);  // another type does not compile
//   for (const auto& [tag, entry] : settings) ...
//
// Metadata that frames share is a std::shared_ptr<const CameraMetadata>; whoever changes it copies it first.
// The typed writers are in rezaz/metadata/camera_metadata_utils.h.

#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>

#include "absl/container/flat_hash_set.h"
#include "platform/android/metadata/camera_metadata.h"
#include "rezaz/api/metadata/tag.h"

namespace rezaz {

enum class InsertOrUpdateResult { kInserted = 0, kUpdated = 1 };

// The values of an entry where somebody else keeps them. Fits two registers.
struct RawValues {
  // `values` is a contiguous range of one of the platform's types.
  template <typename Values>
  static RawValues Of(const Values& values) {
    return {values.data(), static_cast<uint32_t>(values.size()), kMetadataTypeOf<typename Values::value_type>};
  }

  size_t size_in_bytes() const { return type == kNoMetadataType ? 0 : count * camera_metadata_type_size[type]; }

  const void* data = nullptr;
  uint32_t count = 0;
  int type = kNoMetadataType;
};

class MetadataIterator;

namespace metadata_internal {
[[noreturn]] void FailOnNullData(size_t count);
[[noreturn]] void FailOnIndexPastEnd(size_t index, size_t count);
}  // namespace metadata_internal

class CameraMetadata {
 public:
  static constexpr size_t kMaxInlineBytes = 24;

  // The values of one entry: immutable, cheap to copy, a contiguous range. A few values lie in the object itself, so
  // data() does not survive it.
  template <typename T>
  class Entry {
   public:
    using value_type = T;
    using const_iterator = const T*;
    static constexpr size_t kMaxInlineCount = kMaxInlineBytes / sizeof(T);

    Entry() = default;

    // More than kMaxInlineCount values stay where they are when `owner` keeps them alive, and are copied otherwise.
    // Null data with a count is fatal.
    Entry(size_t count, const T* data, std::shared_ptr<const void> owner = nullptr);

    Entry(const Entry& other) = default;
    Entry(Entry&& other) noexcept { *this = std::move(other); }
    Entry& operator=(const Entry& other) = default;
    Entry& operator=(Entry&& other) noexcept;  // leaves `other` empty

    size_t size() const { return count_; }
    bool empty() const { return count_ == 0; }
    const T* data() const { return count_ > kMaxInlineCount ? shared_.get() : inline_; }
    const T* begin() const { return data(); }
    const T* end() const { return data() + count_; }

    // Fatal past the end: test the size of what an application sent.
    const T& operator[](size_t index) const {
      if (index >= count_) metadata_internal::FailOnIndexPastEnd(index, count_);
      return data()[index];
    }

    // Compares bytes, so that a NaN equals itself.
    bool operator==(const Entry& other) const {
      return count_ == other.count_ && std::memcmp(data(), other.data(), count_ * sizeof(T)) == 0;
    }

   private:
    friend class CameraMetadata;

    size_t count_ = 0;
    T inline_[kMaxInlineCount] = {};
    std::shared_ptr<const T> shared_;  // the values when they do not fit inline
  };

  // No entry, then the platform's types in the order of their numbers.
  using EntryVariant = std::variant<std::monostate, Entry<uint8_t>, Entry<int32_t>, Entry<float>, Entry<int64_t>,
                                    Entry<double>, Entry<camera_metadata_rational>>;

  struct TagEntry;

  enum ImplementationType : int { kNative = 0, kStandalone = 1, kAggregate = 2, kView = 3 };

  class ConstIterator {
   public:
    explicit ConstIterator(std::shared_ptr<MetadataIterator> position) : position_(std::move(position)) {}
    const TagEntry& operator*() const;
    ConstIterator& operator++();
    bool operator==(std::default_sentinel_t) const;

   private:
    std::shared_ptr<MetadataIterator> position_;
  };

  virtual ~CameraMetadata() = default;

  // Empty when the tag is absent or, if it is only known at run time, of another type.
  template <typename T>
  Entry<T> GetEntryData(Tag<T> tag) const;

  // The first value of the same.
  template <typename T>
  std::optional<T> GetFirst(Tag<T> tag) const {
    const Entry<T> values = GetEntryData(tag);
    return values.empty() ? std::nullopt : std::optional<T>(values[0]);
  }

  // std::monostate when the tag is absent.
  virtual EntryVariant GetEntry(uint32_t tag) const = 0;

  // The type declared for the tag, whatever the contents; kNoMetadataType for an unknown tag.
  virtual int GetTagType(uint32_t tag) const = 0;

  virtual bool Exists(uint32_t tag) const = 0;
  virtual size_t GetEntryCount() const = 0;
  virtual bool IsEmpty() const = 0;

  // The bytes of all values without padding. To size a platform buffer use GetRequiredDataCapacity.
  virtual size_t GetDataSize() const = 0;

  virtual void Clear() = 0;

  // Whether there was such an entry.
  virtual bool Erase(uint32_t tag) = 0;

  // An ImplementationType. Only a NativeCameraMetadata answers kNative.
  virtual int GetImplementationType() const = 0;

  // From now on a write is fatal.
  virtual void Finalize() = 0;

  virtual std::unique_ptr<MetadataIterator> Begin() const = 0;

  // At the end when the tag is absent.
  virtual std::unique_ptr<MetadataIterator> Find(uint32_t tag) const = 0;

  // `type` is the one that the caller vouches for, or kNoMetadataType for that of the entry. Fatal for an unknown tag
  // and when the type, the entry and the tag do not agree.
  virtual InsertOrUpdateResult InsertOrUpdate(uint32_t tag, const EntryVariant& entry, int type) = 0;

  // The same without the making of an entry, for the typed writers. `values` has a type.
  virtual InsertOrUpdateResult InsertOrUpdateRaw(uint32_t tag, RawValues values);

  // The short cut that GetEntryData tries first, since nearly all entries are small: copies the values of an entry of
  // that type which fit into kMaxInlineBytes and answers their number, or 0 when there is no such tag of that type.
  // kNotCopied sends the caller to GetEntry.
  static constexpr size_t kNotCopied = SIZE_MAX;
  virtual size_t CopyInlineValues(uint32_t tag, int type, void* values) const { return kNotCopied; }

  ConstIterator begin() const;
  std::default_sentinel_t end() const { return {}; }
};

struct CameraMetadata::TagEntry {
  uint32_t tag = kInvalidMetadataTag;
  EntryVariant entry;
};

// A position in a CameraMetadata, which must outlive it.
class MetadataIterator {
 public:
  virtual ~MetadataIterator() = default;
  virtual void Next() = 0;
  virtual bool Equals(const MetadataIterator& other) const = 0;
  virtual bool NotEquals(const MetadataIterator& other) const { return !Equals(other); }

  // Not at the end. The result is good until Next.
  virtual const CameraMetadata::TagEntry& Get() = 0;

  virtual bool AtEnd() const = 0;
};

// TYPE_BYTE to TYPE_RATIONAL; kNoMetadataType for no entry.
inline int GetEntryType(const CameraMetadata::EntryVariant& entry) { return static_cast<int>(entry.index()) - 1; }

// The number of values; 0 for no entry.
size_t GetEntryValueCount(const CameraMetadata::EntryVariant& entry);

// The bytes of the values without padding.
size_t GetEntryDataSize(const CameraMetadata::EntryVariant& entry);

absl::flat_hash_set<uint32_t> GetTagsFromMetadata(const CameraMetadata& metadata);

// "android.control.aeMode", "com.vorivu.rezaz.MulticamState" (registered or not), "unknown tag 0x12345678".
std::string MetadataTagToStringSafe(uint32_t tag);

// One line for each entry with its tag, type and count; from verbosity 1 on up to 16 values, from 2 on all.
std::string MetadataToString(const CameraMetadata& metadata, int verbosity = 1, int indent = 0);

// "ANDROID_TONEMAP_MODE_GAMMA_VALUE". Knows the tone-map, shading and hot-pixel modes and the AF mode and state.
std::string MetadataEnumToString(uint32_t tag, int32_t value);

template <typename T>
inline CameraMetadata::Entry<T> CameraMetadata::GetEntryData(Tag<T> tag) const {
  Entry<T> values;
  const size_t count = CopyInlineValues(tag, kMetadataTypeOf<T>, values.inline_);
  if (count != kNotCopied) [[likely]] {
    values.count_ = count;
  } else if (EntryVariant entry = GetEntry(tag); auto* found = std::get_if<Entry<T>>(&entry)) {
    values = std::move(*found);
  }
  return values;
}

template <typename T>
inline CameraMetadata::Entry<T>::Entry(size_t count, const T* data, std::shared_ptr<const void> owner) : count_(count) {
  if (data == nullptr && count != 0) metadata_internal::FailOnNullData(count);
  if (count == 1) {
    inline_[0] = data[0];  // most entries; spares the call that a copy of unknown length takes
  } else if (count <= kMaxInlineCount) {
    std::copy_n(data, count, inline_);
  } else if (owner != nullptr) {
    shared_ = std::shared_ptr<const T>(std::move(owner), data);
  } else {
    std::shared_ptr<T[]> copy = std::make_shared_for_overwrite<T[]>(count);
    std::copy_n(data, count, copy.get());
    shared_ = std::shared_ptr<const T>(copy, copy.get());
  }
}

template <typename T>
CameraMetadata::Entry<T>& CameraMetadata::Entry<T>::operator=(Entry&& other) noexcept {
  count_ = std::exchange(other.count_, 0);
  std::memmove(inline_, other.inline_, sizeof(inline_));
  shared_ = std::move(other.shared_);
  return *this;
}

}  // namespace rezaz
