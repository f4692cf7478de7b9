/* H.264/AVC encoder: everything a host calls, hands over and receives. Plain C, also for C++.
 *
 * In short: fill an OutVideoSettings with h264OutVideoDefaultSettings, change what you like, check it with
 * h264OutVideoChkSettings, then New, Init with your OutputStream, PutFrame for each picture, Done, Free. The
 * coded stream and the records that describe it arrive at the OutputStream.
 *
 * Init and PutFrame take a list of `words` beside their `options`: one word, a pointer or a number, for each
 * option that is set and asks for one. Without a list those options are ignored.
 *
 * The functions of one instance are called from one thread at a time. The OutputStream, the printers and the
 * allocator are called from the library's own threads too. From these, and from a PreviewFrame's `complete`,
 * never call PutFrame, Flush or Done: they would wait for themselves.
 *
 * To keep a signal from these threads, block it BEFORE Init, which makes them: they block what the calling
 * thread blocks. Blocked later, it still reaches them, and may end the host. UpdateSettings may make them
 * anew before the first frame, in the same way. */
#ifndef H264OUTVIDEO_H
#define H264OUTVIDEO_H

#include <stddef.h>
#include <stdint.h>

#include "h264outvideo/formats.h"
#include "h264outvideo/settings.h"

#ifdef __cplusplus
extern "C" {
#endif

#define H264_EXPORT __attribute__((visibility("default")))

/* ---- What the host lends --------------------------------------------------------------------------- */

/* Takes a resource name and returns the host's function, or null for the library's own. The callback itself
 * may be null. The library's own printers write errors, warnings and notes to the standard error stream, but
 * not what the check of the settings has to say: without an "err_printf" a refused setting is SILENT. To hear
 * nothing, return a function that does nothing. Lines come without an end of line.
 *   "malloc"      void* (size_t size)             "free"  void (void* block); both or neither
 *   "err_printf", "wrn_printf", "inf_printf"      void (const char* format, ...)
 *   "dbg_printf"  void (void* instance, int level, const char* format, ...)
 *   "prg_printf"  asked for, never called */
typedef void* (*HostResourceCallback)(const char* name);

/* Where the coded stream goes. A host embeds this as the first member of its own object, which lives
 * until h264OutVideoDone. All four functions are required: none may be null. */
typedef struct OutputStream OutputStream;
typedef struct OutputStreamFunctions {
  void* reserved0;
  /* A writable buffer of `size` bytes, or null to refuse: nothing is delivered after that, and PutFrame,
   * Flush and Done return 1. */
  void* (*request)(OutputStream* stream, uint32_t size);
  /* The first `size` bytes of the last requested buffer are part of the stream now. They never
   * belong to two access units. */
  void (*confirm)(OutputStream* stream, uint32_t size);
  void* reserved3;
  /* How many bytes the library requests at a time. With 0 or less the bytes are thrown away. */
  int32_t (*chunk_size)(OutputStream* stream);
  /* A record about the current position, see AuxInfoId: `size` bytes, valid for the call. `offset` is 0,
   * and the result is ignored. A two-pass stream answers its requests here, see MultipassRequest. */
  int32_t (*aux_info)(OutputStream* stream, uint32_t offset, uint32_t id, void* data, uint32_t size);
} OutputStreamFunctions;
struct OutputStream {
  const OutputStreamFunctions* functions;
};

/* ---- Records about an access unit ------------------------------------------------------------------ */

/* In the order of delivery. The records up to H264_AUX_BUFFERING_PERIOD come before the bytes of the access
 * unit, the others after them. A bare NAL unit, such as the end of the sequence, has only the last two.
 * Those on picture timing and buffering periods also come where the message itself is left out: without HRD
 * parameters, without VUI, or with live_mode.
 *
 * Access units arrive in coding order. With interlace_mode 1 each field is one. */
typedef enum AuxInfoId {
  H264_AUX_SEQUENCE = 0x1B3,              /* AuxSequenceInfo, with a sequence parameter set */
  H264_AUX_GROUP_OF_PICTURES = 0x1B8,     /* AuxGopInfo, with a sequence parameter set */
  H264_AUX_PARAMETER_SET = 0x1F001000,    /* AuxParameterSetInfo, with a picture parameter set */
  H264_AUX_PICTURE = 0x100,               /* AuxPictureInfo */
  H264_AUX_PICTURE_TIMING = 0x1F001001,   /* AuxPictureTimingInfo, with a picture timing message */
  H264_AUX_BUFFERING_PERIOD = 0x1F001002, /* AuxBufferingPeriodInfo, with a buffering period message */
  H264_AUX_STATISTICS = 0xF000001,        /* AuxStatisticsInfo */
  H264_AUX_BUFFER = 0xF000002,            /* AuxBufferInfo */
  H264_AUX_USER_BYTES = 0xF000000,        /* the FrameUserInfo that came with the frame */
  H264_AUX_CODING = 0xF0009,              /* AuxCodingInfo */
  H264_AUX_TIMESTAMPS = 0xF0001           /* AuxTimestampInfo */
} AuxInfoId;

typedef struct AuxSequenceInfo {
  uint32_t reserved0;
  uint32_t frame_rate_code; /* 1 23.976, 2 24, 3 25, 4 29.97, 5 30, 6 50, 7 59.94, 8 60; 0 another rate */
  uint32_t bit_rate;        /* bit/s: measured so far, at first that of the settings */
  uint32_t max_bit_rate;    /* bit/s */
  uint32_t pulldown_mode;   /* video_pulldown_flag of the settings */
  uint32_t cpb_bytes;       /* size of the decoder's buffer */
} AuxSequenceInfo;

typedef struct AuxGopInfo {
  uint32_t reserved0;
  uint32_t size_code;        /* 16 */
  uint32_t max_intra_period; /* frames: idr_interval of the settings */
  uint32_t reordering_delay; /* B pictures between two references, plus 1 */
  uint32_t idr_period;       /* in intra periods: idr_frequency of the settings */
  uint32_t is_idr;
  uint32_t reserved6[31];
} AuxGopInfo;

typedef struct AuxParameterSetInfo {
  uint32_t reserved0[3];
  uint32_t pps_offset; /* bytes from the start of the unit to the first picture parameter set */
  uint32_t reserved4[4];
} AuxParameterSetInfo;

typedef struct AuxPictureInfo {
  uint32_t picture_code; /* 1 I, 2 P, 3 B; 4 a reference B picture, when bit 0 of custom_bit_flags is set */
  uint32_t frame_number; /* time of display in frames, from timestamp_offset on */
  uint32_t repeat_flag;  /* 1 when a field or the frame is shown again: pic_struct 5 to 8 */
  uint32_t reserved3;
  uint32_t top_field_first; /* as the settings say; with pulldown, pic_struct tells */
  uint32_t frame_picture;   /* 0 when the picture is coded as two fields */
} AuxPictureInfo;

/* As in the message, but the delays are in fields even with double_units_in_tick. The time code needs
 * write_timestamps. */
typedef struct AuxPictureTimingInfo {
  uint32_t cpb_removal_delay; /* fields, as the next one */
  uint32_t dpb_output_delay;
  uint32_t pic_struct;
  uint32_t reserved3[5];
  uint32_t counting_type;
  uint32_t reserved9[3];
  uint32_t frames;
  uint32_t seconds;
  uint32_t minutes;
  uint32_t hours;
  uint32_t reserved16[2];
} AuxPictureTimingInfo;

typedef struct AuxBufferingPeriodInfo {
  uint32_t seq_parameter_set_id;
  uint32_t initial_cpb_removal_delay; /* 90 kHz, as the next one */
  uint32_t initial_cpb_removal_delay_offset;
  uint32_t reserved3[11];
} AuxBufferingPeriodInfo;

/* Of the session so far, this access unit included. A kbit is 1000 bits. */
typedef struct AuxStatisticsInfo {
  uint32_t frames_received;
  uint32_t frames_coded;
  uint32_t encoding_ms; /* since h264OutVideoInit */
  uint32_t reserved3;
  double coded_kbits;
  double average_kbits_per_second;
  double frames_per_second; /* speed of coding */
  double psnr_picture[4];   /* dB: Y, U, V, all; of the last picture. 0 without calc_quality */
  double psnr_overall[4];
  double min_qp; /* of the last picture, as the next two */
  double max_qp;
  double average_qp;
  uint32_t reserved32[2];
  uint32_t picture_pure_ms; /* encoding time of this access unit, without waiting */
  uint32_t picture_ms;      /* since the access unit before */
  uint32_t reserved36[2];
} AuxStatisticsInfo;

/* The decoder's buffer. Unlike the settings, this tells the part that is FILLED. */
typedef struct AuxBufferInfo {
  int32_t fullness_before; /* before and after this picture is taken out, in fullness_units */
  int32_t fullness_after;
  uint32_t cpb_removal_delay; /* fields */
  uint32_t fullness_units;    /* vbv_buffer_units of the settings: 0 percent, 1 bits, 2 ticks of 90 kHz */
  uint32_t cpb_size;          /* bits */
  uint32_t reserved5[7];
} AuxBufferInfo;

typedef struct AuxCodingInfo {
  int32_t planned_qp;
  int32_t coding_passes;  /* more than 1 when the picture was coded again */
  int32_t write_passes;   /* how often the picture was written */
  int32_t planned_bits;   /* after the last coding pass */
  int32_t slice_bits;     /* as written */
  int32_t planned_level;  /* buffer fullness in bits when the picture was planned */
  int32_t written_level;  /* ... and when it was written */
  int32_t planned_margin; /* planned_level - planned_bits */
  int32_t written_margin; /* written_level - slice_bits */
} AuxCodingInfo;

/* Closes every access unit. The first picture is shown at timestamp_offset frames, or at the time of its
 * FrameUserInfo. With B pictures the DTS begin before that, so they may be BELOW 0: see normalize_dts. Both
 * fields of a frame have the same DTS and PTS, and a bare NAL unit has those of the picture before it. */
typedef struct AuxTimestampInfo {
  uint32_t size;         /* bytes of the access unit */
  uint16_t picture_code; /* as in AuxPictureInfo; 0 for a bare NAL unit */
  uint16_t sequence;     /* 3 with a sequence parameter set, else 0; with compressed input always 0 */
  uint32_t reserved2[2];
  int64_t dts; /* 27 MHz */
  int64_t pts; /* 27 MHz */
} AuxTimestampInfo;

#ifdef __cplusplus
#define H264_STATIC_ASSERT static_assert
#else
#define H264_STATIC_ASSERT _Static_assert
#endif
H264_STATIC_ASSERT(sizeof(AuxSequenceInfo) == 24, "fixed size");
H264_STATIC_ASSERT(sizeof(AuxGopInfo) == 148, "fixed size");
H264_STATIC_ASSERT(sizeof(AuxParameterSetInfo) == 32, "fixed size");
H264_STATIC_ASSERT(sizeof(AuxPictureInfo) == 24, "fixed size");
H264_STATIC_ASSERT(sizeof(AuxPictureTimingInfo) == 72, "fixed size");
H264_STATIC_ASSERT(sizeof(AuxBufferingPeriodInfo) == 56, "fixed size");
H264_STATIC_ASSERT(sizeof(AuxStatisticsInfo) == 152, "fixed size");
H264_STATIC_ASSERT(sizeof(AuxBufferInfo) == 48, "fixed size");
H264_STATIC_ASSERT(sizeof(AuxCodingInfo) == 36, "fixed size");
H264_STATIC_ASSERT(sizeof(AuxTimestampInfo) == 32, "fixed size");
#undef H264_STATIC_ASSERT

/* ---- Starting a session ---------------------------------------------------------------------------- */

/* Options of h264OutVideoInit. Each one that says "word" takes the next word of the list, in this order. The
 * four of the passes exclude each other, and work with bit_rate_mode 0 and 2. The instance keeps the words,
 * and a second pass through a stream, for its later sessions: they must live until they are given anew, or
 * until h264OutVideoFree. */
#define H264_INIT_PASS_MASK 0xF00u
#define H264_INIT_STREAM_PASS1 0x900u /* word: MultipassStream*; first pass */
#define H264_INIT_STREAM_PASS2 0xF00u /* word: MultipassStream*; second pass; first, if it is empty */
/* Two passes through the file avcstat.log in the WORKING DIRECTORY. Without such a file the session is a
 * first pass and writes it. Any file of that name, also one of another clip or process, makes it a second
 * pass, whose h264OutVideoDone deletes the file. A damaged one gives an error line, and a first pass that
 * writes it anew. */
#define H264_INIT_FILE_PASS 0x800u
#define H264_INIT_RANGE_PASS 0x400u    /* word: StatisticsRange*, copied */
#define H264_INIT_CHAPTERS 0x1000u     /* word: ChapterEntry* */
#define H264_INIT_PREVIEW_HOOK 0x2000u /* word: DecodedPictureHook */

/* An OutputStream that keeps the statistics of the first pass. Only its aux_info is called:
 *   first pass     PREPARE, BEGIN, a WRITE for each access unit, END
 *   second pass    HAS_STATISTICS, GET_SIZE, READ, END, and then all that the first pass asks
 * BEGIN starts an empty store: what was kept before it can go. Both passes take the same pictures, and
 * both deliver a whole stream. */
typedef OutputStream MultipassStream;
typedef enum MultipassRequest {
  H264_PASS_BEGIN = 0x100001,
  H264_PASS_HAS_STATISTICS = 0x100002, /* returns 0 when statistics are stored */
  H264_PASS_END = 0x100003,
  H264_PASS_WRITE = 0x100004, /* data, size: statistics of the access unit just delivered */
  H264_PASS_READ = 0x100005,  /* data, size: fill with the stored statistics */
  H264_PASS_PREPARE = 0x100007,
  H264_PASS_GET_SIZE = 0x100009 /* data: uint32_t that takes the size of the stored statistics */
} MultipassRequest;

/* Codes a part of the clip again, in a further session of an instance that has run H264_INIT_STREAM_PASS2.
 * There is a record for each access unit, in coding order; a count of 0 means all the rest. */
typedef struct StatisticsRange {
  int32_t first_record;
  int32_t record_count;
} StatisticsRange;

/* A frame that becomes an I picture; frames count from timestamp_offset. A list of these ends with the frame
 * number H264_CHAPTERS_END. */
typedef struct ChapterEntry {
  uint32_t frame;
  uint32_t flags;
} ChapterEntry;
#define H264_CHAPTERS_END 0xFFFFFFFFu
#define H264_CHAPTER_SCENE_CUT 0x10u   /* the regular I picture before it keeps its distance */
#define H264_CHAPTER_SECOND_CODE 0x20u /* it is an IDR picture */

/* A frame of compressed input. The hook is called behind each one that modes 1 and 3 deliver, with half its
 * tag as the time. Reference pictures of mode 3 come with the samples that a decoder of the output shows,
 * from the top left corner to the right and the bottom crop; all others with zeroes. Above 8 bits a sample
 * takes two bytes. The samples are valid for the call. Beyond 8192 x 4352 samples the size is 0. */
typedef struct DecodedPictureInfo {
  int32_t width;
  int32_t height;
  uint32_t fourcc;      /* "I420", "I422" or "I444" */
  int32_t picture_type; /* 0 I, 1 P, 2 B */
  const void* picture;  /* planes one after the other */
  uint32_t reserved0[3];
  int32_t stride; /* samples */
  uint32_t reserved1[5];
} DecodedPictureInfo;
typedef void (*DecodedPictureHook)(const DecodedPictureInfo* picture, int32_t time, int32_t bit_depth,
                                   int32_t one);

/* ---- Handing over a picture ------------------------------------------------------------------------ */

/* The picture may have any fourcc and size of formats.h, and both may change from frame to frame. The
 * library converts it to the format, depth and range of the settings, and stretches it to their size, before
 * the call returns. Samples arrive unchanged where only the layout differs; those above the depth's maximum
 * are limited to it. RGB is converted with the matrix that the stream names (see colour_primaries in
 * settings.h). Where that is unspecified it is BT.709 above 720 pixels of width, else BT.601. YUV keeps its
 * own, also when it is scaled: name it in the settings.
 * A picture with an unknown fourcc, a size that its fourcc can't have, a missing plane or a stride shorter
 * than a row is refused, and the session goes on. */
typedef struct InputVideoPlane {
  uint8_t* data;  /* the top row; only read */
  int32_t stride; /* bytes; negative for a picture stored upside down; 0, in one buffer only: the default */
  int32_t width;  /* pixels of the picture, in plane 0 only; an odd size is rounded down and written back */
  int32_t height;
} InputVideoPlane;

typedef struct InputVideoFrame {
  InputVideoPlane plane[4]; /* in the order of formats.h; plane 0 alone: all of them in one buffer */
  uint32_t fourcc;          /* first character in the lowest byte */
  uint32_t reserved;
  void* context; /* the host's */
  /* Null, or called before the call returns; not without a session. */
  void (*release)(struct InputVideoFrame* frame);
} InputVideoFrame;

/* Options of a frame. Each one that says "word" takes the next word of the list, in this order. Words
 * marked "stays" are used for the following frames too, until they are replaced (also by 0) or the session
 * ends: what they point to must live that long. All others are done with when the call returns. */
#define H264_FRAME_SOURCE_PREVIEW 0x8u         /* word: PreviewFrame*, stays */
#define H264_FRAME_RECON_PREVIEW 0x2000u       /* word: PreviewFrame*, stays */
#define H264_FRAME_IDR_USER_DATA 0x10000u      /* word: UserDataRecord*, written with the next IDR picture */
#define H264_FRAME_USER_DATA 0x20000u          /* word: UserDataRecord*, written with this picture */
#define H264_FRAME_BUFFER_LEVEL 0x1000000u     /* word: BufferLevel* */
#define H264_FRAME_USER_INFO 0x10000000u       /* word: FrameUserInfo*, stays */
#define H264_FRAME_FIELD_OFFSET 0x40000000u    /* word: uint32_t*, fields that all times skip from here on */
#define H264_FRAME_PIC_STRUCT 0x80000000u      /* word: uint32_t*, pic_struct 0 to 8; video_pulldown_flag 6 */
#define H264_FRAME_TAG 0x100000u               /* word: a number; without effect */
#define H264_FRAME_SIDE_INFO 0x40000u          /* word: ReencodeSideInfo* */
#define H264_FRAME_FORCE_KEY_PICTURE 0x800000u /* an IDR picture */

/* Takes a copy of the source as it was converted, or of the coded picture: in any fourcc of formats.h, at the
 * size of the settings or scaled up. It is filled from another thread once the picture is coded, maybe long
 * after the call, and has to stay until then. One that stays for several frames is filled again for each:
 * read it in `complete`. */
typedef struct PreviewFrame {
  uint32_t width; /* pixels */
  uint32_t height;
  uint32_t fourcc;
  uint32_t flags;    /* H264_PREVIEW_FILLED is set when the picture was filled, cleared when it wasn't */
  uint8_t* plane[4]; /* each plane of the format, even in one buffer */
  int32_t stride[4]; /* bytes; 0 is no default here */
  void (*complete)(struct PreviewFrame* frame); /* called after a fill, or null */
} PreviewFrame;
#define H264_PREVIEW_FILLED 0x120u

/* A user-data SEI message, in a list. Copied before the call returns; the library writes into the first
 * record. An invalid one is left out, with an error line. All are dropped when stream_type is 0 or 3, and the
 * presets of camera and studio formats carry only what their format has room for. A list that waits for an
 * IDR picture is replaced by the next such list.
 *
 * Presets 18, 19, 78 to 82 and 104 to 106 carry a time code and ancillary data in place of the messages. They
 * come in unregistered records of at least 16 bytes: "UMID", any byte, "TIME", and the picture's frames,
 * seconds, minutes and hours in BCD (without it the library counts); "UMID", any byte, "BINA", and four bytes
 * of binary groups; or "VANC" and up to 5760 bytes (2880 with 720 lines, 483 with presets 80 and 81). */
typedef struct UserDataRecord {
  uint32_t type; /* 1 registered (ITU-T T.35), from its country code on; 2 unregistered, from its UUID on */
  uint32_t size; /* bytes */
  uint8_t* data;
  uint32_t state; /* the library's */
  struct UserDataRecord* next;
  uint32_t field; /* with field pictures: 0 the first, 1 the second, 2 both. Frames take 0 and 2 */
  uint32_t flags; /* the library's */
} UserDataRecord;

/* Read, but without effect: the buffer model goes on as it is. */
typedef struct BufferLevel {
  uint32_t reserved;
  int32_t level;
} BufferLevel;

/* Travels with the frame and comes back with its access unit. The library keeps the POINTER and copies the
 * record anew at every later frame: it must live on, and a host that leaves the time alone gives them all
 * the same one. */
typedef struct FrameUserInfo {
  int64_t time; /* becomes the PTS of the picture, and the DTS moves along; it can't be left out */
  uint32_t host[3];
  uint32_t time_unit; /* 1: 27 MHz, else 100 ns */
} FrameUserInfo;

/* What comes along with, or in place of, a picture. */
typedef struct ReencodeSideInfo {
  uint16_t kind; /* H264_SIDE_COMPRESSED or H264_SIDE_PRECODED; others are refused */
  uint16_t mode; /* ReencodeMode, for compressed input; every other value is taken as 3 */
  uint32_t size; /* bytes at data, for a pre-coded access unit */
  void* data;    /* ReencodeInputChunk*, null for an empty chunk; or the bytes of the access unit */
  /* Usually null, and no list of chunks. Only a fourth record is read, in modes 1 and 3 and with a preview
   * option: when its kind has the bit H264_SIDE_PREVIEW_PICTURE, its data is a DecodedPictureInfo with 8-bit
   * samples, which is copied into the preview frames during the call. Its fourcc tells the chroma format,
   * whatever the stream has: "I422", "I444", and anything else is taken, and written back, as "I420". */
  struct ReencodeSideInfo* next;
} ReencodeSideInfo;
#define H264_SIDE_COMPRESSED 1 /* the frame is a piece of an H.264 byte stream */
/* The frame is a finished access unit, as this preset writes it. Only with presets 18, 19, 33, 34, 72, 82 and
 * 86 to 95; with others it is dropped, or spoils the stream. */
#define H264_SIDE_PRECODED 9
#define H264_SIDE_PREVIEW_PICTURE 2

/* Compressed input. Every mode needs tw_avcdecoder.so, beside the library or where the system looks.
 *
 * Frames arrive at the OutputStream on the host's thread, a pair of fields as one unit, without the records
 * of sequence, parameter set and SEI. What is left of the input is delivered by h264OutVideoDone, an abort, a
 * change of mode and a frame without side information, but not by h264OutVideoFlush without abort. After a
 * change, pictures of the library's own go on with an IDR picture and new parameter-set ids. The buffer model
 * only follows compressed input: no conformance is promised.
 *
 * A call that drops input returns 1, and one error line names the cause. The pictures before it are
 * delivered, none in part. The rest of the chunk is still used, and so is a frame whose change of mode
 * revealed the loss. */
typedef enum ReencodeMode {
  /* The same NAL units behind four-byte start codes, of any profile, damaged ones too; without the types 0,
   * 10, 11 and 13 to 31. Data partitions (2 to 4) are dropped as an error. */
  H264_REENCODE_PASS_THROUGH = 1,
  /* The frame also has a picture, which is coded the ordinary way. The last user-data payload of each SEI
   * unit (its first 8188 bytes) joins the picture's H264_FRAME_USER_DATA, behind the host's records. End a
   * chunk that has nothing behind its SEI with a start code, or the payload joins the next picture. */
  H264_REENCODE_EXTRACT_SEI = 2,
  /* Keeps size, picture types, modes and vectors, raises the quantisers towards bit_rate, and writes the
   * settings' entropy_coding_mode. Little but the residual of B pictures shrinks; an input below the rate is
   * padded up to it. Where the rate is missed by more than a tenth, a warning line tells so when the
   * session ends. Of the input's SEI only the field order of frames stays. It begins with the first I picture
   * behind SPS and PPS, and after an error goes on with the next IDR picture.
   *
   * Takes Baseline to High 4:2:2 with 8 to 10 bits. Refuses slice groups, arbitrary slice order, redundant
   * slices, data partitions, SP and SI slices, 4:0:0, 4:4:4, unequal depths, lossless coding, a QP below 0, a
   * field without its partner, slices of one picture with different PPS, gaps in frame_num, and pictures or
   * numbers of reference frames beyond the largest level. */
  H264_REENCODE_TRANSRATE = 3
} ReencodeMode;

/* Any piece of a byte stream with start codes; it is used up before the call returns. A NAL unit ends at the
 * next start code, or with an empty chunk. That is an end of sequence too: it belongs behind a whole frame.
 */
typedef struct ReencodeInputChunk {
  /* Comes back as the PTS, in fields, of each picture whose last slice ends in this chunk: true times need a
   * chunk for every picture. The first one of the session has 2 * timestamp_offset, and each frame 2 more. A
   * FrameUserInfo is ignored here: behind pictures that have one, go on from its time, in fields. The library
   * counts the DTS itself, by the frame rate and the B pictures of the settings (reordering_delay,
   * b_slice_reference, b_slice_pyramid), which should be like the stream's. Where that is reordered further,
   * the DTS follow its tags, in uneven steps. */
  uint32_t tag;
  int32_t length;
  const uint8_t* data;
} ReencodeInputChunk;

/* ---- Functions ------------------------------------------------------------------------------------- */

typedef struct EncoderHandle EncoderHandle;

/* Options of a check. */
#define H264_CHECK_CORRECT 1u    /* correct what is wrong instead of refusing it */
#define H264_CHECK_AUTO_LEVEL 2u /* raise level_id to what the settings need */

/* Fills `settings` for a preset: 0 Baseline, 2 Main, 5 High, 6 High 10, 7 High 4:2:2, or one that
 * `h264encode --list-presets` lists. An id that isn't in use gives preset 0, as settings->video_type tells.
 * `interlace_mode` as in the settings; `name`, or null, takes the preset's name, a constant.
 *
 * Returns 1 when it fails, also for a frame rate that the preset doesn't have, and, without an error line,
 * for pictures beyond level 5.2: larger than 4096x2304, or too many a second. Else 0, or 4 when the preset
 * demands another size or interlace_mode. But not every change gives 4: read the size, interlace_mode and
 * frame_rate that the record holds. */
H264_EXPORT int32_t h264OutVideoDefaultSettings(int32_t video_type, int32_t width, int32_t height,
                                                double frame_rate, int32_t interlace_mode,
                                                HostResourceCallback get_rc, OutVideoSettings* settings,
                                                const char** name);

/* Checks the settings. Returns 0, 4 when values were corrected, or 1 when they were refused. Even with 0 the
 * record may have changed: rates are rounded, odd sizes made even, fields that follow from others are set,
 * interlace_mode becomes 0 where the level has no fields, and H264_CHECK_CORRECT sets what the preset pins.
 */
H264_EXPORT int32_t h264OutVideoChkSettings(HostResourceCallback get_rc, OutVideoSettings* settings,
                                            uint32_t options);

/* Trades speed for quality: level 0 is the fastest, 15 the most thorough, 9 the default. Sets the fields of
 * search and decisions (none with another level; 0 to 2 also switch off the loop filter), then checks the
 * settings with both options, silently: call it before making changes of your own. The last two words aren't
 * read. */
H264_EXPORT void h264OutVideoPerformance(OutVideoSettings* settings, int32_t level, uint32_t reserved0,
                                         uint32_t reserved1);

/* The settings that belong to the first SPS and PPS in `headers`, `size` bytes of a stream with start codes.
 * What these don't tell comes from the generic preset of their profile. Returns 0 or 1. */
H264_EXPORT int32_t h264OutVideoConfigureFromHeaders(HostResourceCallback get_rc, const uint8_t* headers,
                                                     uint32_t size, OutVideoSettings* settings);

/* Writes the parameter sets of a stream with these settings, with start codes. It doesn't check the settings:
 * only those that h264OutVideoChkSettings has accepted give the stream's own. `size` holds the bytes of the
 * buffer and takes the bytes needed, also when the buffer is too small or null. Returns 0 or 1. */
H264_EXPORT int32_t h264OutVideoGetParSets(void* reserved, OutVideoSettings* settings, uint8_t* buffer,
                                           uint32_t* size);

/* An instance with a copy of these settings; null when the check refuses them, or without memory. */
H264_EXPORT EncoderHandle* h264OutVideoNew(HostResourceCallback get_rc, const OutVideoSettings* settings);

/* Takes null too. A session that still runs delivers nothing more. */
H264_EXPORT void h264OutVideoFree(EncoderHandle* handle);

/* Starts a session; an instance can run one after the other. `options` is a set of H264_INIT_..., `words`
 * their list, or null. Returns 0, 6 when there is no memory, or 1, also while a session runs. */
H264_EXPORT int32_t h264OutVideoInit(EncoderHandle* handle, OutputStream* stream, uint32_t options,
                                     const uintptr_t* words);

/* Takes a picture to be coded, in display order; waits while the input queue is full. `options` is a set of
 * H264_FRAME_..., `words` their list, or null. Returns 0, or 1 when the picture was refused, there is no
 * session or the stream has refused bytes. */
H264_EXPORT int32_t h264OutVideoPutFrameV(EncoderHandle* handle, InputVideoFrame* frame, uint32_t options,
                                          const uintptr_t* words);

/* The same for a picture in one buffer; `stride` is that of its first plane, in bytes. */
H264_EXPORT int32_t h264OutVideoPutFrame(EncoderHandle* handle, uint8_t* data, int32_t stride, uint32_t width,
                                         uint32_t height, uint32_t fourcc, uint32_t options,
                                         const uintptr_t* words);

/* Changes the settings of a session, or between two. It doesn't check them: call h264OutVideoChkSettings.
 * Until a session has taken a frame, all that can change does so at once, to any bit_rate_mode. Later:
 *
 * At once, with the next picture that is put: motion search (me_subpel_mode, inter_search_shape), the loop
 * filter, the intra masks, and the effort of decisions.
 *
 * With the next IDR picture that is put: rates, buffer and size limits, quantisers, entropy_coding_mode,
 * references, search_range, weighted prediction, frame rate, aspect ratio, colour description and
 * timestamp_offset. No IDR picture is made for it: see H264_FRAME_FORCE_KEY_PICTURE. Keep the session's
 * timestamp_offset, or all times JUMP, maybe back. bit_rate_mode can only go between 0 and 2; with any other
 * change of it the rates and the buffer stay too.
 *
 * With the next picture that is put: deinterlacing_mode, and the range and matrix that pictures are converted
 * to. The stream tells those two with its next IDR picture, so force a key picture along with the change.
 *
 * Leave adaptive_quant_strength and motion_search_pattern alone while a session runs: they need a new one.
 * The other fields are ignored.
 *
 * A frame rate that the instance's level can't carry is refused, and an error names the highest one; a
 * variable bit rate and its buffer are brought down to the level's limits, without a word. A lower bit rate
 * wants a smaller bit_rate_buffer_size too, or few bits are left for the first seconds. When a constant rate
 * rises, its buffer grows with it until the session ends; where the level has no room for that, nothing
 * changes and an error names the highest rate. A second pass leaves its plan for a new average rate or mode,
 * and codes the rest as a first. Compressed input keeps the rate that it began with. Returns 0 or 1. */
H264_EXPORT int32_t h264OutVideoUpdateSettings(EncoderHandle* handle, const OutVideoSettings* settings);

/* Delivers all pictures that are still being coded, or drops them when `abort` is set. The session goes on,
 * with an IDR picture. Returns 0, or 1 without a session or once the stream has refused bytes. */
H264_EXPORT int32_t h264OutVideoFlush(EncoderHandle* handle, uint32_t abort);

/* Delivers the rest, or drops it when `abort` is set, ends the session and prints a summary as notes. Returns
 * 0, or 1 when the stream has refused bytes or lacks a picture that was accepted. */
H264_EXPORT int32_t h264OutVideoDone(EncoderHandle* handle, uint32_t abort);

/* AuxBufferInfo::fullness_after of the last picture that was delivered; -1 without a handle. */
H264_EXPORT int32_t h264OutVideoGetVBVState(EncoderHandle* handle);

/* Always 0. */
H264_EXPORT int32_t h264OutVideoGetMaxBitrate(void);

/* Id 1 gives a ProductInfoFunction, every other id null. */
H264_EXPORT void* h264OutVideoGetAPIExt(uint32_t id);

/* Ids: 1 product name, 2 and 3 interface numbers (int32_t), 4 version, 5 platform. The texts come without a
 * terminating zero: pass 64 bytes of zeroes. Returns 0 or 1. */
typedef int32_t (*ProductInfoFunction)(uint32_t id, void* out);

#ifdef __cplusplus
}
#endif

#endif
