// Powers devices up, reads one register of each and keeps the outcome in a file, so that a camera that failed at
// start-up can be traced to one of its parts. For the provider manager.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/products/peripheral_prober/probe_spec.h"

namespace rezaz {

class RealDeviceFactory;

// Keeps the results of the last ten runs in a directory of their own.
class ProbeResultWriter {
 public:
  // A path of the device; it is made when it is first written to.
  explicit ProbeResultWriter(std::string directory) : directory_(std::move(directory)) {}
  virtual ~ProbeResultWriter() = default;

  // Writes a peripheral_prober::Report, then removes the oldest files.
  virtual Status WriteResults(Span<const ProbeResult> results);

  // From the present time, in UTC.
  virtual std::string GetResultFileName() const;

 private:
  const std::string directory_;
};

class PeripheralProber {
 public:
  // `factory` opens the devices. Neither it nor `writer` is owned.
  PeripheralProber(std::vector<ProbeSpec> specs, const RealDeviceFactory& factory, ProbeResultWriter* writer)
      : specs_(std::move(specs)), factory_(factory), writer_(writer) {}

  // One result for each spec, in order. Blocks for all settle delays; failures are counted and logged.
  std::vector<ProbeResult> ProbeDevices(int32_t attempts);

 private:
  const std::vector<ProbeSpec> specs_;
  const RealDeviceFactory& factory_;
  ProbeResultWriter* const writer_;
};

}  // namespace rezaz
