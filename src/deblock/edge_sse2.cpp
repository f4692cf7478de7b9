#include "deblock/edge_lanes.h"
#include "deblock/edge_tiers.h"

namespace h264 {

template <class Pel>
const EdgeFilters<Pel>& edge_filters_sse2() {
  return kLaneFilters<Pel>;
}
template const EdgeFilters<u8>& edge_filters_sse2();
template const EdgeFilters<u16>& edge_filters_sse2();

}  // namespace h264
