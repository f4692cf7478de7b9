// The parameter sets of a compressed input, by their full ids.
#pragma once

#include <array>
#include <span>

#include "settings/parameter_parser.h"

namespace h264 {

// Whether pictures are decoded alike with both: everything counts but the VUI.
bool same_sequence(const SpsValues& a, const SpsValues& b);

template <class Values>
struct StoredParameterSet {
  Values values{};
  bool write_flag = true;  // set with every change; cleared by whoever writes the set out
  HostVector<u8> unit;     // as it came, from its header byte on; an overlong one is cut
};
using ReencodeSpsRecord = StoredParameterSet<SpsValues>;
using ReencodePpsRecord = StoredParameterSet<PpsRecord>;

// A record keeps its address until the store is cleared; a set that differs overwrites its values.
class ParameterStore {
 public:
  static constexpr int kSpsIds = 32, kPpsIds = 256;

  enum class Outcome { kDamaged, kSame, kChanged };
  struct Result {
    Outcome outcome;
    i32 id;  // unless damaged
  };

  explicit ParameterStore(CExtAllacator allocator = CExtAllacator())
      : allocator_(allocator), reader_(allocator) {}

  // Take a whole unit of type 7 or 8, from its header byte on. A damaged one changes nothing. Of the VUI only
  // aspect ratio, range, colour description, clock, reordering and the layout of picture timing make an SPS
  // another one. A changed SPS has its picture parameter sets read again and sets their write flags. Both
  // throw std::bad_alloc.
  Result add_sps(std::span<const u8> unit);
  Result add_pps(std::span<const u8> unit);
  void clear();

  // Null when there is none.
  ReencodeSpsRecord* sps(i32 id) const { return sps_[id].get(); }
  ReencodePpsRecord* pps(i32 id) const { return pps_[id].get(); }

 private:
  bool read_pps(std::span<const u8> unit, PpsRecord& pps);
  template <class Values>
  void keep(HostPtr<StoredParameterSet<Values>>& slot, const Values& values, std::span<const u8> unit);

  CExtAllacator allocator_;
  RbspReader reader_;
  std::array<HostPtr<ReencodeSpsRecord>, kSpsIds> sps_;
  std::array<HostPtr<ReencodePpsRecord>, kPpsIds> pps_;
};

}  // namespace h264
