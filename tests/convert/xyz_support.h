// The pairs between X'Y'Z' and the other colour models, and a way to run any one of their four records.
#pragma once

#include <ostream>
#include <string>

#include "colour_support.h"
#include "params_support.h"

namespace h264 {

struct XyzPair {
  FormatDescription from, to;

  int bits() const { return (from.model == ColourModel::Xyz ? from : to).bits[0]; }
  std::string name() const { return std::to_string(from.format) + " to " + std::to_string(to.format); }
};

std::vector<XyzPair> xyz_pairs();

struct XyzRecord {
  KernelForm form;
  Precision precision;
  const char* name;

  bool operator==(const XyzRecord& other) const { return form == other.form && precision == other.precision; }
  friend void PrintTo(const XyzRecord& record, std::ostream* out) { *out << record.name; }
};

inline constexpr XyzRecord kPortableFixed = {kPortableForm, kFixedPoint, "portable, fixed point"},
                           kPortableFloat = {kPortableForm, kFloat, "portable, float"},
                           kVectorFixed = {kVectorForm, kFixedPoint, "vector, fixed point"},
                           kVectorFloat = {kVectorForm, kFloat, "vector, float"};
inline constexpr XyzRecord kXyzRecords[] = {kPortableFixed, kPortableFloat, kVectorFixed, kVectorFloat};

// A record with the block and tables that the engine derives for its precision.
class XyzKernel {
 public:
  XyzKernel(PixelFormat from, PixelFormat to, const XyzRecord& which, PairOptions options = {});

  ColourRow operator()(const ColourRow& source) const;
  Colours operator()(const Colours& colours) const { return (*this)(ColourRow(from_, colours)).colours(); }
  Colour one(const Colour& colour) const { return (*this)(Colours{colour})[0]; }

  ConverterRecord record;
  PairBlock block;

 private:
  void add_integer_tables();

  const PixelFormat from_, to_;
  std::vector<u16> input_, output_;
};

}  // namespace h264
