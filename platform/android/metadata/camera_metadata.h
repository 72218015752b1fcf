// The packed buffer in which settings, results and characteristics cross the border between framework and camera.
// It is one allocation without pointers, so it can be copied and sent as bytes. Its capacities never grow.
//
// Functions that answer an int give 0 when done, -ENOENT for a tag that is not found and 1 for whatever they refuse
// (a null argument, a bad index, an unknown tag, no room); a refused call changes nothing.
// There are no locks: one writer at a time, and no reader beside it.

#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/android/metadata/camera_metadata_tags.h"

enum {
  TYPE_BYTE = 0,
  TYPE_INT32 = 1,
  TYPE_FLOAT = 2,
  TYPE_INT64 = 3,
  TYPE_DOUBLE = 4,
  TYPE_RATIONAL = 5,
  NUM_TYPES,
};

extern const char* const camera_metadata_type_names[NUM_TYPES];
extern const size_t camera_metadata_type_size[NUM_TYPES];

struct camera_metadata_rational {
  int32_t numerator;
  int32_t denominator;

  friend bool operator==(const camera_metadata_rational&, const camera_metadata_rational&) = default;
};
using camera_metadata_rational_t = camera_metadata_rational;

struct camera_metadata;
using camera_metadata_t = camera_metadata;

// One entry. Its data points into the buffer and is good until the next write.
struct camera_metadata_entry_t {
  size_t index;
  uint32_t tag;
  uint8_t type;
  size_t count;
  union {
    uint8_t* u8;
    int32_t* i32;
    float* f;
    int64_t* i64;
    double* d;
    camera_metadata_rational* r;
  } data;
};

struct camera_metadata_ro_entry_t {
  size_t index;
  uint32_t tag;
  uint8_t type;
  size_t count;
  union {
    const uint8_t* u8;
    const int32_t* i32;
    const float* f;
    const int64_t* i64;
    const double* d;
    const camera_metadata_rational* r;
  } data;
};

// Capacities of 0 are allowed; null for an impossible size. Free the result with free_camera_metadata.
camera_metadata_t* allocate_camera_metadata(size_t entry_capacity, size_t data_capacity);

// A compact copy: its capacities are the counts of the source. Null for a null source.
camera_metadata_t* clone_camera_metadata(const camera_metadata_t* source);

// A compact copy in the caller's memory; null when that is too small or misaligned.
camera_metadata_t* copy_camera_metadata(void* destination, size_t destination_size, const camera_metadata_t* source);

// A copy of bytes that come from another process, of any alignment; null unless they are a valid buffer.
camera_metadata_t* allocate_copy_camera_metadata_checked(const camera_metadata_t* source, size_t source_size);

void free_camera_metadata(camera_metadata_t* metadata);

// Tests alignment, version, sizes, every offset and count and the type of every platform tag; vendor tags pass.
// Reads at most `*expected_size` bytes, or without it as many as the buffer claims to have.
int validate_camera_metadata_structure(const camera_metadata_t* metadata, const size_t* expected_size);

// Sizes are in bytes. Sizes, counts and capacities of a null buffer are 0.
size_t get_camera_metadata_alignment();
size_t get_camera_metadata_size(const camera_metadata_t* metadata);          // with the unused capacity
size_t get_camera_metadata_compact_size(const camera_metadata_t* metadata);  // without it
size_t get_camera_metadata_entry_count(const camera_metadata_t* metadata);
size_t get_camera_metadata_entry_capacity(const camera_metadata_t* metadata);
size_t get_camera_metadata_data_count(const camera_metadata_t* metadata);
size_t get_camera_metadata_data_capacity(const camera_metadata_t* metadata);

// What an entry takes of the data capacity: nothing for up to 4 bytes, else its bytes rounded up to 8.
size_t calculate_camera_metadata_entry_data_size(uint8_t type, size_t count);

// The type is the tag's. Does not look for duplicates. Null data goes with a count of 0.
int add_camera_metadata_entry(camera_metadata_t* metadata, uint32_t tag, const void* data, size_t count);

// May move the data of other entries. `updated_entry` may be null.
int update_camera_metadata_entry(camera_metadata_t* metadata, size_t index, const void* data, size_t count,
                                 camera_metadata_entry_t* updated_entry);

// Keeps the order of the other entries.
int delete_camera_metadata_entry(camera_metadata_t* metadata, size_t index);

// Adds all entries of the source as they are.
int append_camera_metadata(camera_metadata_t* metadata, const camera_metadata_t* source);

// The first entry of a tag. `entry` may be null.
int find_camera_metadata_entry(camera_metadata_t* metadata, uint32_t tag, camera_metadata_entry_t* entry);
int find_camera_metadata_ro_entry(const camera_metadata_t* metadata, uint32_t tag, camera_metadata_ro_entry_t* entry);

// Entries are numbered in the order in which they were added.
int get_camera_metadata_entry(camera_metadata_t* metadata, size_t index, camera_metadata_entry_t* entry);
int get_camera_metadata_ro_entry(const camera_metadata_t* metadata, size_t index, camera_metadata_ro_entry_t* entry);

const char* get_camera_metadata_section_name(uint32_t tag);  // "android.control"; null for an unknown tag
const char* get_camera_metadata_tag_name(uint32_t tag);      // "aeMode"; null for an unknown tag
int get_camera_metadata_tag_type(uint32_t tag);              // -1 for an unknown tag

namespace platform {

inline constexpr uint32_t kFirstVendorTag = 0x80000000;

struct VendorTagText {
  const char* section;
  const char* name;
  int type;
};

// Null for an unknown tag. Called on any thread.
using VendorTagLookup = const VendorTagText* (*)(uint32_t tag);

// Null forgets all vendor tags.
void SetVendorTagLookup(VendorTagLookup lookup);

}  // namespace platform
