#include "platform/android/services/eco.h"

namespace aidl::android::media::eco {
namespace {

template <typename T>
bool Find(const auto& values, const std::string& key, T* value) {
  const auto found = values.find(key);
  if (found == values.end() || !std::holds_alternative<T>(found->second)) return false;
  *value = std::get<T>(found->second);
  return true;
}

}  // namespace

void ECOData::setString(const std::string& key, const std::string& value) { values_[key] = value; }
void ECOData::setInt8(const std::string& key, int8_t value) { values_[key] = value; }
void ECOData::setInt32(const std::string& key, int32_t value) { values_[key] = value; }
void ECOData::setInt64(const std::string& key, int64_t value) { values_[key] = value; }
void ECOData::setFloat(const std::string& key, float value) { values_[key] = value; }

bool ECOData::findString(const std::string& key, std::string* value) const { return Find(values_, key, value); }
bool ECOData::findInt8(const std::string& key, int8_t* value) const { return Find(values_, key, value); }
bool ECOData::findInt32(const std::string& key, int32_t* value) const { return Find(values_, key, value); }
bool ECOData::findInt64(const std::string& key, int64_t* value) const { return Find(values_, key, value); }
bool ECOData::findFloat(const std::string& key, float* value) const { return Find(values_, key, value); }

}  // namespace aidl::android::media::eco
