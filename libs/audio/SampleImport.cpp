/*
 * Picks a reader by the extension of the file, falls back to the video library if that reader
 * fails, and finally adds slice markers. The table of kinds drives both the choice and the
 * progress text. The markers come last because they need the frames and rates of a loaded sample,
 * and they do not affect the result.
 */
#include "audio/SampleImport.h"

#include "audio/AIFFReader.h"
#include "audio/MediaReader.h"
#include "audio/OggReader.h"
#include "audio/REXReader.h"
#include "audio/SliceGrid.h"
#include "audio/WAVReader.h"
#include "audio/WAVSample.h"
#include "audio/WavPackReader.h"
#include "platform/Files.h"
#include "platform/Progress.h"
#include "settings/Translation.h"

namespace meshlo {
namespace {

using TReader = TLoadResult(TWAVSample& sample, StringView fileName);

struct TKind {
  StringView Extension;
  StringView Stage;
  TReader* Read;
};
constexpr TKind Kinds[] = {
    {u".wav", u"Loading", LoadWAVFile},
    {u".aif", u"Loading", LoadAIFFFile},
    {u".aiff", u"Loading", LoadAIFFFile},
    {u".snd", u"Loading", LoadAIFFFile},
    {u".wv", u"Loading", LoadWavPackFile},
    {u".rx2", u"Importing", LoadREXFile},
    {u".rex", u"Importing", LoadREXFile},
    {u".rcy", u"Importing", LoadREXFile},
    {u".mp3", u"Decoding", DecodeWithVideoLibrary},
    {u".ogg", u"Decoding", LoadOggSample},
    {u".flac", u"Decoding", LoadOggSample},
    {u".m4a", u"Decoding", DecodeWithVideoLibrary},
    {u".xi", u"Loading", DecodeWithVideoLibrary},
};

}  // namespace

// Labels and patterns alternate. The text is not derived from `Kinds`, so a new extension has to
// be entered in both.
const StringView SampleFileFilter =
    u"Microsoft wave file (*.wav)|*.wav|Apple AIFF audio file (*.aif;*.aiff;*.snd)|*.aif;*.aiff;*.snd"
    u"|WavPack audio file (*.wv)|*.wv|MPEG 3 audio file (*.mp3)|*.mp3|Ogg Vorbis audio file (*.ogg)|*.ogg"
    u"|FLAC audio file (*.flac)|*.flac|ReCycle loop file (*.rx2;*.rex;*.rcy)|*.rx2;*.rex;*.rcy"
    u"|M4A audio file (*.m4a)|*.m4a"
    u"|Supported sound file (*.wav;*.aif;*.aiff;*.snd;*.wv;*.mp3;*.ogg;*.flac;*.rx2;*.rex;*.rcy)"
    u"|*.wav;*.aif;*.aiff;*.snd;*.wv;*.mp3;*.ogg;*.flac;*.rx2;*.rex;*.rcy;*.m4a";

TLoadResult LoadSampleFile(TWAVSample& sample, StringView fileName) {
  const String name = Trim(fileName), extension = WideExtractFileExt(name);
  const auto kind =
      std::ranges::find_if(Kinds, [&](const TKind& known) { return SameText(known.Extension, extension); });
  // An unknown extension takes precedence over a missing file. Either way, no reader runs, so the
  // old content has to be cleared here.
  if (kind == std::end(Kinds) || !FileExistsNotDir(name)) {
    sample.Clear();
    return kind == std::end(Kinds) ? lrUnknown : lrNoFile;
  }
  ReportProgressText(&sample, TranslateText(kind->Stage) + u": " + ExtractFileName(name), 0, 0);
  TLoadResult result = kind->Read(sample, name);
  // The content may not match the extension, so a .wav file that its reader finds damaged gets a
  // second try, whose result replaces the first. Running out of memory is final, and the video
  // library is not asked twice.
  const bool otherMayRead = result != lrLoaded && result != lrOutOfMemory && kind->Read != DecodeWithVideoLibrary;
  if (otherMayRead) result = DecodeWithVideoLibrary(sample, name);
  if (result == lrLoaded) ApplySliceGridFile(sample, name);
  return result;
}

}  // namespace meshlo
