#include "rezaz/qmis/dma_buf_report.h"

#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <string_view>

#include "absl/strings/ascii.h"
#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

constexpr size_t kRuleLength = 50;

struct DmaBuf {
  std::string name = "unnamed";
  int64_t size = 0;
};

// The lines of a descriptor's file read "key:\tvalue". Only a DMA buffer has an exporter.
std::optional<DmaBuf> ReadDmaBuf(const std::filesystem::path& path) {
  DmaBuf buffer;
  bool has_exporter = false;
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    const size_t colon = line.find(':');
    if (colon == std::string::npos) continue;
    const std::string key = line.substr(0, colon);
    std::string value = line.substr(colon + 1);
    absl::StripAsciiWhitespace(&value);
    has_exporter |= key == "exp_name";
    if (key == "name" && !value.empty()) buffer.name = value;
    if (key == "size") SimpleAtoi(value, &buffer.size);
  }
  return has_exporter && buffer.size > 0 ? std::optional(buffer) : std::nullopt;
}

}  // namespace

ReportFrame::ReportFrame() {
  LOG(INFO) << std::string(kRuleLength, '=');
  LOG(INFO) << "";
}

ReportFrame::~ReportFrame() {
  LOG(INFO) << "";
  LOG(INFO) << std::string(kRuleLength, '=');
}

void PrintCameraDmaBufs() { PrintDmaBufs(fmt::format("/proc/{:d}/fdinfo", getpid())); }

void PrintDmaBufs(const std::string& fdinfo_directory) {
  std::error_code error;
  std::filesystem::directory_iterator entry(fdinfo_directory, error);
  if (error) {
    LOG(ERROR) << "PrintCameraDmaBufs: Cannot open " << fdinfo_directory;
    return;
  }
  const ReportFrame frame;
  LOG(INFO) << "DMABUFs enrolled in camera process (pid: " << getpid() << "):";
  std::map<std::string, int64_t> size_by_name;
  int64_t total = 0;
  for (; entry != std::filesystem::directory_iterator(); entry.increment(error)) {
    const std::optional<DmaBuf> buffer = ReadDmaBuf(entry->path());
    if (!buffer) continue;
    LOG(INFO) << fmt::format("- Name: {:16s} Size: {:10d}B", buffer->name, buffer->size);
    size_by_name[buffer->name] += buffer->size;
    total += buffer->size;
  }
  LOG(INFO) << "";
  LOG(INFO) << "DMABUF size by name:";
  for (const auto& [name, size] : size_by_name)
    LOG(INFO) << fmt::format("+ Name: {:16s} Total Size: {:10d}B", name, size);
  LOG(INFO) << "";
  LOG(INFO) << "Total DMABUF size: " << total / 1024.0 / 1024.0 << "MB";
}

}  // namespace rezaz
