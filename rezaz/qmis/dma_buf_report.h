// Reports for the log when a device runs out of memory or addresses.
#pragma once

#include <string>

namespace rezaz {

// The DMA buffers of this process, one by one and summed by name.
void PrintCameraDmaBufs();
void PrintDmaBufs(const std::string& fdinfo_directory);

// Sets off the lines that are logged while it lives.
class ReportFrame {
 public:
  ReportFrame();
  ~ReportFrame();
};

}  // namespace rezaz
