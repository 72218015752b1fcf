#include "rezaz/core/cam_data_dump/dump_file_writer.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <span>
#include <system_error>
#include <utility>
#include <vector>

#include "absl/algorithm/container.h"
#include "fmt/format.h"
#include "platform/android/utils.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

constexpr mode_t kFileMode = 0666;

// In a long sequence the last quarter of a large image is kept in memory until the images behind it are written, so
// that its buffer is free sooner.
constexpr int32_t kLongSequence = 30;
constexpr uint64_t kLargeImage = 15'000'000;
constexpr double kHeadShare = 0.75;

enum class OpenMode { kCreate, kAppend };

using Bytes = std::string_view;

Status WriteFile(const std::string& path, std::span<const Bytes> parts, OpenMode mode = OpenMode::kCreate) {
  const std::string real_path = DevicePath(path);
  const int start = mode == OpenMode::kCreate ? O_CREAT | O_TRUNC : O_APPEND;
  const int fd = open(real_path.c_str(), O_WRONLY | O_CLOEXEC | start, kFileMode);
  bool ok = fd >= 0;
  for (const Bytes part : parts) ok = ok && android::base::WriteFully(fd, part.data(), part.size());
  int error_number = errno;
  if (fd >= 0 && close(fd) != 0 && ok) {
    ok = false;
    error_number = errno;
  }
  if (ok) return OkStatus();
  if (fd >= 0) unlink(real_path.c_str());
  return StatusFromErrno(error_number, std::generic_category().message(error_number));
}

void Report(const std::string& path, const Status& status) {
  if (status.ok()) {
    LOG(INFO) << "CamDataDumpNode stored to file: " << path;
  } else {
    LOG(ERROR) << "Write to \"" << path << "\" failed: " << status;
  }
}

void WriteContent(const std::string& path, Bytes content) {
  const Status status = WriteFile(path, {&content, 1});
  if (status.ok()) return Report(path, status);
  LOG(ERROR) << "CamDataDumpNode::Failed to dump to file: " << path << " " << status;
}

// Memory that no processor sees goes from block to block on the fly.
bool HasMemory(const Buffer* buffer) {
  return buffer != nullptr && buffer->properties().transport != BufferTransport::kOnTheFly;
}

Status WriteBuffers(const std::string& path, std::span<const std::shared_ptr<Buffer>> buffers) {
  std::vector<std::unique_ptr<BufferMapping>> mappings;
  std::vector<Bytes> parts;
  for (const std::shared_ptr<Buffer>& buffer : buffers) {
    if (!HasMemory(buffer.get())) continue;
    ASSIGN_OR_RETURN(auto mapping, buffer->Map(0, buffer->GetSize(), BufferAccessMode::kRead), "Map buffer failed");
    parts.emplace_back(reinterpret_cast<const char*>(mapping->GetData()), mapping->GetSize());
    mappings.push_back(std::move(mapping));
  }
  return WriteFile(path, parts);
}

void WriteBuffer(const std::string& path, const std::shared_ptr<Buffer>& buffer) {
  if (HasMemory(buffer.get())) Report(path, WriteBuffers(path, {&buffer, 1}));
}

// The rows of the buffer that holds the luma, with what an allocator or a block has put below them.
int64_t GetVerticalStride(const ImageFormat& format) {
  if (!format.IsYuv(/*verbose=*/false).ok()) return format.GetHeight();
  const auto luma = format.GetComponentFor(ImageFormat::ComponentContent::kLuma, /*verbose=*/false);
  if (!luma.ok()) return format.GetHeight();
  if (luma->row_stride_bytes == 0) return 0;
  const std::vector<uint64_t>& buffers = format.GetBufferSizes();
  const bool has_chroma_below = buffers.size() == 1 && format.GetNumPlanes() > 1 &&
                                format.GetChromaSubsampling() == ImageFormat::ChromaSubsampling::k420;
  const auto bytes = static_cast<int64_t>(buffers[luma->buffer_index]);
  return (has_chroma_below ? bytes * 2 / 3 : bytes) / luma->row_stride_bytes;
}

std::string GetImagePath(const DumpTarget& target, const ImageDumpEntry& entry) {
  if (!entry.detailed_name) return target.folder + entry.name;
  const ImageFormat& format = entry.image->format();
  const auto strides = format.components().empty() ? std::pair(0, 0)
                                                   : std::pair(format.components().front().row_stride_bytes,
                                                               format.components().front().pixel_stride);
  return fmt::format("{}{}_{}_{}x{}_RS_{}_VS_{}_PS_{}_{}", target.folder, target.prefix,
                     FormatToString(format.GetHalPixelFormat()), format.GetWidth(), format.GetHeight(), strides.first,
                     GetVerticalStride(format), strides.second, entry.name);
}

}  // namespace

