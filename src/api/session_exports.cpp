// Sessions: started, flushed, aborted and ended by the host.
#include <cstdio>
#include <cstring>

#include "api/instance.h"
#include "ratecontrol/stats_file.h"

using namespace h264;

namespace {

constexpr char kStatisticsFile[] = "avcstat.log";
constexpr u32 kStatisticsOutBytes = 1024;
constexpr int kNoMemory = 6;

int ask(MultipassStream* stream, u32 request, void* data = nullptr, u32 size = 0) {
  return stream->functions->aux_info(stream, 0, request, data, size);
}

void announce_pass(EncoderHandle& handle, int pass) {
  handle.settings.Pass = pass;
  handle.printers.inf_printf(pass == 2 ? "H.264/AVC: encoder pass ..." : "H.264/AVC: analyzer pass ...");
}

// Reads what the first pass left with the host's stream.
int begin_second_pass(EncoderHandle& handle, MultipassStream* stream) {
  // An answer of 0 means yes. The size stays 0 when there is nothing to read, and the session then
  // becomes a first pass instead of failing.
  u32 size = 0;
  if (ask(stream, H264_PASS_HAS_STATISTICS) == 0) ask(stream, H264_PASS_GET_SIZE, &size);
  if (!size) {
    handle.printers.err_printf(
        "H.264/AVC Error: No meta data found for multipass. Starting analyzer pass ...");
    handle.settings.Pass = 1;
    ask(stream, H264_PASS_PREPARE);
    ask(stream, H264_PASS_BEGIN);
    return 0;
  }
  // The upper bound keeps the size within a signed 32-bit integer.
  if (size > 0x7fffffff || !handle.stat_in.allocate(size, handle.printers.allocator())) {
    handle.printers.err_printf("H.264/AVC Error: Memory for statistics input buffer can not be allocated.");
    return kNoMemory;
  }
  handle.settings.StatInSize = size;
  handle.links.stat_in_buffer = handle.stat_in.data();
  // The order is to read, to end the pass that was read, and then to prepare and begin the one
  // whose records DeliverAccessUnit will send.
  ask(stream, H264_PASS_READ, handle.stat_in.data(), size);
  ask(stream, H264_PASS_END);
  ask(stream, H264_PASS_PREPARE);
  ask(stream, H264_PASS_BEGIN);
  announce_pass(handle, 2);
  return 0;
}

int set_up_stream_pass(EncoderHandle& handle, MultipassStream* stream, u32 kind) {
  handle.session.multipass = stream;
  // A null stream is no error: the session runs without a stream pass, and the stream of an
  // earlier session is forgotten.
  if (!stream) return 0;
  if (kind == H264_INIT_STREAM_PASS1) {
    ask(stream, H264_PASS_PREPARE);
    ask(stream, H264_PASS_BEGIN);
    announce_pass(handle, 1);
  } else if (kind == H264_INIT_STREAM_PASS2) {
    if (const int result = begin_second_pass(handle, stream)) return result;
  }
  if (!handle.stat_out.allocate(kStatisticsOutBytes, handle.printers.allocator())) {
    handle.links.stat_out_buffer = nullptr;
    handle.printers.err_printf("H.264/AVC Error: Memory for statistics output buffer can not be allocated.");
    return kNoMemory;
  }
  handle.links.stat_out_buffer = handle.stat_out.data();
  // The counter lives in the session: rate control fills it, and DeliverAccessUnit sets it back to
  // 0 as it sends the bytes.
  handle.links.stat_out_count = &handle.session.stat_out_count;
  return 0;
}

void set_up_file_pass(EncoderHandle& handle) {
  std::strcpy(handle.settings.StatFile, kStatisticsFile);
  handle.links.stat_in_buffer = nullptr;  // what an earlier session left would go before the file
  std::FILE* file = std::fopen(kStatisticsFile, "rb");
  if (file) std::fclose(file);
  // Known before the session begins: its end deletes the file of a second pass alone.
  HostVector<RcPictureRecord> records(handle.printers.allocator());
  // A missing file quietly makes this the first pass, a faulty one does so with a message. The
  // records are loaded only for this test and are freed on return.
  const char* fault = file ? load_statistics(handle.settings, handle.links, records) : nullptr;
  if (fault) handle.printers.err_printf("H.264/AVC Error: %s. Starting analyzer pass ...", fault);
  announce_pass(handle, file && !fault ? 2 : 1);
}

constexpr u32 kStreamPassBit = 0x100;  // what both passes through a host's stream have

int read_options(EncoderHandle& handle, u32 options, const uintptr_t* words) {
  // A constant QP leaves nothing for a second pass to steer, so passes aren't set up, but their
  // words are still taken.
  const bool constant_qp = handle.settings.RCMode == static_cast<i32>(RateMode::ConstantQp);
  const u32 pass = options & H264_INIT_PASS_MASK;
  // Every session asks for the file itself: without that it leaves the file alone.
  if (pass != H264_INIT_FILE_PASS && std::strcmp(handle.settings.StatFile, kStatisticsFile) == 0) {
    handle.settings.StatFile[0] = 0;
    handle.settings.Pass = 0;
  }
  // A range belongs to the statistics that it was given for.
  if (pass && pass != H264_INIT_RANGE_PASS)
    handle.settings.StatFirstRecord = handle.settings.StatRecordCount = 0;
  if ((options & kStreamPassBit) && words) {
    // The words hold one entry for each option that needs one, in the order of these tests: a
    // stream pass with chapters has the stream in words[0] and the chapters in words[1]. The step
    // is made even when the entry goes unused, or later options would read the wrong one. A file
    // pass has no entry.
    auto* stream = reinterpret_cast<MultipassStream*>(*words++);
    if (!constant_qp)
      if (const int result = set_up_stream_pass(handle, stream, pass)) return result;
  } else if (pass == H264_INIT_FILE_PASS) {
    if (!constant_qp) set_up_file_pass(handle);
  } else if (pass == H264_INIT_RANGE_PASS && words) {
    const auto* range = reinterpret_cast<const StatisticsRange*>(*words++);
    if (!constant_qp && range) {
      handle.settings.StatFirstRecord = range->first_record;
      handle.settings.StatRecordCount = range->record_count;
    }
  }
  if ((options & H264_INIT_CHAPTERS) && words)
    handle.chapters = reinterpret_cast<const ChapterEntry*>(*words++);
  if ((options & H264_INIT_PREVIEW_HOOK) && words)
    handle.callback.preview_hook = reinterpret_cast<DecodedPictureHook>(*words++);
  return 0;
}

void reset_session(EncoderHandle& handle, OutputStream* stream) {
  MultipassStream* multipass = handle.session.multipass;  // stays until it is given again
  // Assigned in place, so links that point into the session, such as the one to stat_out_count,
  // stay good. Chapters and the preview hook aren't touched here and hold until they are given
  // again.
  handle.session = {};
  handle.session.stream = stream;
  handle.session.multipass = multipass;
  handle.source_preview = handle.recon_preview = nullptr;
  handle.user_info = nullptr;
  handle.frame_tag = 0;
  handle.field_offset = 0;
  handle.last_road = InputRoad::None;
  handle.flushed = false;
}

int finish_session(EncoderHandle& handle, bool abort) {
  // Kept from the start, as the calls below can change the state.
  const bool ready = handle.encoder.GetState() == EncoderState::Ready;
  // Flushing needs a running session and a stream that still takes bytes, and is left out if the
  // last flush already delivered everything.
  if (ready && !abort && !handle.callback.ended() && !handle.flushed) {
    handle.encoder.Flush();
    handle.flushed = true;
  }
  // Once the stream has refused bytes, the drain isn't even tried.
  const bool drained = handle.callback.ended() || handle.encoder.DrainCompressed();
  if (ready) {
    handle.encoder.Finish();
    handle.encoder.WriteEndOfStream();
  }
  const int closed = handle.encoder.Close();
  // A name in the settings may come from a text file: only a statistics file of ours goes.
  if (ready && handle.settings.Pass == 2 && handle.settings.StatFile[0])
    remove_statistics_file(handle.settings.StatFile);
  if (handle.session.multipass) ask(handle.session.multipass, H264_PASS_END);
  // An ended callback counts as a failure only if a session was running.
  return closed != 0 || !drained || (ready && handle.callback.ended());
}

}  // namespace

