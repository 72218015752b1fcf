// Memory for the images of the simulated phone. Fresh pages cost more than the pixels that are written to them, so it
// is not cleared, lies in huge pages, and what one image gives back serves the next.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace imaging_driver {

// As many samples as it was made with. A copy has samples of its own.
class Pixels {
 public:
  Pixels() = default;
  explicit Pixels(size_t size);  // with any content
  Pixels(size_t size, uint16_t value) : Pixels(size) { std::fill_n(data(), size, value); }
  Pixels(const Pixels& other) : Pixels(other.size()) { std::copy_n(other.data(), other.size(), data()); }
  Pixels(Pixels&& other) = default;
  Pixels& operator=(const Pixels& other) { return *this = Pixels(other); }
  Pixels& operator=(Pixels&& other) = default;

  uint16_t* data() { return samples_.get(); }
  const uint16_t* data() const { return samples_.get(); }
  size_t size() const { return samples_ != nullptr ? samples_.get_deleter().size : 0; }
  bool empty() const { return size() == 0; }

  uint16_t* begin() { return data(); }
  uint16_t* end() { return data() + size(); }
  const uint16_t* begin() const { return data(); }
  const uint16_t* end() const { return data() + size(); }
  uint16_t& operator[](size_t i) { return samples_[i]; }
  const uint16_t& operator[](size_t i) const { return samples_[i]; }

  friend bool operator==(const Pixels& a, const Pixels& b) { return std::ranges::equal(a, b); }

 private:
  struct Return {
    void operator()(uint16_t* samples) const;

    size_t size;
  };

  std::unique_ptr<uint16_t[], Return> samples_;
};

}  // namespace imaging_driver
