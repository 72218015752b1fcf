// Measures named intervals, frame rates and latencies for whoever tunes the camera's speed.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace vorivu::camera_common {

// All operations may come from any thread.
class Profiler {
 public:
  // The bits of an option. Others are ignored.
  enum Option : int32_t {
    kLogSummary = 0x01,     // at the end, one line per interval name: count, mean, least, most
    kDumpSummary = 0x02,    // the same lines into <dump prefix><profile name>.txt
    kLogFrameRate = 0x08,   // each ticked name's rate, once per frame-rate interval
    kKeepLatencies = 0x80,  // every finished interval, for `GetLatencies`
  };

  // Null for option 0.
  static std::shared_ptr<Profiler> Create(int32_t option);

  virtual ~Profiler() = default;

  virtual void SetProfileName(std::string name) = 0;
  // A path on the device; the device's root is put in front.
  virtual void SetDumpPrefix(const std::string& prefix) = 0;

  // A second begin of the same name and id restarts the interval; an end without one is ignored.
  virtual void BeginInterval(const std::string& name, int32_t id) = 0;
  virtual void EndInterval(const std::string& name, int32_t id) = 0;

  // Writes the summary now.
  virtual void PrintResult() = 0;

  virtual void TickFrameRate(const std::string& name) = 0;
  virtual void SetFrameRateInterval(int32_t seconds) = 0;  // at first 1

  // Names and milliseconds, in the order in which the intervals ended.
  virtual std::vector<std::pair<std::string, float>> GetLatencies() = 0;
  virtual std::string GetProfileName() const = 0;
};

}  // namespace vorivu::camera_common
