/*
 * Keeps camera metadata in one flat buffer: a head, an array of fixed-size entries and a data area
 * for values too large for their entry. Adding, updating, deleting and appending keep the used
 * data area free of gaps, so the used part is a plain prefix and free space is capacity minus
 * count. Buffers from elsewhere should pass validate_camera_metadata_structure() first, because
 * the other functions rely on the head and offsets without checking them. Functions that return
 * int give 0 for success, 1 for a refusal and -ENOENT when a tag is not found.
 */
#include "platform/android/metadata/camera_metadata.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <optional>
#include <span>
#include <utility>
#include <vector>

// The head of the buffer. The entries and then the data area follow it.
struct camera_metadata {
  // Covers the whole buffer, unused capacity included.
  uint32_t size;
  uint32_t version;
  uint32_t entry_count;
  uint32_t entry_capacity;
  // Offsets count from the start of the buffer and not from an address, so the buffer can be
  // copied elsewhere as plain bytes.
  uint32_t entries_offset;
  // Counts bytes, not values, and includes each entry's padding.
  uint32_t data_count;
  uint32_t data_capacity;
  uint32_t data_offset;
};

const char* const camera_metadata_type_names[NUM_TYPES] = {"byte", "int32", "float", "int64", "double", "rational"};
// Indexed by type, like the names above, so both tables must keep the same order.
const size_t camera_metadata_type_size[NUM_TYPES] = {1, 4, 4, 8, 8, 8};

