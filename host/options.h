// The command line of camera_host.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/device.h"
#include "host/stream_format.h"

namespace host {

// Who takes a YUV stream, by which the camera chooses its processing.
enum class StreamRole { kNone, kPreview, kVideo };

struct StreamOption {
  const StreamFormat* format = nullptr;
  std::optional<Size> size = std::nullopt;  // nothing: the largest
  std::optional<uint32_t> physical_camera = std::nullopt;
  StreamRole role = StreamRole::kNone;

  bool is_video() const { return role == StreamRole::kVideo; }
};

struct ZoomOption {
  float from = 1;
  float to = 1;
};

enum class ServiceOption { kNone, kScale, kIntelligent };

struct ThermalOption {
  int level = 0;  // as ThrottlingSeverity counts them
  uint32_t frame = 0;
};

struct Options {
  const Device* device = nullptr;  // null: not given
  std::optional<uint32_t> camera;  // nothing: list the cameras
  std::vector<StreamOption> streams;
  uint32_t frames = 1;
  uint32_t skip = 0;
  bool zsl = false;
  bool reprocess = false;
  bool results = false;
  bool characteristics = false;
  std::vector<ThermalOption> thermal;
  bool power = false;
  ServiceOption service = ServiceOption::kNone;
  std::optional<ZoomOption> zoom;
  uint32_t high_speed = 0;  // frames a second of a high-speed video; 0: none
  std::string scene;        // empty: not given
  std::string output = ".";
  std::vector<std::string> settings;  // each TAG=VALUE[,VALUE]...
  std::string root;                   // empty: not given
  std::string library;                // empty: not given
  bool verbose = false;
  bool help = false;
  bool remote = false;
};

std::string Usage();

// The arguments after the program's name, without the options for properties. Nothing, and *error, when they are wrong.
std::optional<Options> ParseOptions(std::span<const std::string> arguments, std::string* error);

// The value of --stream. False when its form is wrong.
bool ParseStreamOption(std::string_view text, StreamOption& stream);

}  // namespace host
