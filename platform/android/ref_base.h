// Intrusive reference counting, as the platform's graphics buffers and HIDL objects use it.
#pragma once

#include <atomic>
#include <cstddef>
#include <utility>

namespace android {

// Base of objects that `sp` shares. An object that hands out references to itself does so in
// `onFirstRef`, never in its constructor, where the first reference to go would delete it.
class RefBase {
 public:
  RefBase(const RefBase&) = delete;
  RefBase& operator=(const RefBase&) = delete;

  // `id` names the holder, for debuggers only. The last `decStrong` deletes the object.
  void incStrong(const void* id) const;
  void decStrong(const void* id) const;

 protected:
  RefBase() = default;
  virtual ~RefBase() = default;

  // Runs once, while the first reference is held.
  virtual void onFirstRef() {}

 private:
  mutable std::atomic<int> strong_{0};
};

// One strong reference to a `RefBase`, or null.
template <typename T>
class sp {
 public:
  template <typename... Args>
  static sp make(Args&&... args) {
    return sp(new T(std::forward<Args>(args)...));
  }

  sp() = default;
  sp(std::nullptr_t) {}
  sp(T* object) : object_(object) {
    if (object_ != nullptr) object_->incStrong(this);
  }
  sp(const sp& other) : sp(other.object_) {}
  sp(sp&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <typename U>
  sp(const sp<U>& other) : sp(other.get()) {}
  ~sp() { clear(); }

  sp& operator=(sp other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  void clear() {
    if (T* object = std::exchange(object_, nullptr)) object->decStrong(this);
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  friend bool operator==(const sp& a, const sp& b) { return a.object_ == b.object_; }

 private:
  T* object_ = nullptr;
};

}  // namespace android