namespace {

constexpr int kDone = 0;
constexpr int kRefused = 1;
constexpr uint32_t kVersion = 1;
constexpr size_t kAlignment = 8;
// The head stores sizes and offsets in 32 bits.
constexpr size_t kMaxSize = std::numeric_limits<uint32_t>::max();
// The size of PackedEntry::offset_or_values.
constexpr size_t kInlineBytes = 4;

struct PackedEntry {
  uint32_t tag;
  uint32_t count;
  uint32_t offset_or_values;  // the values when they fit, else their offset in the data area
  uint8_t type;
  uint8_t reserved[3];
};
// Entries of 16 bytes after a head whose size is a multiple of 8 make the data area start on a
// multiple of 8, so int64 and double values are aligned whenever the buffer is.
static_assert(sizeof(PackedEntry) == 16 && sizeof(camera_metadata) % kAlignment == 0);

bool IsAligned(const void* address) { return reinterpret_cast<uintptr_t>(address) % kAlignment == 0; }

// Readers and writers share these accessors; the readers only hand out const pointers.
uint8_t* BytesOf(const camera_metadata* metadata) {
  return reinterpret_cast<uint8_t*>(const_cast<camera_metadata*>(metadata));
}

// Spans the entries in use, not the capacity; a new entry can be reached only after entry_count
// has been raised.
std::span<PackedEntry> EntriesOf(const camera_metadata* metadata) {
  return {reinterpret_cast<PackedEntry*>(BytesOf(metadata) + metadata->entries_offset), metadata->entry_count};
}

uint8_t* DataOf(const camera_metadata* metadata) { return BytesOf(metadata) + metadata->data_offset; }

size_t DataSizeOf(const PackedEntry& entry) {
  return calculate_camera_metadata_entry_data_size(entry.type, entry.count);
}

// The entry must be the one inside the buffer, not a copy: small values live in the entry itself,
// and the pointer returned would point into the copy.
uint8_t* ValuesOf(const camera_metadata* metadata, PackedEntry& entry) {
  if (DataSizeOf(entry) == 0) return reinterpret_cast<uint8_t*>(&entry.offset_or_values);
  return DataOf(metadata) + entry.offset_or_values;
}

std::optional<size_t> BufferSize(size_t entry_capacity, size_t data_capacity) {
  // Bounding both operands first keeps the sum below from overflowing a 64-bit size_t. Two entries
  // and 24 data bytes need 32 + 2 * 16 + 24 = 88 bytes.
  if (entry_capacity > kMaxSize || data_capacity > kMaxSize) return std::nullopt;
  const size_t size = sizeof(camera_metadata) + entry_capacity * sizeof(PackedEntry) + data_capacity;
  return size <= kMaxSize ? std::optional(size) : std::nullopt;
}

// The capacities have passed BufferSize.
camera_metadata* PlaceEmptyBuffer(void* memory, size_t entry_capacity, size_t data_capacity) {
  const size_t data_offset = sizeof(camera_metadata) + entry_capacity * sizeof(PackedEntry);
  auto* metadata = static_cast<camera_metadata*>(memory);
  *metadata = {
      .size = static_cast<uint32_t>(data_offset + data_capacity),
      .version = kVersion,
      .entry_count = 0,
      .entry_capacity = static_cast<uint32_t>(entry_capacity),
      .entries_offset = sizeof(camera_metadata),
      .data_count = 0,
      .data_capacity = static_cast<uint32_t>(data_capacity),
      .data_offset = static_cast<uint32_t>(data_offset),
  };
  return metadata;
}

// Cannot wrap, as data_count never exceeds data_capacity in a valid buffer.
size_t FreeDataBytes(const camera_metadata* metadata) { return metadata->data_capacity - metadata->data_count; }

// Null is accepted only with a count of 0. The upper bound lets the count fit its 32-bit field.
bool AreValidValues(const void* data, size_t count) { return count <= kMaxSize && (data != nullptr || count == 0); }

// Gives an entry that holds no data `data_size` bytes at the end of the data area.
void ClaimData(camera_metadata* metadata, PackedEntry& entry, size_t data_size) {
  entry.offset_or_values = data_size > 0 ? metadata->data_count : 0;
  // The padding may be sent to another process.
  std::memset(DataOf(metadata) + metadata->data_count, 0, data_size);
  metadata->data_count += static_cast<uint32_t>(data_size);
}

// Closes the gap that the data of an entry leaves.
void ReleaseData(camera_metadata* metadata, const PackedEntry& entry) {
  const auto size = static_cast<uint32_t>(DataSizeOf(entry));
  if (size == 0) return;
  const uint32_t begin = entry.offset_or_values;
  // Example: with data at 0 (8 bytes), 8 (16 bytes) and 24 (8 bytes), releasing the second moves
  // 32 - 8 - 16 = 8 bytes from 24 down to 8. The count drops to 16 and the third entry's offset
  // becomes 8.
  std::memmove(DataOf(metadata) + begin, DataOf(metadata) + begin + size, metadata->data_count - begin - size);
  metadata->data_count -= size;
  for (PackedEntry& other : EntriesOf(metadata)) {
    // Entries with inline values are skipped, since their field holds values and not an offset.
    // The released entry keeps its old offset, so the caller must claim new data for it or remove
    // it.
    if (DataSizeOf(other) > 0 && other.offset_or_values > begin) other.offset_or_values -= size;
  }
}

void StoreValues(camera_metadata* metadata, PackedEntry& entry, const void* data, size_t count) {
  // Must come before ValuesOf(), which decides by the count whether the values go into the entry
  // or the data area.
  entry.count = static_cast<uint32_t>(count);
  // The source may overlap the entry's present values, hence memmove.
  if (count > 0) std::memmove(ValuesOf(metadata, entry), data, count * camera_metadata_type_size[entry.type]);
}

template <typename Entry>
int GetEntry(const camera_metadata* metadata, size_t index, Entry* entry) {
  if (metadata == nullptr || entry == nullptr || index >= metadata->entry_count) return kRefused;
  PackedEntry& packed = EntriesOf(metadata)[index];
  entry->index = index;
  entry->tag = packed.tag;
  entry->type = packed.type;
  entry->count = packed.count;
  // Points into the buffer, so a later change to the buffer can move or overwrite what the caller
  // sees.
  entry->data.u8 = ValuesOf(metadata, packed);
  return kDone;
}

template <typename Entry>
int FindEntry(const camera_metadata* metadata, uint32_t tag, Entry* entry) {
  if (metadata == nullptr) return kRefused;
  const std::span<PackedEntry> entries = EntriesOf(metadata);
  // A linear search that returns the first match; adding does not prevent several entries with one
  // tag.
  const auto found = std::ranges::find(entries, tag, &PackedEntry::tag);
  if (found == entries.end()) return -ENOENT;
  // A null entry only asks whether the tag is present.
  return entry != nullptr ? GetEntry(metadata, found - entries.begin(), entry) : kDone;
}

bool HasValidHead(const camera_metadata& head, size_t available_size) {
  const std::optional<size_t> size = BufferSize(head.entry_capacity, head.data_capacity);
  // The size is recomputed from the capacities, so a head whose numbers disagree is refused; a
  // capacity that is too large gives no size and matches nothing.
  return head.version == kVersion && size == head.size && head.size <= available_size &&
         head.entry_count <= head.entry_capacity && head.data_count <= head.data_capacity &&
         head.entries_offset == sizeof(camera_metadata) && head.data_offset == head.size - head.data_capacity;
}

bool HasValidType(const PackedEntry& entry) {
  if (entry.type >= NUM_TYPES) return false;
  // Vendor tags may carry any known type; the type of other tags is fixed by the tag.
  return entry.tag >= platform::kFirstVendorTag || entry.type == get_camera_metadata_tag_type(entry.tag);
}

// The entries must share out the used data area exactly: with overlapping data, deleting one entry would leave another
// pointing past the end.
bool HasValidEntries(const camera_metadata* metadata) {
  std::vector<std::pair<size_t, size_t>> offsets_and_sizes;
  offsets_and_sizes.reserve(metadata->entry_count);
  for (const PackedEntry& entry : EntriesOf(metadata)) {
    if (!HasValidType(entry)) return false;
    if (DataSizeOf(entry) > 0) offsets_and_sizes.emplace_back(entry.offset_or_values, DataSizeOf(entry));
  }
  // Once sorted, each piece must start where the one before it ended: (0, 8), (8, 16), (24, 8)
  // pass with a data_count of 32, while a second piece at 8 fails. As sizes are multiples of 8,
  // this also proves the offsets aligned.
  std::ranges::sort(offsets_and_sizes);
  size_t end = 0;
  for (const auto& [offset, size] : offsets_and_sizes) {
    if (offset != end) return false;
    end += size;
  }
  return end == metadata->data_count;
}

}  // namespace

