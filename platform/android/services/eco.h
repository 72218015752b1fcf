// The service through which a video encoder tells the camera how it fares. Its instance is "media.ecoservice".
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "platform/android/binder.h"

namespace aidl::android::media::eco {

// Typed values by key. Asking for another type than the one that was set finds nothing.
class ECOData {
 public:
  ECOData() = default;
  ECOData(int32_t dataType, int64_t timestamp) : dataType_(dataType), timestamp_(timestamp) {}
  int32_t getDataType() const { return dataType_; }
  int64_t getDataTimestamp() const { return timestamp_; }
  void setString(const std::string& key, const std::string& value);
  void setInt8(const std::string& key, int8_t value);
  void setInt32(const std::string& key, int32_t value);
  void setInt64(const std::string& key, int64_t value);
  void setFloat(const std::string& key, float value);
  bool findString(const std::string& key, std::string* value) const;  // false leaves *value as it was
  bool findInt8(const std::string& key, int8_t* value) const;
  bool findInt32(const std::string& key, int32_t* value) const;
  bool findInt64(const std::string& key, int64_t* value) const;
  bool findFloat(const std::string& key, float* value) const;

 private:
  int32_t dataType_ = 0;
  int64_t timestamp_ = 0;
  std::map<std::string, std::variant<std::string, int8_t, int32_t, int64_t, float>> values_;
};

class IECOServiceInfoListener : public ndk::Interface<IECOServiceInfoListener> {
 public:
  static constexpr char descriptor[] = "android.media.eco.IECOServiceInfoListener";

  virtual ndk::ScopedAStatus getType(int32_t* type) = 0;
  virtual ndk::ScopedAStatus getName(std::string* name) = 0;
  virtual ndk::ScopedAStatus getECOSession(ndk::SpAIBinder* session) = 0;
  virtual ndk::ScopedAStatus onNewInfo(const ECOData& info) = 0;
};

class IECOSession : public ndk::Interface<IECOSession> {
 public:
  static constexpr char descriptor[] = "android.media.eco.IECOSession";

  virtual ndk::ScopedAStatus addInfoListener(const std::shared_ptr<IECOServiceInfoListener>& listener,
                                             const ECOData& config, bool* added) = 0;
  virtual ndk::ScopedAStatus removeInfoListener(const std::shared_ptr<IECOServiceInfoListener>& listener,
                                                bool* removed) = 0;
  virtual ndk::ScopedAStatus getWidth(int32_t* width) = 0;
  virtual ndk::ScopedAStatus getHeight(int32_t* height) = 0;
  virtual ndk::ScopedAStatus getNumOfProviders(int32_t* count) = 0;
};

class IECOService : public ndk::Interface<IECOService> {
 public:
  static constexpr char descriptor[] = "android.media.eco.IECOService";

  virtual ndk::ScopedAStatus getSessions(std::vector<ndk::SpAIBinder>* sessions) = 0;
};

using BnECOServiceInfoListener = IECOServiceInfoListener;
using BnECOSession = IECOSession;
using BnECOService = IECOService;

}  // namespace aidl::android::media::eco
