// The C interface of the capture-pipeline library. A node is an image algorithm with named ports: its user sends the
// data of a frame, binds the frame's images and calls the node. When the call returns, the node has written its output
// images, and its answers can be received. One thread uses a node at a time. The program reaches the library through
// MurNodeWrapper.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace rezaz {

enum class MurNodeType : uint8_t {
  kNone = 0,  // its static properties hold for every type
  kEafNode = 2,
  kEisNode = 4,
  kRectifaceNode = 6,
  kFacestabNode = 7,
  kLocalToneMappingNode = 10,
  kSegmentationNode = 11,
  kBlurRefinementNode = 12,
  kAdaptiveStreamNode = 13,
  kAdaptiveLensShadingNode = 14,
  kSnapshotEspNode = 15,
  kIlkNode = 16,
  kVideoBokehNode = 17,
  kVideoEspNode = 18,
  kAiZoomNode = 19,
};

// Of the values of a property or a data tag.
enum class MetadataType : uint8_t {
  Byte = 0,
  Int32 = 1,
  Float = 2,
  Int64 = 3,
  Double = 4,
  Uint32 = 6,
  Uint64 = 7,
  Bool = 8,
  String = 9,  // the count is the length of the text
  Uint16 = 10,
  Int16 = 11,
};

using CameraMetadataTagId = uint32_t;

enum MurFrameFormat : uint32_t {
  kMurFormatMap = 0,        // planes of entries: motion vectors and matching errors, or merge weights
  kMurFormatPackedMap = 1,  // one plane of AlignmentMapEntry
  kMurFormatNv21 = 17,
  kMurFormatNv12 = 265,  // images of the pipeline come under this one in either order of chroma
  kMurFormatGray8 = 269,
  kMurFormatP010 = 287,
  kMurFormatPlanarRgb16 = 0xF0000003,
};

enum MurMemoryKind : uint32_t {
  kMurMemoryNone = 0,
  kMurMemoryAddresses = 1,
  kMurMemoryDescriptors = 2,  // one with all planes in a row from its start, or one for each plane
};

// Describes memory that it does not own.
struct MurFrame {
  uint32_t reserved_0 = 0;
  uint32_t format = 0;  // a MurFrameFormat
  uint32_t memory_kind = kMurMemoryNone;
  uint32_t reserved_1 = 0;
  uint64_t base_address = 0;
  uint32_t num_planes = 0;
  uint32_t width[4] = {};  // elements
  uint32_t height[4] = {};
  uint32_t stride[4] = {};  // bytes
  uint32_t rows[4] = {};    // as allocated
  uint32_t reserved_2 = 0;
  uint64_t plane_address[4] = {};
  uint32_t plane_size[4] = {};
  uint32_t num_fds = 0;
  int32_t fd[2] = {};
  uint32_t reserved_3[3] = {};
};
static_assert(sizeof(MurFrame) == 168 && offsetof(MurFrame, plane_address) == 96);

struct MurPortDimension {
  std::string_view port;
  uint32_t width = 0;
  uint32_t height = 0;
};

inline constexpr size_t kMurMaxPropertyNameLength = 128;

// The one tag that MurNodeHALCallProcessData takes.
inline constexpr CameraMetadataTagId kMurEndOfInputMetadata = 114;

// A bool says whether the call succeeded. `reserved` is 0.
extern "C" {

// Null for a type that the library does not have.
void* MurNodeCreate(MurNodeType type);
void MurNodeDestroy(void* node);

// Nodes work without it too.
bool MurNodeInitStatic(MurNodeType type);

// Static properties belong to a type of node. Those that it lists as system properties are to be fed from the system
// property of the same name. Thread-safe.
bool MurNodeGetStaticProperty(MurNodeType type, const char* name, MetadataType value_type, uint32_t count,
                              uint32_t reserved, void* value);
bool MurNodeSetStaticProperty(MurNodeType type, const char* name, MetadataType value_type, uint32_t count,
                              uint32_t reserved, const void* value);
int32_t MurNodeGetNumOfStaticSystemProperty(MurNodeType type);
bool MurNodeGetStaticSystemPropertyInfo(MurNodeType type, int32_t index, char name[kMurMaxPropertyNameLength + 1],
                                        uint32_t* length, uint8_t* value_type, uint32_t* count);

// The same for one node.
bool MurNodeGetProperty(void* node, const char* name, MetadataType value_type, uint32_t count, uint32_t reserved,
                        void* value);
bool MurNodeSetProperty(void* node, const char* name, MetadataType value_type, uint32_t count, uint32_t reserved,
                        const void* value);
int32_t MurNodeGetNumOfSystemProperty(void* node);
bool MurNodeGetSystemPropertyInfo(void* node, int32_t index, char name[kMurMaxPropertyNameLength + 1], uint32_t* length,
                                  uint8_t* value_type, uint32_t* count);

// The data is copied.
bool SendDataToMurNode(void* node, CameraMetadataTagId tag, MetadataType type, uint32_t count, uint32_t reserved,
                       int64_t frame, const void* data);

// Fails when the node has fewer values than that for the frame.
bool ReceiveDataFromMurNode(void* node, CameraMetadataTagId tag, MetadataType type, uint32_t count, uint32_t reserved,
                            int64_t frame, void* data);

// How large the images at its ports will be.
void MurNodeHALSetupFrameDimension(void* node, const MurPortDimension* ports, uint32_t count);

// The memory must last until the frame is processed. A description without memory leaves the port unbound. Fails for
// a port that the node does not have, and for memory that it cannot use.
bool MurNodeBindFrame(void* node, const char* port, int64_t frame, const MurFrame* description);

// Before the memory behind a descriptor goes, whose number may come back for other memory.
bool MurNodeDetachFrame(void* node, const MurFrame* description);

// Ends the frame.
void MurNodeHALCallProcessFrame(void* node, int64_t frame);
// Runs on what was sent so far. What was sent and bound remains for a further call.
void MurNodeHALCallProcessData(void* node, CameraMetadataTagId tag, int64_t frame);
}

}  // namespace rezaz