camera_metadata_t* allocate_camera_metadata(size_t entry_capacity, size_t data_capacity) {
  const std::optional<size_t> size = BufferSize(entry_capacity, data_capacity);
  // Zeroed, so unused capacity holds no old heap contents.
  void* memory = size ? std::calloc(1, *size) : nullptr;
  return memory != nullptr ? PlaceEmptyBuffer(memory, entry_capacity, data_capacity) : nullptr;
}

camera_metadata_t* clone_camera_metadata(const camera_metadata_t* source) {
  if (source == nullptr) return nullptr;
  const size_t size = get_camera_metadata_compact_size(source);
  // A failed malloc needs no test here, as the copy returns null for a null destination. The clone
  // has no spare capacity, and the caller frees it with free_camera_metadata().
  return copy_camera_metadata(std::malloc(size), size, source);
}

camera_metadata_t* copy_camera_metadata(void* destination, size_t destination_size, const camera_metadata_t* source) {
  if (destination == nullptr || source == nullptr || !IsAligned(destination)) return nullptr;
  if (destination_size < get_camera_metadata_compact_size(source)) return nullptr;
  // The capacities equal the source's counts, so the append below has exactly the room it needs.
  camera_metadata* copy = PlaceEmptyBuffer(destination, source->entry_count, source->data_count);
  append_camera_metadata(copy, source);
  return copy;
}

