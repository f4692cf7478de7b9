/*
 * Converts a picture by checking the request, finding or building a plan for its shape, and
 * running that plan over horizontal slices side by side. The context owns what outlives a single
 * call: the transfer tables, the threads and the last plan. A new plan is filled in a fixed order,
 * pipeline first, then the slices built from it, then the threads counted from the slices. A
 * request of the same shape goes straight to the run.
 */
#include "convert/converter.h"

#include <xmmintrin.h>

#include <algorithm>
#include <optional>

#include "convert/request.h"
#include "convert/slice.h"
#include "convert/transfer_tables.h"
#include "runtime/cpu.h"
#include "runtime/side_by_side.h"

namespace h264 {
namespace {

constexpr int kMaxSlices = 128;
constexpr int kSliceUnit = 4;  // rows; every vertical subsampling divides it

// A host may have set another mode, and the threads that it started have inherited it.
class RoundToNearest {
 public:
  // Clearing both rounding bits selects rounding to nearest; the other control bits keep the
  // values they had.
  RoundToNearest() { _mm_setcsr(saved_ & ~_MM_ROUND_MASK); }
  RoundToNearest(const RoundToNearest&) = delete;
  RoundToNearest& operator=(const RoundToNearest&) = delete;
  ~RoundToNearest() { _mm_setcsr(saved_); }

 private:
  const unsigned saved_ = _mm_getcsr();
};

// All that is kept for the next picture of the same shape.
struct Plan {
  Plan(const ConvertRequest& request, CExtAllacator allocator)
      : shape(request), pipeline(allocator), slices(allocator) {}

  const ConvertRequest shape;
  Pipeline pipeline;
  // Built from the pipeline, and declared after it so that the slices are destroyed first.
  HostVector<SliceContext> slices;
};

}  // namespace

struct ConverterContext {
  explicit ConverterContext(CExtAllacator host) : allocator(host), tables(host) {}

  const CExtAllacator allocator;
  const SimdTier best_tier = simd_tier(query_cpu_info());
  const int worker_count = static_cast<int>(logical_processor_count());
  // Declared before the plan, whose pipeline is built with these tables, so that they outlive it.
  TransferTables tables;
  HostPtr<SharedThreadPool> own_pool;  // a thread for each slice but the caller's
  std::optional<Plan> plan;
};

namespace {

// The options can only lower the tier. The minimum relies on the tiers being ordered from the
// least to the most capable.
SimdTier allowed_tier(const ConverterContext& context, const ConvertOptions& options) {
  if (options.no_sse2) return SimdTier::Portable;
  return options.no_sse41 ? std::min(context.best_tier, SimdTier::Sse2) : context.best_tier;
}

int wanted_slices(const ConverterContext& context, const Plan& plan) {
  const ConvertOptions& options = plan.shape.route.options;
  // A mere copy is done before other threads would have been of use.
  if (options.one_slice || plan.pipeline.stages.empty()) return 1;
  return options.slice_count > 0 ? options.slice_count : context.worker_count;
}

// The last slice takes the rows that are left over.
void cc_setup_slices(const ConverterContext& context, Plan& plan) {
  const RouteRequest& route = plan.shape.route;
  const int height = route.destination.rows(0);
  const int count = cc_slice_count(wanted_slices(context, plan), height, route.source.rows(0));
  // With 1080 rows and 16 slices, 67 is rounded down to 64, so the last slice runs from row 960
  // and takes 120 rows.
  const int rows = height / count / kSliceUnit * kSliceUnit;
  plan.slices.reserve(count);
  for (int i = 0; i < count; ++i)
    plan.slices.emplace_back(plan.pipeline, route.destination, i * rows,
                             i + 1 < count ? (i + 1) * rows : height, context.allocator);
}

// A plan of one slice leaves the threads alone: two previews may take turns.
void provide_pool(ConverterContext& context, const Plan& plan) {
  const int threads = static_cast<int>(plan.slices.size()) - 1;
  if (plan.shape.route.options.pool)
    context.own_pool.reset();
  else if (threads && (!context.own_pool || context.own_pool->GetThreadCount() != threads))
    context.own_pool = make_host<SharedThreadPool>(context.allocator, context.allocator, threads, threads);
}

// A failure can leave a partly built plan in the context, which the caller has to drop.
int build_plan(ConverterContext& context, const ConvertRequest& request) try {
  Plan& plan = context.plan.emplace(request, context.allocator);
  const SimdTier tier = allowed_tier(context, request.route.options);
  if (const int result = cc_build_pipeline(
          {request.route, request.source, request.destination, tier, context.tables, context.allocator},
          plan.pipeline))
    return result;
  cc_setup_slices(context, plan);
  provide_pool(context, plan);
  return kConverted;
} catch (const std::bad_alloc&) {
  return kConvertNoMemory;
}

// The pictures come from this request and not from the plan, so a plan that is used again works on
// the new addresses.
void run_slices(ConverterContext& context, const ConvertRequest& request) {
  Plan& plan = *context.plan;
  SharedThreadPool* pool = request.route.options.pool;
  const int count = static_cast<int>(plan.slices.size());
  run_side_by_side(count, pool ? pool : context.own_pool.get(), count, [&](int slice) {
    // The rounding mode belongs to a thread, so the guard in cc_convert does not reach the pool's
    // threads.
    const RoundToNearest rounding;
    plan.slices[slice].run(request.destination, request.source);
  });
}

}  // namespace

// Each slice gets at least four rows, unless the picture itself has fewer. When enlarging, the
// source sets a limit too: 16 source rows allow 16 / 4 - 1 = 3 slices. A source below eight rows
// gives 0 or -1, hence the signed type, and the result is raised to 1.
int cc_slice_count(int wanted, u32 height, u32 source_height) {
  i64 most = std::min<u32>(height / kSliceUnit, kMaxSlices);
  if (source_height < height) most = std::min(most, i64{source_height / kSliceUnit} - 1);
  return static_cast<int>(std::max<i64>(std::min<i64>(wanted, most), 1));
}

ConverterContext* cc_create(HostResourceCallback get_rc) try {
  const CExtAllacator allocator = host_allocator(get_rc);
  return make_host<ConverterContext>(allocator, allocator).release();
} catch (const std::bad_alloc&) {
  return nullptr;
}

void cc_destroy(ConverterContext* context) {
  if (context) HostDelete{context->allocator.free}(context);
}

int cc_convert(ConverterContext* context, const PictureDescriptor& destination,
               const PictureDescriptor& source, const ConvertOptions& options) {
  if (!context) return kConvertBadArgument;
  // Set before the request is prepared, so that the arithmetic of building a plan is rounded the
  // same way as that of running it.
  const RoundToNearest rounding;
  ConvertRequest request;
  if (const int result = cc_prepare(request, destination, source, options)) return result;
  cc_place_destination(request);
  if (!context->plan || !cc_same_shape(context->plan->shape, request)) {
    if (const int result = build_plan(*context, request)) {
      // The failed plan already carries the new shape, so the next request of that shape would
      // match it and run it unfinished.
      context->plan.reset();
      return result;
    }
  }
  run_slices(*context, request);
  return kConverted;
}

}  // namespace h264
