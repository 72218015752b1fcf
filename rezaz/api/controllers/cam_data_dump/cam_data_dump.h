// What nodes hand to the data dump: images, buffers, registers and tuning debug records of a frame.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "rezaz/api/image/image_pyramid.h"
#include "rezaz/api/metadata/opaque_metadata.h"
#include "rezaz/api/tuning/tuning_metadata.h"

namespace google::protobuf {
class Message;
}  // namespace google::protobuf

namespace rezaz {

// One typed entry of the tuning debug record.
class CamDataDumpMetadata {
 public:
  CamDataDumpMetadata() = default;
  CamDataDumpMetadata(uint32_t type, int32_t exposure) : dump_type(type), exposure_type(exposure) {}
  virtual ~CamDataDumpMetadata() = default;
  virtual std::string_view GetProtoName() const = 0;
  uint32_t dump_type = 0;
  int32_t exposure_type = 0;
};

// Full type name of a payload: a protobuf message, or a record with a static GetTypeName().
template <typename T>
std::string_view PayloadTypeName() {
  if constexpr (std::is_base_of_v<google::protobuf::Message, T>) {
    return T::descriptor()->full_name();
  } else {
    return T::GetTypeName();
  }
}

template <typename T>
class TuningMetadataHolder final : public CamDataDumpMetadata, public TuningMetadata {
 public:
  TuningMetadataHolder() = default;
  TuningMetadataHolder(uint32_t type, int32_t exposure) : CamDataDumpMetadata(type, exposure) {}
  std::string_view GetProtoName() const override { return PayloadTypeName<T>(); }
  T payload;
};

void CheckProtoName(std::string_view actual, std::string_view expected);  // fatal unless equal

// The payload of the holder behind the view; never null.
template <typename Proto>
Proto* GetCamDataDumpMetadataProto(CamDataDumpMetadata* block) {
  CheckProtoName(block->GetProtoName(), PayloadTypeName<Proto>());
  return &static_cast<TuningMetadataHolder<Proto>*>(block)->payload;
}

// A text that is still being written when its entry is sent.
struct FencedText {
  std::string text;
  SoftwareFence fence;  // signalled when text is final
};

struct StringDumpEntry {
  std::string name;
  std::string suffix;
  std::shared_ptr<FencedText> text;
};

struct ImageDumpEntry {
  std::string name;
  std::shared_ptr<Image> image;
  bool detailed_name = false;
};

struct BufferDumpEntry {
  std::string name;
  std::shared_ptr<Buffer> buffer;
};

struct PyramidDumpEntry {
  std::string name;
  std::shared_ptr<ImagePyramid> pyramid;
};

struct NamedTuningRecord {
  std::string name;
  std::shared_ptr<const OpaqueMetadata> data;  // concrete type follows from name
  uint32_t exposure_type = 0;
};

struct RegisterDumpEntry {
  uint32_t block = 0;  // zeruzeve::RegisterDumpBlock
  uint32_t offset = 0;
  std::vector<uint32_t> data;
  bool is_read_source = false;
};

struct RegisterDumpRecord {
  std::vector<RegisterDumpEntry> entries;
  std::shared_ptr<SoftwareFence> fence;  // may be null; signalled when entries is final
};

// What one node contributes to the dump of one frame.
struct CamDataDump {
  std::vector<StringDumpEntry> string_dumps;
  std::vector<ImageDumpEntry> image_dumps;
  std::vector<BufferDumpEntry> buffer_dumps;
  std::vector<BufferDumpEntry> buffer_holder_dumps;  // written like buffer_dumps
  std::vector<PyramidDumpEntry> pyramid_dumps;
  std::vector<NamedTuningRecord> tuning_records;
  std::vector<std::shared_ptr<CamDataDumpMetadata>> metadata;
  std::shared_ptr<SoftwareFence> metadata_fence;  // may be null; guards tuning_records and metadata
  std::vector<std::shared_ptr<RegisterDumpRecord>> register_dumps;

  bool HasFiles() const;  // any of the first five lists
  bool IsEmpty() const;   // all eight lists; the fence does not count
};

using NodeDumpData = CamDataDump;  // as a payload

struct CamDataDumpDeviceInfo {
  static std::string_view GetTypeName() { return "rezaz.CamDataDumpDeviceInfo"; }
  std::string serial_number = "unknown";
  std::string board_platform = "unknown";
  std::string build_flavor = "unknown";
  std::string build_version_incremental = "unknown";
  std::string build_version_codename = "unknown";
  std::string build_product = "unknown";
};

}  // namespace rezaz
