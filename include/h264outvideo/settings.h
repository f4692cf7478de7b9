/* The settings record of the encoder. h264OutVideoDefaultSettings fills it for a preset and a picture format,
 * the host changes what it likes, and h264OutVideoChkSettings checks and corrects it.
 *
 * The record is a binary interface of 8316 bytes, little-endian and aligned to 4 bytes. A field is off at 0,
 * and a flag comes back from a check as 0 or 1. Reserved bytes stay 0. A comment gives a field's range last;
 * presets narrow these, and pin some fields. settings_fields.h lists the fields as a table. */
#ifndef H264OUTVIDEO_SETTINGS_H
#define H264OUTVIDEO_SETTINGS_H

#include <stddef.h>
#include <stdint.h>

/* Eight-byte fields are aligned to 4 bytes: read and write them by value, never through a pointer. */
typedef double H264F64 __attribute__((aligned(4)));
typedef int64_t H264I64 __attribute__((aligned(4)));

typedef struct OutVideoSettings {
  /* Coding core. */

  /* 0 Baseline, 1 Main, 2 Extended (coded as Main), 3 High, 4 High 10, 5 High 4:2:2; 0..5. */
  int32_t profile_id;
  /* Level times ten: 10, 16 (level 1b), 11, 12, 13, 20, 21, 22, 30, 31, 32, 40, 41, 42, 50, 51, 52; 100: the
     check chooses it. The defaults hold the level of their own size and rates: set 100 when you raise
     those. */
  int32_t level_id;
  /* Longest distance between I pictures, in frames; 1: I pictures alone, 0: no regular ones. idr_frequency
     says which of them are IDR pictures; 0..300. */
  int32_t idr_interval;
  /* Most B pictures in a row, plus one. 0 is read as 1, more than 8 as 8; 1..11 (Baseline: 1). */
  int32_t reordering_delay;
  uint8_t reserved_010[4];
  /* 0 progressive, 1 field pictures, 2 MBAFF. Only 1 keeps the fields of the input apart when it is scaled or
     its chroma resampled. Outside the levels 2.1 to 4.1 the check sets it to 0. For pictures of less than
     397 macroblocks (352x288 has 396) or more than 8192 it does so too, or refuses it. */
  int32_t interlace_mode;
  /* Width of the coded pictures, in pixels; even. Input of another size is scaled to it. */
  int32_t def_horizontal_size;
  /* Height of the coded frames, in lines; even. Interlaced 4:2:0 is shown with a multiple of 4: the last line
     is repeated for it. */
  int32_t def_vertical_size;
  /* Frames per second; 14.99, 23.976, 29.97 and 59.94 are the rates with 1001. The defaults cut other rates
     to two decimals: for an exact fraction set this again, with time_scale and num_units_in_tick. A few, such
     as 19.99, still come out a millionth off. */
  H264F64 frame_rate;
  /* Reference frames kept. B pictures need 2; with b_slice_reference at least half the reordering_delay, and
     fewer than 3 count as 3; 0..16. */
  int32_t num_reference_frames;
  /* Motion search range in pixels; 0: no search; below 5: whole samples only, as with me_subpel_mode 0;
     0..8191, at most what the level allows. */
  int32_t search_range;
  /* Flag: decisions count bits exactly, in the pictures that fast_rd_optimization names. */
  int32_t use_rd_optimization;
  /* Upper limit of active list-0 references; 0 = no limit; 0..31. */
  int32_t max_l0_active;
  /* Upper limit of active list-1 references; 0 = no limit; 0..31. */
  int32_t max_l1_active;
  /* Quantiser of I pictures with bit_rate_mode 1; mode 4 starts from it, mode 3 hardly heeds it; 0..51. */
  int32_t quant_pI;
  /* Quantiser of P and reference B pictures; with bit_rate_mode 3 the quality that is aimed at; 0..51. */
  int32_t quant_pP;
  /* Quantiser of the other B pictures; with bit_rate_mode 3 its distance from quant_pP counts; 0..51. */
  int32_t quant_pB;

  /* Rate control and hypothetical reference decoder. */

  /* 0 constant bit rate, 1 constant quantiser, 2 variable bit rate, 3 target quality, 4 fixed size for each
     picture. The presets of intra formats always work as 4, those with a variable rate (86, 93 to 95, 104,
     105) without padding; with any other preset 4 works as 1; 0..4. */
  int32_t bit_rate_mode;
  /* Size of the decoder's buffer (CPB): bytes with vbv_buffer_units 0, else bits. At least four pictures at
     max_bit_rate. It doesn't follow a change of the rates, and a decoder waits for most of it to fill before
     it shows the first picture; 0..268435454 bytes or 0..2147483647 bits. */
  int32_t bit_rate_buffer_size;
  /* Average bit rate, bits per second. With bit_rate_mode 2 it is that of the whole session: a live channel
     may take max_bit_rate for long behind a calm hour. Without hrd_maintain, a rate above the level's limit
     is lowered to that in silence; 1..2147483647. */
  int32_t bit_rate;
  /* Peak bit rate, at which the decoder's buffer fills, bits per second. The check makes it bit_rate with
     bit_rate_mode 0, and rounds it down to what the stream can say. With bit_rate_mode 3 the peak is never
     below bit_rate: lower both; 1..2147483647. */
  int32_t max_bit_rate;
  /* 0: 16x16 partitions only; 1: also 16x8, 8x16 and 8x8; 0..1. */
  int32_t inter_search_shape;
  /* 0 CAVLC, 1 CABAC; 0..1 (Baseline: 0). */
  int32_t entropy_coding_mode;
  /* Differences are measured after a Hadamard transform: 0 never, 1 always, 2 in reference pictures; 0..2. */
  int32_t use_hadamard_transform;
  /* Sample aspect ratio, horizontal. One within 2 % of a predefined ratio becomes that, unless
     extended_sar is set; -1 = not set; -1..65535, 0 excluded. */
  int32_t sar_width;
  /* Sample aspect ratio, vertical; -1 = not set; -1..65535, 0 excluded. */
  int32_t sar_height;
  /* VUI video_format: 0 component, 1 PAL, 2 NTSC, 3 SECAM, 4 MAC, 5 unspecified; -1: by frame rate and
     height; -1..5. */
  int32_t video_format;
  /* VUI video_full_range_flag, 0 or 1; 2: as convert_pixel_range makes the stream. It changes no sample. Most
     presets of intra formats set 1 and leave the samples in video range: players then show too little
     contrast, unless convert_pixel_range is 2, or 4 for full-range input; 0..2. */
  int32_t video_full_range;
  /* Duration of a frame, in units of time_scale. The check sets both from frame_rate where they disagree with
     it; 1..270000000. */
  int32_t num_units_in_tick;
  /* Time units in a second; 1..27000000. */
  int32_t time_scale;
  /* The decoder's buffer when the first picture is taken out, in vbv_buffer_units: with 0 and 1 the part that
     is still FREE, with 2 the time that it has been filling. */
  int32_t vbv_buffer_fullness;
  /* The same for the end of the stream, which rate control aims at; 100 percent free, or 0 ticks: no
     aim. */
  int32_t vbv_buffer_fullness_trg;
  /* Unit of buffer fullness: 0 percent, 1 bits, 2 ticks of 90 kHz. bit_rate_buffer_size is in bytes with 0,
     else in bits. Set both fullnesses along with it: their defaults, 10 and 100, are meant as percent, and
     ruin the picture as bits or ticks; 0..2. */
  int32_t vbv_buffer_units;
  /* cpb_removal_delay of the first picture, in fields: for a stream that continues another one. */
  int32_t cpb_removal_delay;
  uint8_t reserved_08c[12];
  /* HRD bit_rate_scale: max_bit_rate is a multiple of 2^(6 + scale). 0: the check chooses it; 0..15. */
  int32_t bit_rate_scale;
  /* HRD cpb_size_scale: the buffer is a multiple of 2^(4 + scale) bits. 0: the check chooses it; 0..15. */
  int32_t cpb_size_scale;
  /* Largest access unit, in bits, of I, P, B and reference B pictures; 0: no limit. A larger one is coded
     again, much more coarsely: a limit that many P pictures meet leaves part of the rate unused. Not with
     bit_rate_mode 1. */
  int32_t max_frame_size[4];
  /* Flag: keep to the decoder's buffer and max_bit_rate, and write HRD parameters. Needed by bit_rate_mode 0,
     cleared with mode 1. */
  int32_t hrd_maintain;
  /* Smallest access unit, in bits, by type as above; 0: none. A smaller one is coded again or padded;
     0..max_frame_size of the same type. */
  int32_t min_frame_size[4];
  /* Without effect: min_frame_size holds anyway. */
  int32_t use_min_frame_size;
  /* Without effect. */
  int32_t smooth_factor;
  /* Flag: rate control looks ahead at the buffer's fullness. Brings at least 3 seconds of buffering and 2 of
     encoding_buffering: switch it off for a short delay. From 2048x1080 at 30 frames per second on, all three
     are ignored. */
  int32_t hrd_preview;

  /* Cropping and loop filter. */

  /* Pixels that a decoder cuts off on the left; even; -1: not set. With all four at -1 the library fills the
     picture up to whole macroblocks and crops that again. With any of them set, the size includes the crop
     and must be a multiple of 16 (the height of interlaced pictures: 32). */
  int32_t frame_crop_left_offset;
  /* Crop on the right. */
  int32_t frame_crop_right_offset;
  /* Crop at the top. Interlaced 4:2:0 pictures are cut by multiples of 4: others are rounded down. */
  int32_t frame_crop_top_offset;
  /* Crop at the bottom, likewise. */
  int32_t frame_crop_bottom_offset;
  /* Not 0: the lists of references, and so the tables of weighted prediction, may hold num_reference_frames
     entries whatever max_l0_active and max_l1_active say. */
  int32_t wp_all_references;
  uint8_t reserved_0e4[28];
  /* 0 switches the loop filter off; 0..1. */
  int32_t use_deblocking_filter;
  /* slice_alpha_c0_offset_div2: higher filters more; -6..6. */
  int32_t deblocking_alphaC0_offset;
  /* slice_beta_offset_div2: higher filters more; -6..6. */
  int32_t deblocking_beta_offset;
  uint8_t reserved_10c[12];
  /* Not 0: both offsets move with the quantiser, by -6 up to QP 24, by 0 from QP 40, by 1 from QP 50. */
  int32_t adaptive_deblocking;
  uint8_t reserved_11c[1520];

  /* Preset, pulldown and video signal. */

  /* Preset id, whose rules the check applies. Older video-type codes are mapped to these; 0..135. */
  int32_t video_type;
  /* How long frames are shown: 0 no pulldown, 1 for 2 and 3 fields in turn, 2 for 3 and 2 fields, 4 for 2 and
     3 frames, 5 for 3 and 2 frames, 6 as H264_FRAME_PIC_STRUCT says, 7 for 2 frames, 8 for 3; 3 is as 0.
     frame_rate is then the display's: with 1, 2, 4 and 5 it must be 29.97, 30, 59.94 or 60; 0..8, only 0 with
     interlace_mode 1. */
  int32_t video_pulldown_flag;
  uint8_t reserved_714[120];
  /* Flag: VUI overscan_appropriate_flag; written only when vui_presentation has the bits 0 and 2. */
  int32_t overscan_appropriate;
  /* VUI colour_primaries. Here and in the next two, 0 means BT.709 above 720 pixels of width, else BT.601
     where video_format is PAL or NTSC, else unspecified; 0..22. */
  int32_t colour_primaries;
  /* VUI transfer_characteristics; 16 (PQ) and 18 (HLG) need 10-bit samples; 0..18. */
  int32_t transfer_characteristics;
  /* VUI matrix_coefficients, by which RGB input is converted too. With 8, 10 and 11 it is converted by
     BT.709, and shown in wrong colours; 0..11. */
  int32_t matrix_coefficients;
  /* Flag: always signal the sample aspect ratio as Extended_SAR instead of a predefined aspect_ratio_idc. */
  int32_t extended_sar;
  uint8_t reserved_7a0[260];
  /* What is written beside the slices: 0 nothing, 1 SEI, 2 parameter sets, delimiters and SEI, 3 parameter
     sets and delimiters; raised to 2 when write_seq_end_code is set; 0..3. */
  int32_t stream_type;
  uint8_t reserved_8a8[28];
  /* Bits of a luma sample in the stream; less than 8 is coded as 8; 1..10, at most 8 below High 10. */
  int32_t bit_depth_luma;
  /* The same as bit_depth_luma. */
  int32_t bit_depth_chroma;
  /* 2 4:2:0; 3 4:2:2, with High 4:2:2 only. The check turns 1 (4:0:0) into 2 and refuses 4 (4:4:4). */
  int32_t chroma_format;
  uint8_t reserved_8d0[48];

  /* Stream syntax and SEI. */

  /* PPS initial quantiser (the stream carries the value minus 26); 0..51. */
  int32_t pic_init_qp;
  /* PPS initial SP/SI quantiser; 0..51. */
  int32_t pic_init_qs;
  /* What the VUI holds. With bit 0, these bits choose: 1 aspect ratio, 2 overscan, 3 signal type, 4 colours
     (with 3), 6 timing, 9 pic_struct, 10 bitstream restriction; without it, all but overscan is written.
     Without 9, players see no pulldown, and take interlaced frames as top field first unless
     bottom_field_pic_order is set. Bit 5 has no effect. With hrd_maintain, bit 7 or a mask of 0 brings NAL
     HRD parameters, and bit 8 VCL HRD parameters; 0..2047. */
  uint32_t vui_presentation;
  /* Flag: write access-unit delimiters. */
  int32_t write_au_delimiters;
  /* End-of-sequence NAL units: 0 none, 1 one at the end of the session, unless all of it was compressed
     input, 2 one before each IDR picture but the first; 0..2. */
  int32_t write_seq_end_code;
  /* Time codes in the picture timing SEI: 0 none, 1 yes, 2 always in full; 0..2. */
  int32_t write_timestamps;
  /* Frame number of the first picture: time codes and time stamps begin there. 10:00:00:00 at 25 frames per
     second is 900000. More than 1073741823 counts as that. */
  int32_t timestamp_offset;
  /* Flag: time codes leave numbers out at 29.97 and 59.94, and one a minute at 23.976; set with the frame
     rate. */
  int32_t non_integer_rate;
  /* Flag: each SEI message gets a NAL unit of its own; else those of a picture share one. */
  int32_t write_single_sei;
  /* The sequence parameter set comes with: 0 IDR pictures, 1 all I pictures. Intra formats: 0 the first
     picture, 1 all. */
  int32_t write_seq_par_set;
  /* The picture parameter set comes with: 0 IDR pictures, 1 all I pictures, 2 all pictures. Intra formats: 0
     the first picture, else all; 0..2. */
  int32_t write_pic_par_set;
  /* Log2 of the picture-order-count wrap; 4..16 and at least the minimum for reordering_delay. */
  int32_t log2_max_poc;
  /* Log2 of the frame_num wrap; 0 = derived; 0 or 4..16. With 16 references, 4 counts as 5. */
  int32_t log2_max_frame_num;
  /* Picture-order-count type; 0 or 2; 0 with B pictures. */
  int32_t pic_order_cnt_type;
  /* Flag: PPS bottom_field_pic_order_in_frame_present_flag. */
  int32_t bottom_field_pic_order;
  /* Flag: VUI fixed_frame_rate_flag. */
  int32_t fixed_frame_rate;
  /* Flag: a tick of the VUI's clock lasts a frame, not a field. Many players then show half the rate. */
  int32_t double_units_in_tick;
  /* Frame packing SEI, which tells how the host has packed two views: 0 none, 1 checkerboard, 2 columns, 3
     rows, 4 side by side, 5 top and bottom; 0..5. */
  int32_t frame_packing_arrangement_mode;
  /* An SEI message with the encoder's name and version in every picture: 0 none, 1 and 2 two forms of the
     name; 0..2. */
  int32_t stream_creation_product_info;
  /* Flag: picture timing SEI. Needed by time codes, pulldown and HRD parameters; the check demands it with
     bit 7 of vui_presentation. */
  int32_t write_pic_timing_sei;
  /* An SEI message that lists the settings: 0 none, 1 with the first IDR picture, 2 with each. Needs
     tw_avcsettings.so beside the library; without that there is a warning and no message; 0..2. */
  int32_t write_settings_info;
  /* Flag: SPS gaps_in_frame_num_value_allowed_flag. */
  int32_t frame_num_gaps_allowed_flag;
  /* Bit 0: the records about an access unit give reference B pictures the picture_code 4. The other bits have
     no effect. */
  uint32_t custom_bit_flags;
  /* Flag: the first DTS is 0, and the PTS begin later; else the first PTS is 0, and with B pictures the DTS
     begin below 0. Without effect on frames with a FrameUserInfo. */
  int32_t normalize_dts;
  struct {
    /* SMPTE 2086 display primaries, x of green, blue and red, in 0.00002. The message goes with every IDR
       picture, when none of the ten values is -1; -1..50000. */
    int32_t display_primaries_x[3];
    /* Their y; -1..50000. */
    int32_t display_primaries_y[3];
    /* White point, in 0.00002; -1..50000. */
    int32_t white_point_x;
    /* Its y; -1..50000. */
    int32_t white_point_y;
    /* In 0.0001 cd/m2; -1..4294967295. */
    H264I64 max_display_mastering_luminance;
    /* In 0.0001 cd/m2; -1..the maximum luminance. */
    H264I64 min_display_mastering_luminance;
  } mastering_display_metadata;
  struct {
    /* Brightest pixel, in cd/m2. The message goes with every IDR picture, when neither value is -1;
       -1..65535. */
    int32_t max_content_light_level;
    /* Brightest picture on average, in cd/m2; -1..65535. */
    int32_t max_pic_average_light_level;
  } content_light_level;
  uint8_t reserved_998[380];

  /* Coding tools, quantiser limits and threading. */

  /* 1: a change of scene gets an I picture. Each frame then waits for the next; 0..1. */
  int32_t vcsd_mode;
  uint8_t reserved_b18[4];
  /* Without effect. */
  int32_t slice_mode;
  /* Slices in a picture; 0 is read as 1; 0..number of macroblock rows. */
  int32_t slice_arg;
  /* Flag: B pictures may serve as references. */
  int32_t b_slice_reference;
  /* Flag: B pictures form a pyramid; needs b_slice_reference and a reordering_delay of 4 or more. */
  int32_t b_slice_pyramid;
  /* Quantiser of Cb, less that of luma. More than 12 either way is coded as 12; -51..51 (Baseline:
     -12..12). */
  int32_t cb_offset;
  /* The same for Cr; below High, cb_offset holds for both. */
  int32_t cr_offset;
  /* Precision of motion vectors: 0 whole samples, 1 halves, 2 quarters, 3 quarters in reference pictures and
     halves in the others; 0..3. */
  int32_t me_subpel_mode;
  /* Flag: weighted prediction in P pictures; ignored with MBAFF. me_weighted_b_mode brings it too. */
  int32_t me_weighted_p_mode;
  /* Flag: weighted prediction in B and P pictures. */
  int32_t me_weighted_b_mode;
  /* Short cuts in choosing intra modes: 0 none, 1 in all pictures, 2 in those that are no references;
     0..2. */
  int32_t enable_fast_intra_decisions;
  /* The same for inter modes; 0..2. */
  int32_t enable_fast_inter_decisions;
  /* Picture aspect ratio, horizontal; dropped unless sar_width and sar_height are -1, which no default is.
     -1 = not set; -1..1024, 0 excluded. */
  int32_t pic_ar_x;
  /* Picture aspect ratio, vertical; -1 = not set; -1..1024, 0 excluded. */
  int32_t pic_ar_y;
  /* Quality measurement: 0 none, 1 PSNR, 2 and 3 PSNR and SSIM; 0..3. */
  int32_t calc_quality;
  /* The newest instructions that coding may use: 0 all that the processor has, 1 plain C++, 2 MMX, 3 MMX
     extensions, 4 SSE, 5 SSE2, 6 SSSE3, 7 SSE4, 8 AVX, 9 AVX2. There are four sets of kernels: plain (1 to
     4), SSE2 (5, 6), SSE4.1 (7, 8) and AVX2. All give the same bytes. The conversion of pixels isn't limited;
     0..9. */
  int32_t cpu_opt;
  /* Worker threads; 0: one for each processor. It changes the stream only through num_parallel_pics;
     0..256. */
  int32_t num_threads;
  /* Flag: fewer attempts at a picture of the wrong size (larger steps of the quantiser, or padding), and IDR
     pictures carry no buffering period SEI. It doesn't shorten the delay: that comes from encoding_buffering,
     reordering_delay, vcsd_mode and num_parallel_pics. */
  int32_t live_mode;
  /* Seconds of pictures that the input queue can hold; PutFrame waits while it is full; 0..30. */
  int32_t buffering;
  /* Lowest quantiser that rate control chooses; 0..max_quant. */
  int32_t min_quant;
  /* Highest quantiser that rate control chooses, unless a picture would break a limit of size; 0..51. */
  int32_t max_quant;
  /* Largest slice, in bits; 0: no limit. Slices aren't split: the picture is coded again, more coarsely.
     Taken as at least 1.25 times the average slice at bit_rate; one that many slices meet leaves much of a
     variable rate unused, and with bit_rate_mode 1 it ruins the picture. */
  int32_t max_slice_size;
  uint8_t reserved_b70[12];
  /* Seconds of later pictures that a picture waits for before it is coded; needs hrd_preview;
     0..buffering. */
  int32_t encoding_buffering;
  uint8_t reserved_b80[4];
  /* Intra refresh, in reference pictures: 0 none; 1 to 3 a band of so many macroblock rows (twice as many in
     pictures of 45 rows or more) that moves down the picture; 4 every air_split_frequency-th row, moving by
     one; 0..4. */
  int32_t air_mode;
  /* Flag: PutFrame returns without waiting for the picture to be coded. Without it the picture is delivered
     by then, and the check switches off vcsd_mode, buffering, hrd_preview and parallel pictures; but with B
     pictures it sets the flag again. */
  int32_t detach_thread;
  /* Flag: PPS constrained_intra_pred_flag. */
  int32_t constrained_intra_pred;
  /* Distance of the refreshed rows with air_mode 4; 0: 4 rows, or 6 in pictures of 45 rows or more; 0..64. */
  int32_t air_split_frequency;
  /* Quantiser offset of refreshed macroblocks; -10..10. */
  int32_t air_qp_offset;
  /* Ranges of the input and of the stream: 0 = the fourcc's (formats.h) to video, 1 = full to video,
     2 = video to full, 3 = both video, 4 = both full; 0..4. */
  int32_t convert_pixel_range;
  /* Deinterlacing of the input, with any interlace_mode: 1 = the top field alone, 2 = the bottom field alone,
     3 = neighbouring rows blended, 0 and 4 = none; 0..4. */
  int32_t deinterlacing_mode;
  /* Pictures that are coded at once. 0: 1 below 3 threads, 2 below 16, 3 below 32, else 4. Rate control
     depends on it: set it, to get the same bytes on machines with different numbers of processors; 0..8. */
  int32_t num_parallel_pics;
  uint8_t reserved_ba4[1120];

  /* Picture-group structure and motion search. */

  /* Frames behind an I picture before a change of scene gets another; 1..idr_interval (any with 0). */
  int32_t min_idr_interval;
  /* Flag: adaptive number of B pictures. */
  int32_t adaptive_b_frames;
  /* Every so many I pictures one is an IDR picture: 1 all, 0 only the first. */
  int32_t idr_frequency;
  /* 0 top field first, 1 bottom field first; 0..1. */
  int32_t field_order;
  /* Flag: every frame whose number is a multiple of idr_interval is an I picture, whatever lies between; else
     the interval counts from the last I picture. */
  int32_t gop_flag;
  /* Flag: pictures shown behind an I picture don't refer to those before it; excludes leading_b_frames.
     Without it, a player that starts at an I picture may show errors up to the next IDR picture. Such I
     pictures have a recovery point SEI message, unless write_pic_par_set is 0. */
  int32_t isolated_gops;
  /* Flag: a group, also the first, begins with B pictures that are shown before its IDR picture and coded
     behind it; needs B pictures and no isolated_gops. With times of your own in a FrameUserInfo, let
     frame_rate be no higher than theirs, or the second DTS may lie before the first. */
  int32_t leading_b_frames;
  uint8_t reserved_1020[4];
  uint8_t reserved_1024[184];
  /* Flag: short cuts in searching further references. */
  int32_t fast_multi_ref_me;
  /* Flag: short cuts in searching partitions; needs inter_search_shape 1. */
  int32_t fast_sub_block_me;
  /* Flag: motion vectors may point outside the picture. */
  int32_t out_of_picture_mvs;
  /* 0: none. 1: P pictures don't refer to B pictures, and B pictures have one frame in each list. 2: the
     same, but reference B pictures have whole lists, and are dropped at the next I or P picture; 0..2. */
  int32_t constrained_ref_list;
  /* Steps of the motion search: 0 a diamond; hexagons that are 1 lying, 2 flat, 3 upright, 4 narrow; 0..4. */
  int32_t motion_search_pattern;
  uint8_t reserved_10f0[380];

  /* Intra prediction masks. Bit 0 allows the block size; bits 1 to 4 (16x16) or 1 to 9 (8x8 and 4x4) switch
     off the prediction modes 0 to 3 or 0 to 8. DC prediction always stays available. To have it alone, take
     23 or 1015: with every bit set (31, 1023) a mask counts as 0. The first four govern intra pictures, the
     others intra macroblocks of inter pictures. */

  /* 16x16 intra mask. */
  uint32_t enable_intra_big;
  /* 8x8 intra mask. */
  uint32_t enable_intra_8x8;
  /* 4x4 intra mask. */
  uint32_t enable_intra_4x4;
  /* Without effect: no PCM macroblocks are written. */
  int32_t enable_intra_pcm;
  /* 16x16 intra mask in inter pictures. */
  uint32_t enable_inter_big;
  /* 8x8 intra mask in inter pictures. */
  uint32_t enable_inter_8x8;
  /* 4x4 intra mask in inter pictures. */
  uint32_t enable_inter_4x4;
  /* Without effect. */
  int32_t enable_inter_pcm;
  uint8_t reserved_128c[368];

  /* Decision, quantisation and pre-processing. */

  /* Where use_rd_optimization works: 0 in all pictures, 1 in none (bits are estimated), 2 in reference
     pictures; 0..2. */
  int32_t fast_rd_optimization;
  /* Rounding of coefficients in inter macroblocks: 0 and 1 the same for all, 2 by frequency and quantiser;
     0..2. */
  int32_t quant_mode;
  /* Without effect; 0..2. */
  int32_t grain_mode;
  /* How much decisions prefer to keep film grain; 0..100. */
  int32_t grain_opt_strength;
  uint8_t reserved_140c[360];
  /* Quantisers by macroblock. A positive strength codes more coarsely what is [0] bright, [1] rich in
     contrast, [2] rich in detail; a negative one more finely. [3] to [7] have no effect; -100..100. */
  int32_t adaptive_quant_strength[8];
  /* Luma denoising strength; 0..100. */
  int32_t denoise_strength_y;
  /* Chroma denoising strength; 0..100. */
  int32_t denoise_strength_c;
  /* Luma up to this sample value is made black (16 at 8 bits); 0..2^bit_depth_luma - 1. */
  int32_t black_norm_level;
  /* With bit_rate_mode 0 and 2, works against the jump in quality at I pictures; 1 to 10 do the same;
     0..10. */
  int32_t pulse_reduction;
  uint8_t reserved_15a4[508];

  /* Auxiliary pictures and scaling matrices. */

  /* From 0 on, a sequence parameter set extension with this and the next four values is written. The
     auxiliary pictures themselves are not; -1..3. */
  int32_t aux_format_idc;
  /* Sample depth of the auxiliary pictures; 0..10. */
  int32_t bit_depth_aux;
  /* Flag: SPS extension alpha_incr_flag. */
  int32_t alpha_incr_flag;
  /* SPS extension alpha_opaque_value. */
  int32_t alpha_opaque_value;
  /* SPS extension alpha_transparent_value. */
  int32_t alpha_transparent_value;
  uint8_t reserved_17b4[400];
  /* Flag: scaling matrices on; ignored below High. */
  int32_t use_scaling_matrix;
  /* One flag per scaling list, in the list order below. Without it a chroma list is the one before it, and a
     luma list the default list of H.264. */
  int32_t scaling_list_present[8];
  /* 4x4 list, intra luma. All lists are in raster order; a 0 in front means the default list of H.264. */
  uint8_t intra_y_4x4_scaling_list[16];
  /* 4x4 list, intra Cb. */
  uint8_t intra_cb_4x4_scaling_list[16];
  /* 4x4 list, intra Cr. */
  uint8_t intra_cr_4x4_scaling_list[16];
  /* 4x4 list, inter luma. */
  uint8_t inter_y_4x4_scaling_list[16];
  /* 4x4 list, inter Cb. */
  uint8_t inter_cb_4x4_scaling_list[16];
  /* 4x4 list, inter Cr. */
  uint8_t inter_cr_4x4_scaling_list[16];
  /* 8x8 list, intra luma. */
  uint8_t intra_y_8x8_scaling_list[64];
  /* 8x8 list, inter luma. */
  uint8_t inter_y_8x8_scaling_list[64];
  uint8_t reserved_1a48[1588];
} OutVideoSettings;

