#include "platform/imaging_driver/row_bands.h"

#include <pthread.h>

#include <algorithm>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>

#include "platform/thread/mutex.h"

namespace imaging_driver {
namespace {

constexpr int kPixelsPerBand = 1 << 17;  // worth the waking of a thread
constexpr unsigned kMaxThreads = 8;      // with the caller

struct Image {
  const absl::FunctionRef<void(int, int)> work;
  const int height;
  const int band_rows;
  int next_row = 0;
  int bands_in_work = 0;
};

class BandPool {
 public:
  static BandPool& Get() {
    static BandPool& pool = *std::make_unique<BandPool>().release();  // its threads last as long as the process
    return pool;
  }

  BandPool() {
    for (unsigned i = 1; i < std::min(std::thread::hardware_concurrency(), kMaxThreads); ++i) {
      std::thread([this] { Help(); }).detach();
    }
  }

  void Process(Image& image) {
    platform::MutexLock lock(mutex_);
    unfinished_.push_back(&image);
    image_added_.SignalAll();
    while (image.next_row < image.height) WorkOnNextBand(image);
    while (image.bands_in_work != 0) band_done_.Wait(mutex_);
  }

 private:
  void Help() {
    pthread_setname_np(pthread_self(), "SimRows");
    platform::MutexLock lock(mutex_);
    while (true) {
      while (unfinished_.empty()) image_added_.Wait(mutex_);
      WorkOnNextBand(*unfinished_.front());
    }
  }

  void WorkOnNextBand(Image& image) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    const int first_row = image.next_row;
    const int end_row = image.next_row = std::min(first_row + image.band_rows, image.height);
    if (end_row == image.height) std::erase(unfinished_, &image);
    ++image.bands_in_work;
    mutex_.unlock();
    image.work(first_row, end_row);
    mutex_.lock();
    if (--image.bands_in_work == 0 && image.next_row == image.height) band_done_.SignalAll();
  }

  platform::Mutex mutex_;  // guards the counts of the images too
  platform::CondVar image_added_;
  platform::CondVar band_done_;
  std::deque<Image*> unfinished_ ABSL_GUARDED_BY(mutex_);  // those with bands that nobody has taken
};

}  // namespace

void ForEachRowBand(int width, int height, absl::FunctionRef<void(int first_row, int end_row)> work) {
  if (width <= 0 || height <= 0) return;
  const int band_rows = (kPixelsPerBand / width / kRowBandAlignment + 1) * kRowBandAlignment;
  if (height <= band_rows) return work(0, height);
  Image image{work, height, band_rows};
  BandPool::Get().Process(image);
}

void TouchEnds(std::span<const std::byte> plane) {
  if (plane.empty()) return;
  for (const volatile std::byte* end : {&plane.front(), &plane.back()}) [[maybe_unused]]
    const std::byte value = *end;
}

void TouchEnds(std::span<std::byte> plane) {
  if (plane.empty()) return;
  for (volatile std::byte* end : {&plane.front(), &plane.back()}) *end = *end;
}

}  // namespace imaging_driver
