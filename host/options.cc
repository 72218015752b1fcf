#include "host/options.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>

namespace host {
namespace {

constexpr char kUsage[] = R"(Usage: camera_host [OPTION]...
List the cameras, or take pictures with one of them.

      --device=NAME        which product's camera it is:
{devices}  -c, --camera=ID          take pictures with camera ID; without it, list the cameras
  -s, --stream=FORMAT[:WIDTHxHEIGHT][,ROLE][@ID]
                           add an output: jpeg, jpeg_r (UltraHDR), yuv, p010, raw10, raw12 or raw16,
                           at its largest size unless given; may be repeated (default: jpeg);
                           the ROLE of yuv is preview, or video, which is written as one .y4m
                           file; beside either, a JPEG is taken of the last frame only;
                           with @ID, of that physical camera of a logical one
  -n, --frames=N           take N pictures (default: 1)
      --skip=N             let N frames pass first, so that exposure settles (default: 0)
      --zoom=FROM[:TO]     zoom ratio; with TO, in equal factors from the first picture to the last
      --high-speed=FPS     record the video at that many frames a second, such as 120 (bench only)
      --scene=NAME|FILE    what the cameras look at: chart (default), grey, spiral, portrait,
                           or a JPEG or PPM picture
      --remote             take the pictures of another device's camera in place of this one's
      --thermal=LEVEL[@FRAME]
                           how hot the phone is from that frame on: none, light, moderate, severe,
                           critical, emergency or shutdown; may be repeated
      --power              at the end, print what the camera asked of the power service
      --service=NAME       as another process would, use a service of the camera: scale, which halves
                           the last yuv picture, or intelligent, which prints the records of what
                           the camera sees (bench only, whose records are empty)
      --results            also write each frame's result, as frame-NNNN.txt in the form of --set
      --characteristics    print what the camera publishes, in the form of --set, and take no pictures
      --zsl                afterwards make one more JPEG from the frames just taken;
                           needs a yuv stream
      --reprocess          afterwards send the last raw10 frame back to be made a JPEG (bench only);
                           the default stream is then raw10, its default size what the camera takes back
  -o, --output=DIR         write the images to DIR (default: the current directory)
      --set=TAG=VALUE[,VALUE]...
                           request setting, such as android.control.zoomRatio=2; may be repeated
      --property=NAME=VALUE, --property-file=FILE, --persist-file=FILE
                           system properties, set before the library starts
      --root=DIR           directory that stands for / in the library's own file names
                           (default: camera_root, or camera_root_NAME, beside this program)
      --library=FILE       camera library (default: librezaz_hwl.so, or librezaz_hwl_NAME.so)
  -v, --verbose            show the library's informational log, not only warnings and errors
  -h, --help               show this help
)";

constexpr uint32_t kLargestNumber = 1'000'000'000;  // two of them still add up to a frame number

bool ParseNumber(std::string_view text, uint32_t least, uint32_t& number) {
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  return error == std::errc() && end == text.end() && number >= least && number <= kLargestNumber;
}

bool ParseStream(std::string_view text, StreamOption& stream) {
  const size_t colon = text.find(':');
  stream.format = FindStreamFormat(text.substr(0, colon));
  if (stream.format == nullptr || colon == text.npos) return stream.format != nullptr;
  const std::string_view size = text.substr(colon + 1);
  const size_t cross = size.find('x');
  stream.size.emplace();
  return cross != size.npos && ParseNumber(size.substr(0, cross), 1, stream.size->width) &&
         ParseNumber(size.substr(cross + 1), 1, stream.size->height);
}

bool ParseRole(std::string_view text, StreamOption& stream) {
  stream.role = text == "video" ? StreamRole::kVideo : StreamRole::kPreview;
  return stream.format == kYuv && (text == "video" || text == "preview");
}

bool ParseRatio(std::string_view text, float& ratio) {
  const auto [end, error] = std::from_chars(text.begin(), text.end(), ratio);
  return error == std::errc() && end == text.end() && std::isfinite(ratio) && ratio > 0;
}

bool ParseZoom(std::string_view text, ZoomOption& zoom) {
  const size_t colon = text.find(':');
  return ParseRatio(text.substr(0, colon), zoom.from) &&
         ParseRatio(colon == text.npos ? text : text.substr(colon + 1), zoom.to);
}

bool ParseThermal(std::string_view text, ThermalOption& thermal) {
  constexpr std::string_view kLevels[] = {"none", "light", "moderate", "severe", "critical", "emergency", "shutdown"};
  const size_t at = text.find('@');
  const auto* const level = std::ranges::find(kLevels, text.substr(0, at));
  thermal.level = static_cast<int>(level - std::begin(kLevels));
  return level != std::end(kLevels) && (at == text.npos || ParseNumber(text.substr(at + 1), 0, thermal.frame));
}

bool ParseService(std::string_view text, ServiceOption& service) {
  service = text == "scale" ? ServiceOption::kScale : ServiceOption::kIntelligent;
  return text == "scale" || text == "intelligent";
}

bool ParsePath(std::string_view text, std::string& path) { return !(path = text).empty(); }

struct OptionRule {
  std::string_view name;
  char letter;                // 0: none
  std::string_view expected;  // empty: takes no value
  bool needs_camera;
  bool (*apply)(std::string_view value, Options& options);
};

const std::string& DeviceNames() {
  static const std::string names = [] {
    std::vector<std::string_view> each;
    for (const Device& device : kDevices) each.push_back(device.name);
    return fmt::format("one of {}", fmt::join(each, ", "));
  }();
  return names;
}

const OptionRule kRules[] = {
    {"device", 0, DeviceNames(), false, [](auto v, Options& o) { return (o.device = FindDevice(v)) != nullptr; }},
    {"camera", 'c', "a camera's number", false,
     [](auto v, Options& o) { return ParseNumber(v, 0, o.camera.emplace()); }},
    {"stream", 's',
     "jpeg, jpeg_r, yuv, p010, raw10, raw12 or raw16, perhaps with :WIDTHxHEIGHT, for yuv ,preview or ,video, and @ID",
     true, [](auto v, Options& o) { return ParseStreamOption(v, o.streams.emplace_back()); }},
    {"frames", 'n', "a number from 1 on", true, [](auto v, Options& o) { return ParseNumber(v, 1, o.frames); }},
    {"skip", 0, "a number", true, [](auto v, Options& o) { return ParseNumber(v, 0, o.skip); }},
    {"zoom", 0, "a ratio above 0, or two as FROM:TO", true,
     [](auto v, Options& o) { return ParseZoom(v, o.zoom.emplace()); }},
    {"high-speed", 0, "a number from 1 on", true, [](auto v, Options& o) { return ParseNumber(v, 1, o.high_speed); }},
    {"scene", 0, "a name or a file", true, [](auto v, Options& o) { return ParsePath(v, o.scene); }},
    {"remote", 0, "", true, [](auto, Options& o) { return o.remote = true; }},
    {"thermal", 0, "none, light, moderate, severe, critical, emergency or shutdown, perhaps with @FRAME", true,
     [](auto v, Options& o) { return ParseThermal(v, o.thermal.emplace_back()); }},
    {"power", 0, "", true, [](auto, Options& o) { return o.power = true; }},
    {"service", 0, "scale or intelligent", true, [](auto v, Options& o) { return ParseService(v, o.service); }},
    {"results", 0, "", true, [](auto, Options& o) { return o.results = true; }},
    {"characteristics", 0, "", true, [](auto, Options& o) { return o.characteristics = true; }},
    {"zsl", 0, "", true, [](auto, Options& o) { return o.zsl = true; }},
    {"reprocess", 0, "", true, [](auto, Options& o) { return o.reprocess = true; }},
    {"output", 'o', "a directory", true, [](auto v, Options& o) { return ParsePath(v, o.output); }},
    {"set", 0, "TAG=VALUE", true, [](auto v, Options& o) { return o.settings.emplace_back(v).find('=') != v.npos; }},
    {"root", 0, "a directory", false, [](auto v, Options& o) { return ParsePath(v, o.root); }},
    {"library", 0, "a file", false, [](auto v, Options& o) { return ParsePath(v, o.library); }},
    {"verbose", 'v', "", false, [](auto, Options& o) { return o.verbose = true; }},
    {"help", 'h', "", false, [](auto, Options& o) { return o.help = true; }},
};

struct Argument {
  const OptionRule* rule = nullptr;
  std::optional<std::string_view> value = std::nullopt;
};

// "--name", "--name=value", "-l" or "-lvalue".
Argument Recognise(std::string_view text) {
  for (const OptionRule& rule : kRules) {
    if (rule.letter != 0 && text.size() >= 2 && text[0] == '-' && text[1] == rule.letter) {
      return text.size() == 2 ? Argument{&rule} : Argument{&rule, text.substr(2)};
    }
    const size_t equals = text.find('=');
    if (text.starts_with("--") && text.substr(0, equals).substr(2) == rule.name) {
      return equals == text.npos ? Argument{&rule} : Argument{&rule, text.substr(equals + 1)};
    }
  }
  return {};
}

}  // namespace