#ifdef __cplusplus
#define H264_STATIC_ASSERT static_assert
#else
#define H264_STATIC_ASSERT _Static_assert
#endif

H264_STATIC_ASSERT(sizeof(OutVideoSettings) == 8316, "the record has a fixed size");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, level_id) == 0x004, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, frame_rate) == 0x020, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, bit_rate_mode) == 0x048, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, hrd_preview) == 0x0CC, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, frame_crop_left_offset) == 0x0D0, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, use_deblocking_filter) == 0x100, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, video_type) == 0x70C, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, stream_type) == 0x8A4, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, chroma_format) == 0x8CC, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, vui_presentation) == 0x908, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, mastering_display_metadata) == 0x960, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, content_light_level) == 0x990, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, vcsd_mode) == 0xB14, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, num_parallel_pics) == 0xBA0, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, min_idr_interval) == 0x1004, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, fast_multi_ref_me) == 0x10DC, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, enable_intra_big) == 0x126C, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, fast_rd_optimization) == 0x13FC, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, adaptive_quant_strength) == 0x1574, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, aux_format_idc) == 0x17A0, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, use_scaling_matrix) == 0x1944, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, inter_y_8x8_scaling_list) == 0x1A08, "moved field");

#undef H264_STATIC_ASSERT

#endif
