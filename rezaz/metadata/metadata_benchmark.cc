// Reads and sets one tag among 200. The counter "ratio" is the cost over that of the same on a hash map of byte
// vectors. The aim is 3, but the map takes no lock, which every write and the growing store's reads must:
// ReadLockedMap and SetLockedMap show what the mutex alone makes of the map.

#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>
#include <thread>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/metadata/metadata_view.h"
#include "rezaz/metadata/native_camera_metadata.h"
#include "rezaz/metadata/vendor_tag_sections.h"

namespace rezaz {
namespace {

constexpr size_t kTagCount = 200;
using ByteMap = absl::flat_hash_map<uint32_t, std::vector<uint8_t>>;

// Tags of the platform and of this camera, half and half, as in a request.
std::vector<uint32_t> FindTags() {
  android::vorivu_camera_hal::VendorTagManager::GetInstance().AddTags(rezaz_vendor_tags::GetVendorTagSections(true));
  std::vector<uint32_t> tags;
  for (uint32_t tag = 0; tags.size() < kTagCount / 2; ++tag) {
    if (get_camera_metadata_tag_type(tag) != kNoMetadataType) tags.push_back(tag);
  }
  for (const auto& info : rezaz_vendor_tags::kTagSections.back().tags.first(kTagCount / 2)) tags.push_back(info.tag);
  return tags;
}

// Holds an entry of every tag; those of one int32 are measured.
class Fixture {
 public:
  explicit Fixture(CameraMetadata& metadata) {
    std::thread([] {}).join();  // until a process has had a second thread, its mutexes skip their atomic operations
    const CameraMetadata::EntryVariant kByType[] = {MakeEntry(uint8_t{}), MakeEntry(0),
                                                    MakeEntry(0.0f),      MakeEntry(int64_t{}),
                                                    MakeEntry(0.0),       MakeEntry(camera_metadata_rational{})};
    for (uint32_t tag : FindTags()) {
      const int type = metadata.GetTagType(tag);
      metadata.InsertOrUpdate(tag, kByType[type], type);
      map[tag].resize(camera_metadata_type_size[type]);
      if (type == TYPE_INT32) tags.push_back(tag);
    }
  }

  // Times both in turns, so that a busy machine slows them alike.
  void Compare(benchmark::State& state, auto operation, auto reference) const {
    constexpr int kRounds = 100;
    double seconds = 0;
    double reference_seconds = 0;
    for (auto _ : state) {
      seconds += SecondsPerCall(kRounds, [&] {
        for (uint32_t tag : tags) operation(tag);
      });
      reference_seconds += SecondsPerCall(kRounds, [&] {
        for (uint32_t tag : tags) reference(tag);
      });
    }
    state.counters["ns"] = seconds * 1e9 / static_cast<double>(state.iterations() * tags.size());
    state.counters["ratio"] = seconds / reference_seconds;
  }

  ByteMap map;
  std::vector<uint32_t> tags;
};

[[gnu::noinline]] int32_t ReadFromMap(const ByteMap& map, uint32_t tag) {
  int32_t value = 0;
  const auto found = map.find(tag);
  if (found != map.end() && found->second.size() >= sizeof(value))
    std::memcpy(&value, found->second.data(), sizeof(value));
  return value;
}

[[gnu::noinline]] void SetInMap(ByteMap& map, uint32_t tag, int32_t value) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
  map[tag].assign(bytes, bytes + sizeof(value));
}

std::shared_ptr<CameraMetadata> Native() { return std::make_shared<NativeCameraMetadata>(kTagCount, kTagCount * 8); }
std::shared_ptr<CameraMetadata> Growing() { return std::make_shared<CameraMetadataImplementation>(); }

void CompareReads(benchmark::State& state, const CameraMetadata& metadata, const Fixture& fixture) {
  fixture.Compare(
      state, [&](uint32_t tag) { benchmark::DoNotOptimize(metadata.GetEntryData<int32_t>(tag)[0]); },
      [&](uint32_t tag) { benchmark::DoNotOptimize(ReadFromMap(fixture.map, tag)); });
}

void Read(benchmark::State& state, std::shared_ptr<CameraMetadata> metadata) {
  CompareReads(state, *metadata, Fixture(*metadata));
}
BENCHMARK_CAPTURE(Read, Native, Native());
BENCHMARK_CAPTURE(Read, Growing, Growing());

void ReadThroughView(benchmark::State& state) {
  const auto metadata = Native();
  const Fixture fixture(*metadata);
  const absl::flat_hash_set<uint32_t> declared(fixture.tags.begin(), fixture.tags.end());
  CompareReads(state, MetadataView(metadata, MetadataAccessList(declared)), fixture);
}
BENCHMARK(ReadThroughView);

void Set(benchmark::State& state, std::shared_ptr<CameraMetadata> metadata) {
  Fixture fixture(*metadata);
  fixture.Compare(
      state, [&](uint32_t tag) { benchmark::DoNotOptimize(UpdateMetadata(tag, 1, metadata.get())); },
      [&](uint32_t tag) { SetInMap(fixture.map, tag, 1); });
}
BENCHMARK_CAPTURE(Set, Native, Native());
BENCHMARK_CAPTURE(Set, Growing, Growing());

void CompareLockedMap(benchmark::State& state, auto access) {
  Fixture fixture(*Growing());
  Mutex mutex;
  fixture.Compare(
      state,
      [&](uint32_t tag) {
        const MutexLock lock(mutex);
        access(fixture.map, tag);
      },
      [&](uint32_t tag) { access(fixture.map, tag); });
}

void ReadLockedMap(benchmark::State& state) {
  CompareLockedMap(state, [](ByteMap& map, uint32_t tag) { benchmark::DoNotOptimize(ReadFromMap(map, tag)); });
}
BENCHMARK(ReadLockedMap);

void SetLockedMap(benchmark::State& state) {
  CompareLockedMap(state, [](ByteMap& map, uint32_t tag) { SetInMap(map, tag, 1); });
}
BENCHMARK(SetLockedMap);

}  // namespace
}  // namespace rezaz