std::string Usage() {
  std::string devices;
  for (const Device& device : kDevices) {
    devices +=
        fmt::format("{:27}{}, {}{}\n", "", device.name, device.description, &device == kTablet ? " (default)" : "");
  }
  return fmt::format(kUsage, fmt::arg("devices", devices));
}

bool ParseStreamOption(std::string_view text, StreamOption& stream) {
  const size_t at = text.find('@');
  const std::string_view output = text.substr(0, at);
  const size_t comma = output.find(',');
  return ParseStream(output.substr(0, comma), stream) &&
         (comma == text.npos || ParseRole(output.substr(comma + 1), stream)) &&
         (at == text.npos || ParseNumber(text.substr(at + 1), 0, stream.physical_camera.emplace()));
}

std::optional<Options> ParseOptions(std::span<const std::string> arguments, std::string* error) {
  const auto refuse = [&](std::string message) {
    *error = std::move(message);
    return std::nullopt;
  };
  Options options;
  const OptionRule* needs_camera = nullptr;
  for (size_t i = 0; i < arguments.size(); ++i) {
    auto [rule, value] = Recognise(arguments[i]);
    if (rule == nullptr) return refuse(fmt::format("unknown option '{}'", arguments[i]));
    if (rule->name == "camera" && options.camera) return refuse("each run takes the pictures of one --camera");
    if (rule->expected.empty() && value) return refuse(fmt::format("--{} takes no value", rule->name));
    if (!rule->expected.empty() && !value) {
      if (++i == arguments.size()) return refuse(fmt::format("--{} needs {}", rule->name, rule->expected));
      value = arguments[i];
    }
    if (!rule->apply(value.value_or(""), options)) {
      return refuse(fmt::format("--{} needs {}, not '{}'", rule->name, rule->expected, *value));
    }
    if (rule->needs_camera) needs_camera = rule;
  }
  if (options.help) return options;
  if (needs_camera != nullptr && !options.camera) return refuse(fmt::format("--{} needs --camera", needs_camera->name));
  if (options.streams.empty()) options.streams.push_back({options.reprocess ? kRaw10 : kJpeg});
  if (options.zsl && std::ranges::count(options.streams, kYuv, &StreamOption::format) == 0) {
    return refuse("--zsl needs a yuv stream");
  }
  if (options.reprocess && std::ranges::count(options.streams, kRaw10, &StreamOption::format) == 0) {
    return refuse("--reprocess needs a raw10 stream");
  }
  if (options.reprocess &&
      (options.zsl || std::ranges::any_of(options.streams, &StreamFormat::is_compressed, &StreamOption::format))) {
    return refuse("--reprocess makes the only JPEG");
  }
  if (options.high_speed > 0) {
    if (std::ranges::none_of(options.streams, &StreamOption::is_video)) {
      return refuse("--high-speed needs a yuv,video stream");
    }
    if (std::ranges::any_of(options.streams, [](const StreamOption& stream) { return stream.format != kYuv; }) ||
        options.zsl || options.service == ServiceOption::kScale) {
      return refuse("--high-speed takes no pictures beside the video and its preview");
    }
  }
  const auto is_picture = [](const StreamOption& stream) { return stream.format == kYuv && !stream.is_video(); };
  if (options.service == ServiceOption::kScale && std::ranges::none_of(options.streams, is_picture)) {
    return refuse("--service=scale needs a yuv stream that is no video");
  }
  return options;
}

}  // namespace host
