#pragma once

#include <cstdint>
#include <string>

#include "rezaz/api/util/containers.h"
#include "rezaz/utils/profiling/full/frame_record.h"
#include "rezaz/utils/profiling/full/graph_description.h"

namespace rezaz {

class CameraPerformanceDataFile;
class FramePerformanceData;

// Writes frame records into one report, in which it also numbers the names of the ISP's hardware events.
class FrameReportWriter {
 public:
  FrameReportWriter(const PortKeyTable& ports, CameraPerformanceDataFile& report) : ports_(ports), report_(report) {}

  // `isp_entities` are those of the frame's camera.
  void Fill(const FrameRecord& frame, Span<const std::string> isp_entities, FramePerformanceData& out);

 private:
  void FillPorts(const FrameRecord& frame, FramePerformanceData& out) const;
  void FillIsp(const FrameRecord& frame, Span<const std::string> isp_entities, FramePerformanceData& out);
  int32_t GetIspEventNumber(const std::string& name);

  const PortKeyTable& ports_;
  CameraPerformanceDataFile& report_;
  StringMap<int32_t> isp_event_numbers_;
};

}  // namespace rezaz
