/*
 * Reads and writes encoder settings as text, driven by one table that ties each key to a byte
 * offset in one of the caller's three records. A file is loaded whole and cut into words in place;
 * an argument list arrives as words already. Both then go through read_words, which looks words up
 * in the table and stores the value behind "=" at the address that place_of computes. Writing
 * walks the same table from top to bottom. Only the form of a value is tested here, not its range,
 * and nothing is kept between calls.
 */
#include "settings/settings_file.h"

#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace h264 {
namespace {

constexpr size_t kMaxFileSize = 60000;
// Bytes in a text field with its closing null, the size of the SessionFiles arrays. A field of
// kind Text must hold at least this much, because store may write that many bytes.
constexpr size_t kTextSize = 1024;

// The values index the start array in place_of, so both must keep the same order.
enum class Record : u8 { Settings, Format, Session };
enum class Kind : u8 { Number, Text, Skipped };  // Skipped: named in a written file, passed over in reading

// One row of the table. A row without a kind is a Number, which is read and written as four bytes,
// so its offset must lead to a 32-bit field.
struct SettingsKey {
  const char* key;
  Record record;
  // Counted in bytes from the start of the record that the row names.
  size_t offset;
  Kind kind = Kind::Number;
};

// In the order of the written file. Keys that begin with MVC are other names of the same values.
constexpr SettingsKey kKeys[] = {
    {"SourceFileName", Record::Session, offsetof(SessionFiles, SourceFileName), Kind::Text},
    {"TargetFileName", Record::Session, offsetof(SessionFiles, TargetFileName), Kind::Text},
    {"ReconstFileName", Record::Session, offsetof(SessionFiles, ReconstFileName), Kind::Text},
    {"ConfigFileName", Record::Session, offsetof(SessionFiles, ConfigFileName), Kind::Text},
    {"StatFileName", Record::Session, offsetof(SessionFiles, StatFileName), Kind::Text},
    {"StartFrame", Record::Session, offsetof(SessionFiles, StartFrame)},
    {"FramesCount", Record::Session, offsetof(SessionFiles, FramesCount)},
    {"Width", Record::Format, offsetof(PictureFormat, Width)},
    {"Height", Record::Format, offsetof(PictureFormat, Height)},
    {"ColorSpace", Record::Format, offsetof(PictureFormat, ColorSpace), Kind::Skipped},
    {"VideoType", Record::Settings, offsetof(EncSettings, VideoType)},
    {"Profile", Record::Settings, offsetof(EncSettings, Profile)},
    {"Level", Record::Settings, offsetof(EncSettings, Level)},
    {"ChromaFormat", Record::Settings, offsetof(EncSettings, ChromaFormat)},
    {"EntropyMode", Record::Settings, offsetof(EncSettings, EntropyMode)},
    {"TransformType", Record::Settings, offsetof(EncSettings, TransformType)},
    {"LosslessCompression", Record::Settings, offsetof(EncSettings, LosslessCompression)},
    {"BitDepthLuma", Record::Settings, offsetof(EncSettings, BitDepthLuma)},
    {"BitDepthChroma", Record::Settings, offsetof(EncSettings, BitDepthChroma)},
    {"InterlaceMode", Record::Settings, offsetof(EncSettings, InterlaceMode)},
    {"TopFieldFirst", Record::Settings, offsetof(EncSettings, TopFieldFirst)},
    {"SliceMode", Record::Settings, offsetof(EncSettings, SliceMode)},
    {"SliceArgument", Record::Settings, offsetof(EncSettings, SliceArgument)},
    {"SliceQPDeltaMin", Record::Settings, offsetof(EncSettings, SliceQPDeltaMin), Kind::Skipped},
    {"SliceQPDeltaMax", Record::Settings, offsetof(EncSettings, SliceQPDeltaMax), Kind::Skipped},
    {"MaxIntraPeriod", Record::Settings, offsetof(EncSettings, MaxIntraPeriod)},
    {"MinIntraPeriod", Record::Settings, offsetof(EncSettings, MinIntraPeriod)},
    {"BFramesCount", Record::Settings, offsetof(EncSettings, BFramesCount)},
    {"BFramesReference", Record::Settings, offsetof(EncSettings, BFramesReference)},
    {"PyramidCoding", Record::Settings, offsetof(EncSettings, PyramidCoding)},
    {"EnableSCD", Record::Settings, offsetof(EncSettings, EnableSCD)},
    {"AdaptiveB", Record::Settings, offsetof(EncSettings, AdaptiveB)},
    {"IDRPeriod", Record::Settings, offsetof(EncSettings, IDRPeriod)},
    {"RCMode", Record::Settings, offsetof(EncSettings, RCMode)},
    {"MVCRCMode", Record::Settings, offsetof(EncSettings, RCMode)},
    {"QuantI", Record::Settings, offsetof(EncSettings, QuantI)},
    {"QuantP", Record::Settings, offsetof(EncSettings, QuantP)},
    {"QuantB", Record::Settings, offsetof(EncSettings, QuantB)},
    {"QuantMin", Record::Settings, offsetof(EncSettings, QuantMin)},
    {"QuantMax", Record::Settings, offsetof(EncSettings, QuantMax)},
    {"CbOffset", Record::Settings, offsetof(EncSettings, CbOffset)},
    {"CrOffset", Record::Settings, offsetof(EncSettings, CrOffset)},
    {"AvgBitrate", Record::Settings, offsetof(EncSettings, AvgBitrate)},
    {"MVCAvgBitrate", Record::Settings, offsetof(EncSettings, AvgBitrate)},
    {"WriteNalHRD", Record::Settings, offsetof(EncSettings, WriteNalHRD)},
    {"MVCWriteNalHRD", Record::Settings, offsetof(EncSettings, WriteNalHRD)},
    {"WriteVclHRD", Record::Settings, offsetof(EncSettings, WriteVclHRD)},
    {"MVCWriteVclHRD", Record::Settings, offsetof(EncSettings, WriteVclHRD)},
    {"HrdMaintain", Record::Settings, offsetof(EncSettings, HrdMaintain)},
    {"HssRate", Record::Settings, offsetof(EncSettings, HssRate)},
    {"CpbSize", Record::Settings, offsetof(EncSettings, CpbSize)},
    {"MVCHssRate", Record::Settings, offsetof(EncSettings, HssRate)},
    {"MVCCpbSize", Record::Settings, offsetof(EncSettings, CpbSize)},
    {"CpbFullness", Record::Settings, offsetof(EncSettings, CpbFullness)},
    {"CpbFullnessTarget", Record::Settings, offsetof(EncSettings, CpbFullnessTarget)},
    {"MVCCpbFullness", Record::Settings, offsetof(EncSettings, CpbFullness)},
    {"MVCCpbFullnessTarget", Record::Settings, offsetof(EncSettings, CpbFullnessTarget)},
    {"CpbFullnessUnits", Record::Settings, offsetof(EncSettings, CpbFullnessUnits)},
    {"CpbRemovalDelay", Record::Settings, offsetof(EncSettings, CpbRemovalDelay)},
    {"VBVPreview", Record::Settings, offsetof(EncSettings, VBVPreview)},
    {"FirstQP", Record::Settings, offsetof(EncSettings, FirstQP)},
    {"MaskingStrengthLuma", Record::Settings, offsetof(EncSettings, MaskingStrengthLuma)},
    {"MaskingStrengthContr", Record::Settings, offsetof(EncSettings, MaskingStrengthContr)},
    {"MaskingStrengthCplx", Record::Settings, offsetof(EncSettings, MaskingStrengthCplx)},
    {"StatFile", Record::Settings, offsetof(EncSettings, StatFile), Kind::Text},
    {"UpdateStatFile", Record::Settings, offsetof(EncSettings, UpdateStatFile)},
    {"Pass", Record::Settings, offsetof(EncSettings, Pass)},
    {"SubPelMode", Record::Settings, offsetof(EncSettings, SubPelMode)},
    {"SubBlockMode", Record::Settings, offsetof(EncSettings, SubBlockMode)},
    {"WeightedPred", Record::Settings, offsetof(EncSettings, WeightedPred)},
    {"WeightedBiPred", Record::Settings, offsetof(EncSettings, WeightedBiPred)},
    {"NumRefFrames", Record::Settings, offsetof(EncSettings, NumRefFrames)},
    {"SearchPattern", Record::Settings, offsetof(EncSettings, SearchPattern)},
    {"SearchMode", Record::Settings, offsetof(EncSettings, SearchMode)},
    {"OutOfPicMVs", Record::Settings, offsetof(EncSettings, OutOfPicMVs)},
    {"ConstrainedME", Record::Settings, offsetof(EncSettings, ConstrainedME)},
    {"EnableIntra_16x16", Record::Settings, offsetof(EncSettings, EnableIntra_16x16)},
    {"EnableIntra_8x8", Record::Settings, offsetof(EncSettings, EnableIntra_8x8)},
    {"EnableIntra_4x4", Record::Settings, offsetof(EncSettings, EnableIntra_4x4)},
    {"EnableIntra_PCM", Record::Settings, offsetof(EncSettings, EnableIntra_PCM)},
    {"EnableInter_16x16", Record::Settings, offsetof(EncSettings, EnableInter_16x16)},
    {"EnableInter_8x8", Record::Settings, offsetof(EncSettings, EnableInter_8x8)},
    {"EnableInter_4x4", Record::Settings, offsetof(EncSettings, EnableInter_4x4)},
    {"EnableInter_PCM", Record::Settings, offsetof(EncSettings, EnableInter_PCM)},
    {"DeblockMode", Record::Settings, offsetof(EncSettings, DeblockMode)},
    {"AlphaC0Offset", Record::Settings, offsetof(EncSettings, AlphaC0Offset)},
    {"BetaOffset", Record::Settings, offsetof(EncSettings, BetaOffset)},
    {"AdaptiveStrength", Record::Settings, offsetof(EncSettings, AdaptiveStrength)},
    {"UseScalingMatrix", Record::Settings, offsetof(EncSettings, UseScalingMatrix)},
    {"RDOMode", Record::Settings, offsetof(EncSettings, RDOMode)},
    {"HadamardTransform", Record::Settings, offsetof(EncSettings, HadamardTransform)},
    {"FastIntraDecision", Record::Settings, offsetof(EncSettings, FastIntraDecision)},
    {"FastInterDecision", Record::Settings, offsetof(EncSettings, FastInterDecision)},
    {"FastMRME", Record::Settings, offsetof(EncSettings, FastMRME)},
    {"FastSBME", Record::Settings, offsetof(EncSettings, FastSBME)},
    {"QuantOptimization", Record::Settings, offsetof(EncSettings, QuantOptimization)},
    {"GrainOptimization", Record::Settings, offsetof(EncSettings, GrainOptimization)},
    {"FGOStrength", Record::Settings, offsetof(EncSettings, FGOStrength)},
    {"Lambda", Record::Settings, offsetof(EncSettings, Lambda)},
    {"DenoiseStrengthY", Record::Settings, offsetof(EncSettings, DenoiseStrengthY)},
    {"DenoiseStrengthC", Record::Settings, offsetof(EncSettings, DenoiseStrengthC)},
    {"BlackLevel", Record::Settings, offsetof(EncSettings, BlackLevel)},
    {"VUIFlags", Record::Settings, offsetof(EncSettings, VUIFlags)},
    {"SAR_IDC", Record::Settings, offsetof(EncSettings, SAR_IDC)},
    {"SAR_Width", Record::Settings, offsetof(EncSettings, SAR_Width)},
    {"SAR_Height", Record::Settings, offsetof(EncSettings, SAR_Height)},
    {"PAR_Width", Record::Settings, offsetof(EncSettings, PAR_Width)},
    {"PAR_Height", Record::Settings, offsetof(EncSettings, PAR_Height)},
    {"TimeScale", Record::Settings, offsetof(EncSettings, TimeScale)},
    {"NumUnitsInTick", Record::Settings, offsetof(EncSettings, NumUnitsInTick)},
    {"ColourPrimaries", Record::Settings, offsetof(EncSettings, ColourPrimaries)},
    {"MatrixCoefficients", Record::Settings, offsetof(EncSettings, MatrixCoefficients)},
    {"TransferCharacteristics", Record::Settings, offsetof(EncSettings, TransferCharacteristics)},
    {"PixelRangeConversion", Record::Settings, offsetof(EncSettings, PixelRangeConversion)},
    {"Deinterlace source", Record::Settings, offsetof(EncSettings, DeinterlaceSource)},
    {"AuxFormatIdc", Record::Settings, offsetof(EncSettings, AuxFormatIdc)},
    {"BitDepthAux", Record::Settings, offsetof(EncSettings, BitDepthAux)},
    {"AlphaIncrFlag", Record::Settings, offsetof(EncSettings, AlphaIncrFlag)},
    {"AlphaOpaqueValue", Record::Settings, offsetof(EncSettings, AlphaOpaqueValue)},
    {"AlphaTransparentValue", Record::Settings, offsetof(EncSettings, AlphaTransparentValue)},
    {"StreamType", Record::Settings, offsetof(EncSettings, StreamType)},
    {"AnnexB", Record::Settings, offsetof(EncSettings, AnnexB)},
    {"WriteAUD", Record::Settings, offsetof(EncSettings, WriteAUD)},
    {"WriteEOS", Record::Settings, offsetof(EncSettings, WriteEOS)},
    {"WriteTS", Record::Settings, offsetof(EncSettings, WriteTS)},
    {"WriteSingleSEI", Record::Settings, offsetof(EncSettings, WriteSingleSEI)},
    {"WritePicTimingSEI", Record::Settings, offsetof(EncSettings, WritePicTimingSEI)},
    {"FramePackingArrangementMode", Record::Settings, offsetof(EncSettings, FramePackingArrangementMode)},
    {"StreamCreationProductInfo", Record::Settings, offsetof(EncSettings, StreamCreationProductInfo)},
    {"WriteSPS", Record::Settings, offsetof(EncSettings, WriteSPS)},
    {"WritePPS", Record::Settings, offsetof(EncSettings, WritePPS)},
    {"Log2MaxPOC", Record::Settings, offsetof(EncSettings, Log2MaxPOC)},
    {"Log2MaxFrameNum", Record::Settings, offsetof(EncSettings, Log2MaxFrameNum)},
    {"PicNumOffset", Record::Settings, offsetof(EncSettings, PicNumOffset)},
    {"AIRMode", Record::Settings, offsetof(EncSettings, AIRMode)},
    {"AIRQPOffset", Record::Settings, offsetof(EncSettings, AIRQPOffset)},
    {"CpuOpt", Record::Settings, offsetof(EncSettings, CpuOpt)},
    {"NumThreads", Record::Settings, offsetof(EncSettings, NumThreads)},
    {"NumParallelPics", Record::Settings, offsetof(EncSettings, NumParallelPics)},
    {"DetachThreads", Record::Settings, offsetof(EncSettings, DetachThreads)},
    {"LiveMode", Record::Settings, offsetof(EncSettings, LiveMode)},
    {"Buffering", Record::Settings, offsetof(EncSettings, Buffering)},
    {"EncodingBuffering", Record::Settings, offsetof(EncSettings, EncodingBuffering)},
    {"CalcQuality", Record::Settings, offsetof(EncSettings, CalcQuality)},
    {"PrintProgress", Record::Settings, offsetof(EncSettings, PrintProgress)},
    {"PreciseTimeMeasurement", Record::Settings, offsetof(EncSettings, PreciseTimeMeasurement)},
    {"AllowedGapsInFrameNum", Record::Settings, offsetof(EncSettings, AllowedGapsInFrameNum)},
    {"CustomBitFlags", Record::Settings, offsetof(EncSettings, CustomBitFlags)},
    {"NormalizeDTS", Record::Settings, offsetof(EncSettings, NormalizeDTS)},
};

// Turns a row into an address inside the caller's own records. SettingsRecords holds references,
// so its const doesn't keep the records from being written through the result.
char* place_of(const SettingsKey& key, const SettingsRecords& records) {
  char* const start[] = {reinterpret_cast<char*>(&records.settings), reinterpret_cast<char*>(&records.format),
                         reinterpret_cast<char*>(&records.files)};
  return start[static_cast<int>(key.record)] + key.offset;
}

// Searches from the front without regard to case, so "width" finds Width. Null tells read_words
// that the word is no key.
const SettingsKey* find_key(const char* word) {
  const SettingsKey* found = std::find_if(std::begin(kKeys), std::end(kKeys),
                                          [&](const auto& k) { return !strcasecmp(k.key, word); });
  return found == std::end(kKeys) ? nullptr : found;
}

// The number at the start of a word. False when there is none.
bool read_number(const char* word, bool hexadecimal, i32& value) {
  char* end = nullptr;
  if (hexadecimal && std::string_view(word).starts_with("0x")) {
    // The cast keeps the low 32 bits, so a value with the top bit set can be given: 0xFFFFFFFF
    // becomes -1.
    value = static_cast<i32>(std::strtoul(word, &end, 16));
    // Demands a digit behind the prefix. Of a bare "0x" strtoul converts just the 0 and leaves end
    // at word + 1, which counts as no number.
    return end > word + 2;
  }
  // Values beyond 32 bits stop at the nearest limit instead of wrapping: 3000000000 becomes
  // 2147483647.
  value = static_cast<i32>(std::clamp<long>(std::strtol(word, &end, 10), INT32_MIN, INT32_MAX));
  // strtol leaves end at the start when it finds no digits. What follows the number isn't looked
  // at, so "25fps" gives 25.
  return end != word;
}

// Stores a value; false when it is no number where one belongs.
bool store(const SettingsKey& key, const char* word, bool hexadecimal, const SettingsRecords& records) {
  char* const place = place_of(key, records);
  if (key.kind == Kind::Text) {
    // A longer text is cut to 1023 bytes, which leaves room for the null.
    const size_t length = std::min(std::strlen(word), kTextSize - 1);
    std::memcpy(place, word, length);
    place[length] = 0;
    return true;
  }
  i32 value;
  if (!read_number(word, hexadecimal, value)) return false;
  std::memcpy(place, &value, sizeof(value));
  return true;
}

// Words that are no keys are passed over one at a time.
int read_words(const std::vector<const char*>& words, bool hexadecimal, const SettingsRecords& records) {
  // The head has no increment because the step depends on the word: 1 for no key, 2 for a skipped
  // key, 3 for a key with its value.
  for (size_t i = 0; i < words.size();) {
    const SettingsKey* key = find_key(words[i]);
    if (!key) {
      ++i;
    } else if (i + 2 >= words.size() || std::string_view(words[i + 1]) != "=") {
      // A key needs both "=" and a value behind it. With the words Width, = and 1920 the bound is
      // 2 >= 3, which is false, and reading goes on; without the 1920 it is 2 >= 2 and reading
      // ends here.
      return -1;
    } else if (key->kind == Kind::Skipped) {
      // Steps over the key and "=" only. The value is then met as words that are no keys, such as
      // the "unknown type" that write_settings_file puts there.
      i += 2;
    } else {
      if (!store(*key, words[i + 2], hexadecimal, records)) return -1;
      i += 3;
    }
  }
  return 0;
}

// strchr also finds the closing null of set, so without the first test a null character would
// count as a member of every set.
bool contains(const char* set, char c) { return c && std::strchr(set, c); }

// Cuts the text into words, in place.
std::vector<const char*> split(std::string& text) {
  // The words point into text, so text must stay alive and unchanged while they are used. Each
  // ends at a null written over the character behind it, or at the string's own terminator.
  std::vector<const char*> words;
  bool in_word = false, in_quotes = false, in_comment = false;
  // The line "Width = 1920 # x" gives the words Width, = and 1920. As "=" is no separator, it
  // becomes a word of its own only between blanks.
  for (char& c : text) {
    const bool line_end = contains("\n\r", c);
    if (in_comment && !line_end) {
      c = 0;
    } else if (line_end || contains("#;|>", c)) {
      // Sets the flag for a comment sign and clears it for a line end. Both are tested ahead of
      // the quotes, so they also end a quoted value, and an unclosed quote can't run into the next
      // line.
      in_comment = !line_end;
      in_word = in_quotes = false;
      c = 0;
    } else if (c == '"') {
      c = 0;
      // The word is listed as soon as its quote opens, so an empty pair of quotes gives an empty
      // word rather than none.
      if (!in_quotes) words.push_back(&c + 1);
      // An opening quote sets both flags, a closing one clears both. While they are set, blanks
      // and commas match no branch and stay in the word.
      in_quotes = in_word = !in_quotes;
    } else if (!in_quotes && contains(" \t,", c)) {
      in_word = false;
      c = 0;
    } else if (!in_word) {
      words.push_back(&c);
      in_word = true;
    }
  }
  return words;
}

// Lets unique_ptr close the file on every return path; it isn't called for a null pointer, as
// after a failed fopen. The result of fclose is dropped, so write errors must be found before.
struct CloseFile {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

}  // namespace

// A null name, a failed open or read and a file that is too long all return -1 before any value is
// stored.
int read_settings_file(const char* name, const SettingsRecords& records) {
  const File file(name ? std::fopen(name, "r") : nullptr);
  if (!file) return -1;
  // One byte more than the limit, so that an oversized file shows: 60000 bytes are accepted, 60001
  // refused.
  std::string text(kMaxFileSize + 1, '\0');
  // Cut to what was read; split would otherwise take the zero bytes at the end for a word.
  text.resize(std::fread(text.data(), 1, text.size(), file.get()));
  if (std::ferror(file.get()) || text.size() > kMaxFileSize) return -1;
  return read_words(split(text), true, records);
}

// Takes three strings for an entry: "Width", "=", "1920". "Width=1920" in one piece matches no key
// and is passed over. Quotes and comment signs have no meaning here.
int read_settings_args(const char* const* arguments, const SettingsRecords& records) {
  if (!arguments) return -1;
  std::vector<const char*> words;
  for (; *arguments; ++arguments) words.push_back(*arguments);
  return read_words(words, false, records);
}

// Keys that share a field are all written. When the file is read, the later one decides: MVCRCMode
// is stored after RCMode.
int write_settings_file(const char* name, const SettingsRecords& records) {
  const File file(name && *name ? std::fopen(name, "w") : nullptr);
  if (!file) return -1;
  const std::string rule(79, '#');
  // These three lines start with #, so reading takes them as comments.
  std::fprintf(file.get(), "%s\n# Encoder settings and input data\n%s\n", rule.c_str(), rule.c_str());
  for (const SettingsKey& key : kKeys) {
    const char* const place = place_of(key, records);
    if (key.kind == Kind::Number) {
      i32 value;
      std::memcpy(&value, place, sizeof(value));
      // The padding also separates: "=" must stand alone for split, and the longest key has 27
      // characters, which leaves one blank. A key of 28 or more would join it.
      std::fprintf(file.get(), "%-28s= %d\n", key.key, value);
    } else if (key.kind == Kind::Text) {
      // A field without a null ends at 1024 bytes; the text then has no terminator, so it is
      // printed by its length.
      const std::string_view text(place, strnlen(place, kTextSize));
      // Without its quotes an empty text would take the next key as its value.
      const char* const quote = text.empty() || text.find_first_of(" \t,") != text.npos ? "\"" : "";
      std::fprintf(file.get(), "%-28s= %s%.*s%s\n", key.key, quote, static_cast<int>(text.size()),
                   text.data(), quote);
    } else {
      std::fprintf(file.get(), "%-28s= unknown type\n", key.key);
    }
  }
  // Output is buffered, so a full disk may show only at the flush. ferror also reports an earlier
  // fprintf that failed, as their results aren't tested one by one.
  return std::fflush(file.get()) || std::ferror(file.get()) ? -1 : 0;
}

}  // namespace h264
