// Pictures that own their planes, and a converter that owns its context.
#pragma once

#include <memory>
#include <random>
#include <vector>

#include "convert/converter.h"
#include "convert/format_description.h"

namespace h264 {

// The 99 numbers that have a description.
std::vector<PixelFormat> all_formats();

// Progressive and of full range until its flags are changed. Rows lie at odd addresses, between guard bytes.
class TestPicture : public PictureDescriptor {
 public:
  using Bytes = std::vector<u8>;

  TestPicture(PixelFormat format, u32 width, u32 height, int gap = 5);
  TestPicture(const TestPicture&) = delete;
  TestPicture& operator=(const TestPicture&) = delete;

  // A byte, or a word above 8 bits; packed rows count as runs of such samples.
  int sample(int k, int x, int y) const;
  void fill(auto&& sample_at) {
    for (int k = 0; k < layout.plane_count; ++k)
      for (int y = 0; y < layout.rows(k); ++y)
        for (int x = 0; x < samples_in_row(k); ++x) set_sample(k, x, y, sample_at(k, x, y));
  }
  void fill_randomly(std::mt19937& random);  // within the depth; floats from 0 to 1

  Bytes bytes() const;  // of all rows, without the gaps
  bool guards_intact() const;

  FormatDescription layout;

 private:
  int sample_size() const { return layout.bits[0] > 8 ? 2 : 1; }
  int samples_in_row(int k) const { return static_cast<int>(layout.row_bytes(k)) / sample_size(); }
  u8* row(int k, int y) const;
  void set_sample(int k, int x, int y, int value);

  const int gap_;
  Bytes memory_[3];
};

class Converter {
 public:
  explicit Converter(HostResourceCallback get_rc = nullptr) : context_(cc_create(get_rc), cc_destroy) {}

  int operator()(const PictureDescriptor& destination, const PictureDescriptor& source,
                 const ConvertOptions& options = {.one_slice = true}) {
    return cc_convert(context_.get(), destination, source, options);
  }
  ConverterContext* context() const { return context_.get(); }

 private:
  std::unique_ptr<ConverterContext, void (*)(ConverterContext*)> context_;
};

}  // namespace h264