DumpFileWriter::~DumpFileWriter() {
  {
    MutexLock lock(mutex_);
    while (incomplete_count_ > 0) completed_.Wait(mutex_);
  }
  thread_.Schedule([] {}).wait();  // the ends of large images are queued now
}

// `write` keeps the object alive.
void DumpFileWriter::WriteWhenDone(FencedObject& object, std::function<void()> write) {
  {
    MutexLock lock(mutex_);
    ++incomplete_count_;
  }
  const auto on_done = [this, write = std::move(write)](const Status& status) {
    if (status.ok()) thread_.Schedule(write);
    MutexLock lock(mutex_);
    --incomplete_count_;
    completed_.SignalAll();
  };
  if (object.AddListener(on_done).ok()) return;
  thread_.Schedule([&object, on_done] { on_done(Fence::WaitWithTimeout(&object, InfiniteDuration())); });
}

void DumpFileWriter::WriteFrameFile(const DumpTarget& target, int64_t frame_number, std::string_view name,
                                    std::string content) {
  thread_.Schedule([path = fmt::format("{}{}_frame_{}_{}", target.folder, target.prefix, frame_number, name),
                    content = std::move(content), run = target.run] { WriteContent(path, content); });
}

void DumpFileWriter::WriteImages(const DumpTarget& target, const CamDataDump& dump) {
  for (const ImageDumpEntry& entry : dump.image_dumps) {
    if (entry.image == nullptr) continue;
    WriteWhenDone(*entry.image, [this, path = GetImagePath(target, entry), image = entry.image, target] {
      WriteImage(path, *image, target);
    });
  }
}

void DumpFileWriter::WriteImage(const std::string& path, const Image& image, const DumpTarget& target) {
  const std::vector<std::shared_ptr<Buffer>>& buffers = image.buffers();
  if (absl::c_none_of(buffers, [](const auto& buffer) { return HasMemory(buffer.get()); })) return;
  const uint64_t size = buffers.front()->GetSize();
  if (target.sequence_length <= kLongSequence || buffers.size() != 1 || size < kLargeImage) {
    return Report(path, WriteBuffers(path, buffers));
  }

  auto mapping = buffers.front()->Map(0, size, BufferAccessMode::kRead);
  if (!mapping.ok()) return Report(path, mapping.status());
  const Bytes all(reinterpret_cast<const char*>((*mapping)->GetData()), size);
  const auto head_size = static_cast<size_t>(kHeadShare * static_cast<double>(size));
  const Bytes head = all.substr(0, head_size);
  if (const Status status = WriteFile(path, {&head, 1}); !status.ok()) return Report(path, status);
  // Behind the images that wait now.
  thread_.Schedule([path, tail = std::string(all.substr(head_size)), run = target.run] {
    const Bytes bytes = tail;
    Report(path, WriteFile(path, {&bytes, 1}, OpenMode::kAppend));
  });
}

void DumpFileWriter::WriteBuffersAndTexts(const DumpTarget& target, const CamDataDump& dump) {
  const std::string start = StrCat(target.folder, target.prefix, "_");
  const auto schedule = [&](const BufferDumpEntry& entry) {
    if (entry.buffer == nullptr) return;
    WriteWhenDone(*entry.buffer,
                  [path = start + entry.name, buffer = entry.buffer, run = target.run] { WriteBuffer(path, buffer); });
  };
  absl::c_for_each(dump.buffer_dumps, schedule);
  absl::c_for_each(dump.buffer_holder_dumps, schedule);
  for (const PyramidDumpEntry& entry : dump.pyramid_dumps) {
    if (entry.pyramid == nullptr) continue;
    for (int level = entry.pyramid->GetFirstLevel(); level <= entry.pyramid->GetLastLevel(); ++level) {
      const auto buffer = entry.pyramid->GetBufferForLevel(level);
      if (buffer.ok()) schedule({fmt::format("{}{}.raw", entry.name, level), *buffer});
    }
  }
  for (const StringDumpEntry& entry : dump.string_dumps) {
    if (entry.text == nullptr) continue;
    WriteWhenDone(entry.text->fence, [path = StrCat(start, entry.name, entry.suffix), text = entry.text,
                                      run = target.run] { WriteContent(path, text->text); });
  }
}

}  // namespace rezaz
