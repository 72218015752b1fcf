#include "rezaz/murlane/mur_node_wrapper.h"

#include <string_view>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/time/time.h"
#include "rezaz/murlane/mur_metadata_info.h"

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

}  // namespace

Status MurNodeWrapper::UpdateStaticSystemProperties(MurNodeType type) {
  for (int32_t index = 0; index < MurNodeGetNumOfStaticSystemProperty(type); ++index) {
    char letters[kMurMaxPropertyNameLength + 1] = {};
    uint32_t length = 0;
    auto type_number = static_cast<uint8_t>(MetadataType::String);
    uint32_t count = 0;
    if (!MurNodeGetStaticSystemPropertyInfo(type, index, letters, &length, &type_number, &count)) {
      return InternalError("Failed to get static system property information");
    }
    if (length == 0 || length > kMurMaxPropertyNameLength) {
      return InternalError("Failed to get static system property name");
    }
    if (count > 1) return InternalError("Properties with >1 data value not supported");

    const std::string name(letters, length);
    if (!MayRead(name)) {
      LOG(INFO) << "Not reading property outside allowed namespaces: " << name;
      continue;
    }
    const auto value_type = static_cast<MetadataType>(type_number);
    RETURN_IF_ERROR(ApplySystemProperty(name, value_type, [&](uint32_t value_count, const void* value) {
      return SetStaticProperty(type, name, value_type, value_count, value);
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
}

MurNodeWrapper::~MurNodeWrapper() {
  const int64_t start_ns = GetCurrentBootTimeNanos();
  MurNodeDestroy(mur_node_);
  if (const Duration duration = Nanoseconds(GetCurrentBootTimeNanos() - start_ns); duration > kSlowRelease) {
    LOG(WARNING) << "MurNodeWrapper: Node " << static_cast<int>(type_) << " release duration "
                 << ToDoubleSeconds(duration);
  }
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

Status MurNodeWrapper::BindFrame(const std::string& port, int64_t frame, const MurFrame* description) {
  if (MurNodeBindFrame(mur_node_, port.c_str(), frame, description)) return OkStatus();
  return InternalErrorBuilder() << "Failed to bind frame " << frame << "on port " << port;
}

}  // namespace rezaz