camera_metadata_t* allocate_copy_camera_metadata_checked(const camera_metadata_t* source, size_t source_size) {
  // At least a whole head must be there, because validation reads it from the copy. The source
  // itself may be unaligned, since only its bytes are copied.
  if (source == nullptr || source_size < sizeof(camera_metadata) || source_size > kMaxSize) return nullptr;
  auto* copy = static_cast<camera_metadata*>(std::malloc(source_size));
  if (copy == nullptr) return nullptr;
  // The copy is what gets checked: the other process may still be writing the source.
  std::memcpy(copy, BytesOf(source), source_size);
  if (validate_camera_metadata_structure(copy, &source_size) == kDone) return copy;
  std::free(copy);
  return nullptr;
}

void free_camera_metadata(camera_metadata_t* metadata) { std::free(metadata); }

int validate_camera_metadata_structure(const camera_metadata_t* metadata, const size_t* expected_size) {
  // Without an expected size only the buffer's own size field limits what is read, so the caller
  // must know that this much memory is there.
  const size_t available_size = expected_size != nullptr ? *expected_size : kMaxSize;
  if (metadata == nullptr || !IsAligned(metadata) || available_size < sizeof(camera_metadata)) return kRefused;
  // The order matters: the entries are walked by the count and offset in the head, which must have
  // been checked before.
  return HasValidHead(*metadata, available_size) && HasValidEntries(metadata) ? kDone : kRefused;
}

size_t get_camera_metadata_alignment() { return kAlignment; }

size_t get_camera_metadata_size(const camera_metadata_t* metadata) { return metadata != nullptr ? metadata->size : 0; }

size_t get_camera_metadata_compact_size(const camera_metadata_t* metadata) {
  // The size the buffer would have without spare capacity, which is what copy_camera_metadata()
  // needs at its destination.
  return metadata != nullptr ? BufferSize(metadata->entry_count, metadata->data_count).value_or(0) : 0;
}

size_t get_camera_metadata_entry_count(const camera_metadata_t* metadata) {
  return metadata != nullptr ? metadata->entry_count : 0;
}

size_t get_camera_metadata_entry_capacity(const camera_metadata_t* metadata) {
  return metadata != nullptr ? metadata->entry_capacity : 0;
}

size_t get_camera_metadata_data_count(const camera_metadata_t* metadata) {
  return metadata != nullptr ? metadata->data_count : 0;
}

size_t get_camera_metadata_data_capacity(const camera_metadata_t* metadata) {
  return metadata != nullptr ? metadata->data_capacity : 0;
}

size_t calculate_camera_metadata_entry_data_size(uint8_t type, size_t count) {
  if (type >= NUM_TYPES) return 0;
  const size_t bytes = count * camera_metadata_type_size[type];
  // Up to 4 bytes stay in the entry and take no data: one int32 gives 0. Larger values are rounded
  // up to a multiple of 8: three int32 are 12 bytes and take 16.
  return bytes <= kInlineBytes ? 0 : (bytes + kAlignment - 1) / kAlignment * kAlignment;
}

int add_camera_metadata_entry(camera_metadata_t* metadata, uint32_t tag, const void* data, size_t count) {
  const int type = get_camera_metadata_tag_type(tag);
  if (metadata == nullptr || type < 0 || type >= NUM_TYPES || !AreValidValues(data, count)) return kRefused;
  const size_t data_size = calculate_camera_metadata_entry_data_size(static_cast<uint8_t>(type), count);
  // Everything is checked before the first change, so a refused call leaves the buffer as it was.
  if (metadata->entry_count == metadata->entry_capacity || data_size > FreeDataBytes(metadata)) return kRefused;

  ++metadata->entry_count;
  PackedEntry& entry = EntriesOf(metadata).back();
  // Starts with a count of 0, so the entry holds no data until ClaimData() and StoreValues() fill
  // it in.
  entry = {.tag = tag, .count = 0, .offset_or_values = 0, .type = static_cast<uint8_t>(type), .reserved = {}};
  ClaimData(metadata, entry, data_size);
  StoreValues(metadata, entry, data, count);
  return kDone;
}