int h264::start_encoder(EncoderHandle& handle) {
  if (handle.encoder.SetSettings(handle.settings, handle.format, handle.links) != 0) return 1;
  // The delay goes into the time stamps, and attach() copies the settings and sets the clocks
  // back. Both must be done before Init() hands the callback to the encoder.
  handle.session.display_delay = display_delay(handle.settings);
  handle.callback.attach(handle.settings, handle.links, handle.session);
  const int result = handle.encoder.Init(&handle.callback, 0);
  if (result == 0) return 0;
  // There is nothing to deliver after a failed start, and this keeps finish_session() from
  // flushing.
  handle.flushed = true;
  handle.encoder.Close();
  handle.printers.dbg_printf(&handle, 1, "H.264/AVC: \t \t failed.");
  // The encoder's 2 stands for a lack of memory and reaches the host as 6.
  return result == 2 ? kNoMemory : 1;
}

extern "C" {

int32_t h264OutVideoInit(EncoderHandle* handle, OutputStream* stream, uint32_t options,
                         const uintptr_t* words) {
  // A running session must be ended with h264OutVideoDone before another can begin.
  if (!handle || !stream || handle->encoder.GetState() == EncoderState::Ready) return 1;
  handle->printers.dbg_printf(handle, 1, "H.264/AVC: Initializing encoder instance ...");
  // An exception mustn't cross the C interface, so a failed allocation closes the encoder and
  // becomes a return code.
  try {
    reset_session(*handle, stream);
    const SettingsCopy current = handle->encoder.GetAskedSettings();
    handle->settings = current.settings;
    handle->format = current.format;
    handle->links.stat_in_buffer = handle->stat_in.data();  // what an earlier session left
    handle->links.stat_out_buffer = nullptr;                // only a pass adds to the host's statistics
    std::strcpy(handle->settings.VersionText, kVersion);
    // Has to come before start_encoder(), which passes the settings and links on to the encoder
    // and the callback.
    if (const int result = read_options(*handle, options, words)) return result;
    return start_encoder(*handle);
  } catch (const std::bad_alloc&) {
    handle->encoder.Close();
    return kNoMemory;
  }
}

int32_t h264OutVideoFlush(EncoderHandle* handle, uint32_t abort) {
  if (!handle || handle->encoder.GetState() != EncoderState::Ready) return 1;
  // A flush that is asked for after the stream refused bytes takes the way of an abort.
  if (!abort && !handle->callback.ended()) {
    handle->printers.inf_printf("H.264/AVC: Flush");
    handle->encoder.Flush();
    handle->flushed = true;
    return handle->callback.ended();
  }
  handle->printers.inf_printf("H.264/AVC: Abort");
  const bool drained = handle->callback.ended() || handle->encoder.DrainCompressed();
  handle->encoder.Finish();
  handle->encoder.ResetQueue();
  // The order of the tests counts: an ended callback keeps Start() from being called, while an
  // incomplete drain still restarts the encoder and is reported afterwards.
  return handle->callback.ended() || handle->encoder.Start(handle->session.last_reference) != 0 || !drained;
}

int32_t h264OutVideoDone(EncoderHandle* handle, uint32_t abort) {
  if (!handle) return 1;
  handle->config_module.Unload();
  handle->printers.dbg_printf(handle, 1, "H.264/AVC: %s encoding session ...",
                              abort ? "Aborting" : "Finishing");
  // Comes before the summary, so that frames delivered by the last flush are in its figures.
  const int result = finish_session(*handle, abort);
  print_session_summary(*handle, abort);
  return result;
}

// Can be asked at any time, as it only reads the statistics; -1 stands for a null handle.
int32_t h264OutVideoGetVBVState(EncoderHandle* handle) {
  if (!handle) return -1;
  EncoderStatistics statistics;
  handle->encoder.GetStatistics(statistics);
  return statistics.fullness_after;
}

}  // extern "C"
