/* The smallest host: codes two seconds of a moving ramp to out.264. */
#include <stdarg.h>
#include <stdio.h>
#include <string.h>

#include "h264outvideo/h264outvideo.h"

enum { WIDTH = 640, HEIGHT = 360, RATE = 25, HIGH_PRESET = 5 };

/* Where the stream goes: the library asks for a buffer, fills it and confirms. */
typedef struct File {
  /* Has to stay the first member: request and confirm get the address of this member and cast it
     back to File*. */
  OutputStream stream;
  FILE* file;
  char buffer[65536];
} File;

static int32_t chunk_size(OutputStream* stream) { return sizeof((File*)stream)->buffer; }
static void* request(OutputStream* stream, uint32_t size) {
  File* out = (File*)stream;
  /* After a failed write, null tells the library to stop delivering, and its calls then return 1. */
  return size <= sizeof out->buffer && !ferror(out->file) ? out->buffer : NULL;
}
static void confirm(OutputStream* stream, uint32_t size) {
  File* out = (File*)stream;
  /* A short write needs no check here, since the file's error flag stays set for request and main. */
  fwrite(out->buffer, 1, size, out->file);
}
static int32_t aux_info(OutputStream* stream, uint32_t offset, uint32_t id, void* data, uint32_t size) {
  (void)stream, (void)offset, (void)id, (void)data, (void)size; /* a muxer would take its times here */
  return 0;
}

/* Without a printer for errors nobody learns why a setting is refused. */
static void print_error(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vfprintf(stderr, format, arguments);
  va_end(arguments);
  fputc('\n', stderr);
}
static void* resource(const char* name) {
  return strcmp(name, "err_printf") == 0 ? (void*)print_error : NULL;
}

static int code_pictures(EncoderHandle* encoder) {
  static uint8_t picture[WIDTH * HEIGHT * 3 / 2];
  const uint32_t i420 = H264_FOURCC('I', '4', '2', '0');
  /* Only the chroma keeps this value, which means no colour; the luma is written anew for each
     frame. */
  memset(picture, 128, sizeof picture);
  for (int frame = 0; frame < 2 * RATE; ++frame) {
    /* Luma climbs from 16 to 235 and jumps back: in frame 0 column 219 has 235 and column 220 has
       16. Each frame moves the ramp four columns to the left. */
    for (int i = 0; i < WIDTH * HEIGHT; ++i) picture[i] = (uint8_t)(16 + (i % WIDTH + 4 * frame) % 220);
    if (h264OutVideoPutFrame(encoder, picture, WIDTH, WIDTH, HEIGHT, i420, 0, NULL) != 0) return 1;
  }
  return 0;
}

int main(void) {
  static const OutputStreamFunctions functions = {
      .request = request, .confirm = confirm, .chunk_size = chunk_size, .aux_info = aux_info};
  static File out = {.stream = {.functions = &functions}};
  static OutVideoSettings settings;

  if (h264OutVideoDefaultSettings(HIGH_PRESET, WIDTH, HEIGHT, RATE, 0, resource, &settings, NULL) == 1)
    return 1;
  settings.bit_rate = 1000000;
  if (h264OutVideoChkSettings(resource, &settings, 0) != 0) return 1;

  out.file = fopen("out.264", "wb");
  if (!out.file) return perror("out.264"), 1;
  EncoderHandle* encoder = h264OutVideoNew(resource, &settings);
  int failed = !encoder || h264OutVideoInit(encoder, &out.stream, 0, NULL) != 0;
  if (!failed) {
    failed = code_pictures(encoder);
    /* After a failure the session still has to end, but its remaining pictures are dropped. */
    failed |= h264OutVideoDone(encoder, failed) != 0;
  }
  h264OutVideoFree(encoder);
  failed |= ferror(out.file) != 0;
  /* Closing writes what is still buffered, so it can fail where ferror saw nothing. */
  failed |= fclose(out.file) != 0;
  return failed;
}