int update_camera_metadata_entry(camera_metadata_t* metadata, size_t index, const void* data, size_t count,
                                 camera_metadata_entry_t* updated_entry) {
  if (metadata == nullptr || index >= metadata->entry_count || !AreValidValues(data, count)) return kRefused;
  PackedEntry& entry = EntriesOf(metadata)[index];
  const size_t old_size = DataSizeOf(entry);
  const size_t new_size = calculate_camera_metadata_entry_data_size(entry.type, count);
  // Equal padded sizes are overwritten in place: going from three int32 to four keeps 16 bytes,
  // and no other entry moves.
  if (new_size == old_size) {
    StoreValues(metadata, entry, data, count);
  } else {
    // The entry's old bytes count as free, as they are released first: 16 held and 8 free allow up
    // to 24.
    if (new_size > FreeDataBytes(metadata) + old_size) return kRefused;
    // The values may lie in the data area that is about to move.
    const auto* bytes = static_cast<const uint8_t*>(data);
    const std::vector<uint8_t> values(bytes, bytes + count * camera_metadata_type_size[entry.type]);
    ReleaseData(metadata, entry);
    // The new data goes to the end of the data area, while the entry keeps its index.
    ClaimData(metadata, entry, new_size);
    StoreValues(metadata, entry, values.data(), count);
  }
  return updated_entry != nullptr ? GetEntry(metadata, index, updated_entry) : kDone;
}

int delete_camera_metadata_entry(camera_metadata_t* metadata, size_t index) {
  if (metadata == nullptr || index >= metadata->entry_count) return kRefused;
  const std::span<PackedEntry> rest = EntriesOf(metadata).subspan(index);
  // Has to come before the shift, which overwrites this entry. The entries behind it then move
  // down, so their indices drop by one.
  ReleaseData(metadata, rest.front());
  std::shift_left(rest.begin(), rest.end(), 1);
  --metadata->entry_count;
  return kDone;
}

int append_camera_metadata(camera_metadata_t* metadata, const camera_metadata_t* source) {
  if (metadata == nullptr || source == nullptr) return kRefused;
  const std::span<const PackedEntry> added = EntriesOf(source);
  // Room for all entries and all data is checked up front, so nothing is ever appended in part.
  // Tags present in both buffers end up twice.
  if (added.size() > metadata->entry_capacity - metadata->entry_count) return kRefused;
  if (source->data_count > FreeDataBytes(metadata)) return kRefused;

  const uint32_t data_shift = metadata->data_count;
  std::memcpy(DataOf(metadata) + data_shift, DataOf(source), source->data_count);
  metadata->data_count += source->data_count;
  // Each entry is taken by value, so adjusting the offset leaves the source unchanged. With 24
  // data bytes already used, an offset of 8 becomes 32.
  for (PackedEntry entry : added) {
    if (DataSizeOf(entry) > 0) entry.offset_or_values += data_shift;
    ++metadata->entry_count;
    EntriesOf(metadata).back() = entry;
  }
  return kDone;
}

int find_camera_metadata_entry(camera_metadata_t* metadata, uint32_t tag, camera_metadata_entry_t* entry) {
  return FindEntry(metadata, tag, entry);
}

// Differs from the function above only in the entry type, whose data pointers are for reading.
int find_camera_metadata_ro_entry(const camera_metadata_t* metadata, uint32_t tag, camera_metadata_ro_entry_t* entry) {
  return FindEntry(metadata, tag, entry);
}

int get_camera_metadata_entry(camera_metadata_t* metadata, size_t index, camera_metadata_entry_t* entry) {
  return GetEntry(metadata, index, entry);
}

int get_camera_metadata_ro_entry(const camera_metadata_t* metadata, size_t index, camera_metadata_ro_entry_t* entry) {
  return GetEntry(metadata, index, entry);
}
