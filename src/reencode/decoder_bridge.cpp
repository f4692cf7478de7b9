/*
 * Runs one stream of the decoder module through its table of functions. Loading finds the entry
 * function, opening makes a stream with it and sends the set-up calls, and after that units go in
 * until the status tells of a picture to take. Input, status and pictures all go through the
 * stream pointer unchecked, so they need a successful open first.
 */
#include "reencode/decoder_bridge.h"

#include <algorithm>

namespace h264 {
namespace {

// Calls that other modules than our own may need. Nothing depends on their results.
struct SetUpCall {
  u32 id, value, value_for_sei;
};
constexpr SetUpCall kSetUpCalls[] = {{0x10000, 0, 0},  {0x10001, 0, 0}, {0x10002, 0x400000, 0x400010},
                                     {0x200001, 0, 0}, {0x101B7, 1, 1}, {0x101B5, 0, 0}};
constexpr u32 kDecoderSelectMbData = 0x10096, kDecoderBeforeTaking = 0x1000F;

bool load_from(ModuleLoader& loader, const std::string& folder) {
  // Stops at the first name that loads, so the order of the names is the order of preference.
  return std::ranges::any_of(kDecoderModuleNames,
                             [&](const char* name) { return loader.Load(folder + name); });
}

}  // namespace

bool DecoderBridge::load(OpenDecoderStream entry) {
  open_stream_ = entry;
  if (entry) return true;
  if (!load_from(loader_, module_folder()) && !load_from(loader_, "")) return false;
  open_stream_ = reinterpret_cast<OpenDecoderStream>(loader_.GetSymbol(kDecoderModuleEntry));
  return open_stream_;
}

bool DecoderBridge::open(ReencodeMode mode) {
  // The pointer is about to be overwritten, and the old stream can be freed only through it.
  close();
  stream_ = open_stream_(0, 0, 0);
  if (!stream_) return false;
  for (const SetUpCall& call : kSetUpCalls)
    control(call.id, mode == H264_REENCODE_EXTRACT_SEI ? call.value_for_sei : call.value);
  i32 everything[4] = {-1, -1, -1, 0};
  if (mode == H264_REENCODE_TRANSRATE) control(kDecoderSelectMbData, 0, everything, sizeof everything);
  return true;
}

void DecoderBridge::close() {
  if (!stream_) return;
  // The second step frees the stream, so it has to come last.
  stream_->close_step1(stream_, 0);
  stream_->close_step2(stream_);
  stream_ = nullptr;
}

size_t DecoderBridge::put(std::span<const u8> units) {
  // The count is capped at what was given, so a caller who advances by it stays within the units.
  return std::min<size_t>(stream_->put_data(stream_, units.data(), static_cast<u32>(units.size())),
                          units.size());
}

void DecoderBridge::flush() { stream_->put_data(stream_, nullptr, 0); }

bool DecoderBridge::picture_ready() {
  // Comparing with the whole mask matters: one of the two bits alone is not a ready picture.
  return (control(kDecoderGetStatus) & kDecoderPictureReady) == kDecoderPictureReady;
}

DecoderMbDataReply DecoderBridge::take_picture() {
  u32 unused = 0;
  control(kDecoderBeforeTaking, 0, &unused, sizeof unused);
  // Zeroed first, so a call that fills nothing reads as a reply without blocks.
  DecoderMbDataReply reply{};
  control(kDecoderGetMbData, 0, &reply, sizeof reply);
  return reply;
}

u32 DecoderBridge::control(u32 id, u32 value, void* buffer, u32 size) {
  // The module takes the value before the id, the other way round from this method.
  return stream_->control(stream_, value, id, buffer, size);
}

}  // namespace h264
