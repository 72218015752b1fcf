#include "rezaz/murlane/mur_node_wrapper.h"

#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/time/time.h"

namespace rezaz {
namespace {

constexpr Duration kSlowRelease = Seconds(2);

bool MayRead(std::string_view property) {
  return property == "ro.hardware" || property.starts_with("ro.product.") ||
         property.starts_with("persist.vendor.camera.") || property.starts_with("vendor.camera.");
}

// Gives the system property, unless it is unset, to `set(count, values)` as a value of the type.
template <typename Setter>
Status ApplySystemProperty(const std::string& name, MetadataType type, Setter set) {
  const SystemProperties& properties = SystemProperties::GetInstance();
  const std::string text = properties.Get(name, "");
  if (text.empty()) return OkStatus();

  const auto parse = [&]<typename Parsed, typename Stored = Parsed>(std::string_view kind, Parsed,
                                                                    Stored = {}) -> Status {
    const StatusOr<Parsed> parsed = properties.GetAs<Parsed>(name);
    if (!parsed.ok()) return InternalErrorBuilder() << "Property value " << text << " is not convertible to " << kind;
    const auto value = static_cast<Stored>(*parsed);
    return set(1, &value);
  };
  switch (type) {
    case MetadataType::Byte: return parse("int", int32_t{}, uint8_t{});
    case MetadataType::Int16:
    case MetadataType::Uint16: return parse("int", int32_t{}, uint16_t{});
    case MetadataType::Int32: return parse("int", int32_t{});
    case MetadataType::Uint32: return parse("int", uint32_t{});
    case MetadataType::Int64: return parse("int", int64_t{});
    case MetadataType::Uint64: return parse("int", uint64_t{});
    case MetadataType::Float: return parse("float", float{});
    case MetadataType::Double: return parse("double", double{});
    case MetadataType::Bool: return parse("bool", bool{});
    case MetadataType::String: return set(static_cast<uint32_t>(text.size()), text.data());
  }
  return InternalError("Unsupported system property type");
}

struct SystemPropertyInfo {
  std::string name;
  MurPropertyInfo value;
};

// `get` is one of the library's two functions that describe a system property; `kind` is "static " or nothing.
template <typename Getter>
StatusOr<SystemPropertyInfo> ReadSystemPropertyInfo(Getter get, std::string_view kind) {
  char letters[kMurMaxPropertyNameLength + 1] = {};
  uint32_t length = 0;
  auto type = static_cast<uint8_t>(MetadataType::String);
  uint32_t count = 0;
  if (!get(letters, &length, &type, &count)) {
    return InternalErrorBuilder() << "Failed to get " << kind << "system property information";
  }
  if (length == 0 || length > kMurMaxPropertyNameLength) {
    return InternalErrorBuilder() << "Failed to get " << kind << "system property name";
  }
  if (count > 1) return InternalError("Properties with >1 data value not supported");
  return SystemPropertyInfo{std::string(letters, length), {static_cast<MetadataType>(type), count}};
}

StatusOr<SystemPropertyInfo> GetSystemPropertyInfo(void* node, int32_t index) {
  return ReadSystemPropertyInfo([&](auto... outputs) { return MurNodeGetSystemPropertyInfo(node, index, outputs...); },
                                "");
}

}  // namespace

Status MurNodeWrapper::UpdateStaticSystemProperties(MurNodeType type) {
  for (int32_t index = 0; index < MurNodeGetNumOfStaticSystemProperty(type); ++index) {
    ASSIGN_OR_RETURN(
        const SystemPropertyInfo property,
        ReadSystemPropertyInfo(
            [&](auto... outputs) { return MurNodeGetStaticSystemPropertyInfo(type, index, outputs...); }, "static "));
    if (!MayRead(property.name)) {
      LOG(INFO) << "Not reading property outside allowed namespaces: " << property.name;
      continue;
    }
    RETURN_IF_ERROR(
        ApplySystemProperty(property.name, property.value.type, [&](uint32_t value_count, const void* value) {
          return SetStaticProperty(type, property.name, property.value.type, value_count, value);
        }));
  }
  return OkStatus();
}

Status MurNodeWrapper::InitStatic(MurNodeType type) {
  return MurNodeInitStatic(type) ? OkStatus() : InternalError("Failed to init static property.");
}

Status MurNodeWrapper::GetStaticProperty(MurNodeType type, const std::string& name, MetadataType value_type,
                                         uint32_t count, void* value) {
  if (MurNodeGetStaticProperty(type, name.c_str(), value_type, count, 0, value)) return OkStatus();
  return InternalError("Failed to get static property " + name);
}

Status MurNodeWrapper::SetStaticProperty(MurNodeType type, const std::string& name, MetadataType value_type,
                                         uint32_t count, const void* value) {
  if (MurNodeSetStaticProperty(type, name.c_str(), value_type, count, 0, value)) return OkStatus();
  return InternalError("Failed to set static property " + name);
}

MurNodeWrapper::MurNodeWrapper(MurNodeType type) : type_(type), mur_node_(MurNodeCreate(type)) {
  CHECK(mur_node_ != nullptr);
  for (int32_t index = 0; index < MurNodeGetNumOfSystemProperty(mur_node_); ++index) {
    StatusOr<SystemPropertyInfo> property = GetSystemPropertyInfo(mur_node_, index);
    if (!property.ok()) {
      LOG(ERROR) << "Failed to set system property info.";
      break;
    }
    system_properties_.insert_or_assign(std::move(property->name), property->value);
  }
}

MurNodeWrapper::~MurNodeWrapper() {
  const int64_t start_ns = GetCurrentBootTimeNanos();
  MurNodeDestroy(mur_node_);
  if (const Duration duration = Nanoseconds(GetCurrentBootTimeNanos() - start_ns); duration > kSlowRelease) {
    LOG(WARNING) << "MurNodeWrapper: Node " << static_cast<int>(type_) << " release duration "
                 << ToDoubleSeconds(duration);
  }
}

Status MurNodeWrapper::GetProperty(const std::string& name, MetadataType value_type, uint32_t count, void* value) {
  if (MurNodeGetProperty(mur_node_, name.c_str(), value_type, count, 0, value)) return OkStatus();
  return InternalError("Failed to get property " + name);
}

Status MurNodeWrapper::SetProperty(const std::string& name, MetadataType value_type, uint32_t count,
                                   const void* value) {
  if (MurNodeSetProperty(mur_node_, name.c_str(), value_type, count, 0, value)) return OkStatus();
  return InternalError("Failed to set property " + name);
}

Status MurNodeWrapper::UpdateSystemProperties() {
  for (int32_t index = 0; index < MurNodeGetNumOfSystemProperty(mur_node_); ++index) {
    ASSIGN_OR_RETURN(const SystemPropertyInfo property, GetSystemPropertyInfo(mur_node_, index));
    RETURN_IF_ERROR(ApplyProperty(property.name, property.value.type, nullptr));
  }
  return OkStatus();
}

Status MurNodeWrapper::UpdateSystemProperty(const std::string& name, const MurPropertyValue& default_value) {
  const auto found = system_properties_.find(name);
  if (found == system_properties_.end()) return InternalError("System property " + name + " does not exist!");
  return ApplyProperty(name, found->second.type, &default_value);
}

Status MurNodeWrapper::ApplyProperty(const std::string& name, MetadataType type,
                                     const MurPropertyValue* default_value) {
  bool is_set = false;
  RETURN_IF_ERROR(ApplySystemProperty(name, type, [&](uint32_t count, const void* value) {
    is_set = true;
    return SetProperty(name, type, count, value);
  }));
  if (is_set || default_value == nullptr) return OkStatus();
  return std::visit(
      [&]<typename T>(T value) -> Status {
        if (MurTypeOf<T>() != type) return InternalError("The default of property " + name + " has another type");
        return SetProperty(name, type, 1, &value);
      },
      *default_value);
}

Status MurNodeWrapper::SendData(std::span<const MurMetadataItem> items, int64_t frame) {
  for (const MurMetadataItem& item : items) {
    const MurMetadataInfo& info = GetMurMetadataInfo(item.tag);
    if (item.count > info.max_count) {
      return InvalidArgumentErrorBuilder() << "Incoming data size (" << item.count << ") > max data size ("
                                           << info.max_count << ") for tag [" << info.name << "]";
    }
    if (!SendDataToMurNode(mur_node_, item.tag, info.type, static_cast<uint32_t>(item.count), 0, frame, item.data)) {
      return InternalErrorBuilder() << "Error sending metadata [" << info.name << "] at frame " << frame;
    }
  }
  return OkStatus();
}

Status MurNodeWrapper::ReceiveData(CameraMetadataTagId tag, uint32_t count, int64_t frame, void* values) {
  const MurMetadataInfo& info = GetMurMetadataInfo(tag);
  if (ReceiveDataFromMurNode(mur_node_, tag, info.type, count, 0, frame, values)) return OkStatus();
  return InternalErrorBuilder() << "Could not receive metadata [" << info.name << "] at frame " << frame;
}

void MurNodeWrapper::SetupFrameDimension(std::span<const MurPortDimension> ports) {
  MurNodeHALSetupFrameDimension(mur_node_, ports.data(), static_cast<uint32_t>(ports.size()));
}

Status MurNodeWrapper::BindFrame(const char* port, int64_t frame, const MurFrame* description) {
  if (MurNodeBindFrame(mur_node_, port, frame, description)) return OkStatus();
  return InternalErrorBuilder() << "Failed to bind frame " << frame << "on port " << port;
}

Status MurNodeWrapper::DetachFrame(const MurFrame* description) {
  return MurNodeDetachFrame(mur_node_, description) ? OkStatus() : InternalError("Failed to detach frame ");
}

}  // namespace rezaz
