// The command line of camera_host.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "host/stream_format.h"

namespace host {

struct StreamOption {
  const StreamFormat* format = nullptr;
  std::optional<Size> size = std::nullopt;  // nothing: the largest
};

struct Options {
  std::optional<uint32_t> camera;  // nothing: list the cameras
  std::vector<StreamOption> streams;
  uint32_t frames = 1;
  uint32_t skip = 0;
  bool zsl = false;
  std::string output = ".";
  std::vector<std::string> settings;  // each TAG=VALUE[,VALUE]...
  std::string root;                   // empty: not given
  std::string library = "librezaz_hwl.so";
  bool verbose = false;
  bool help = false;
};

extern const char kUsage[];

// The arguments after the program's name, without the options for properties. Nothing, and *error, when they are wrong.
std::optional<Options> ParseOptions(std::span<const std::string> arguments, std::string* error);

}  // namespace host
