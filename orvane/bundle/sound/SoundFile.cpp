#include "bundle/sound/SoundFile.h"

#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdint>
#include <fstream>
#include <memory>
#include <string_view>
#include <vector>

#include "bundle/Export.h"
#include "runtime/Scope.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswresample/swresample.h>
}

namespace {

/// Deletes an object of FFmpeg with the function `Free`, which takes the address of the pointer.
template <auto Free>
struct FfmpegDeleter {
  template <class Object>
  void operator()(Object* object) const {
    Free(&object);
  }
};

std::string Tag(const AVDictionary* tags, const char* name) {
  const AVDictionaryEntry* tag = av_dict_get(tags, name, nullptr, 0);
  return tag ? tag->value : "";
}

/// Returns whether this is a big-endian WAV file, which FFmpeg reads as if it were little-endian.
bool IsBigEndianWav(const std::string& fileName) {
  char id[4]{};
  std::ifstream(fileName, std::ios::binary).read(id, sizeof id);
  return std::string_view(id, sizeof id) == "RIFX";
}

/// The largest allocation while a file is opened. It is enough for a cover image; damaged files may request far more.
constexpr std::size_t MaxAllocation = 1 << 27;

/// FFmpeg's names for the formats that may be opened. There are more than the file dialogs offer, because the extension
/// of a file may not match its contents. Playlists are left out: they lead to other files, and FFmpeg would wait
/// forever for the next part of a broadcast.
constexpr char Formats[] =
    "aac,ac3,aiff,amr,ape,asf,au,avi,avr,caf,dsf,dts,dtshd,eac3,flac,flv,hcom,iff,ircam,loas,matroska,mov,mp3,mpc,mpc8,"
    "mpeg,mpegts,nistsphere,ogg,oma,rm,sox,tak,tta,voc,w64,wav,wv,xwma";

class MediaSound final : public SoundFile {
 public:
  bool Open(const std::string& fileName, bool stereo) {
    if (IsBigEndianWav(fileName)) return false;
    av_max_alloc(MaxAllocation);
    const meshlo::AtExit unlimited([] { av_max_alloc(INT_MAX); });  // the host may use FFmpeg for large images
    AVDictionary* options = nullptr;
    av_dict_set(&options, "format_whitelist", Formats, 0);
    av_dict_set(&options, "protocol_whitelist", "file", 0);  // the name may be a network address
    AVFormatContext* file = nullptr;
    const int opened = avformat_open_input(&file, ("file:" + fileName).c_str(), nullptr, &options);
    av_dict_free(&options);
    if (opened < 0) return false;
    file_.reset(file);

    const AVCodec* codec = nullptr;
    if (avformat_find_stream_info(file, nullptr) < 0) return false;
    track_ = av_find_best_stream(file, AVMEDIA_TYPE_AUDIO, -1, -1, &codec, 0);
    // FFmpeg assumes 24-bit samples of four bytes to be an old kind of floats, but they may be integers.
    if (track_ < 0 || codec->id == AV_CODEC_ID_PCM_F24LE) return false;
    for (unsigned i = 0; i < file->nb_streams; ++i) {
      if (static_cast<int>(i) != track_) file->streams[i]->discard = AVDISCARD_ALL;
    }
    const AVStream& track = *file->streams[track_];
    decoder_.reset(avcodec_alloc_context3(codec));
    if (!decoder_ || avcodec_parameters_to_context(decoder_.get(), track.codecpar) < 0) return false;
    decoder_->pkt_timebase = track.time_base;
    if (avcodec_open2(decoder_.get(), codec, nullptr) < 0) return false;

    Rate = decoder_->sample_rate;
    Channels = stereo ? 2 : decoder_->ch_layout.nb_channels;
    if (file->duration > 0) Seconds = static_cast<double>(file->duration) / AV_TIME_BASE;
    // Encoders pad the last block, so the sound is cut off at the file's length. Estimated lengths are not used for
    // this, nor are those of MP3 files: these may have been joined, and their decoder removes the padding itself. FLAC
    // has no padding.
    if (track.duration > 0 && codec->id != AV_CODEC_ID_MP3 && codec->id != AV_CODEC_ID_FLAC &&
        file->duration_estimation_method == AVFMT_DURATION_FROM_STREAM) {
      framesLeft_ = av_rescale_q(track.duration, track.time_base, {1, Rate});
      // All Speex files begin before time 0, and their length counts from the first frame.
      if (std::string_view(file->iformat->name) == "ogg" && codec->id != AV_CODEC_ID_SPEEX) oggLength_ = framesLeft_;
    }
    for (const AVDictionary* tags : {file->metadata, track.metadata}) {
      if (Title.empty()) Title = Tag(tags, "title");
      if (Comment.empty()) Comment = Tag(tags, "comment");
    }
    return Rate > 0 && Channels > 0;
  }

  std::span<const float> Next() override {
    for (;;) {
      const int result = avcodec_receive_frame(decoder_.get(), frame_.get());
      if (result == 0) {
        if (oggLength_ > 0) AddTimeBeforeZero();
        if (const auto values = Convert(); !values.empty()) return values;
      } else if (result != AVERROR(EAGAIN)) {
        return {};
      } else if (av_read_frame(file_.get(), packet_.get()) < 0) {
        avcodec_send_packet(decoder_.get(), nullptr);  // the end of the file: the decoder returns its last frames
      } else {
        // The last Vorbis packet comes with the number of frames to cut off the end, but FFmpeg computes too many for
        // short files. `Convert` cuts off the end instead, at the length that the file states.
        if (decoder_->codec_id == AV_CODEC_ID_VORBIS) av_packet_free_side_data(packet_.get());
        // A damaged packet is skipped.
        if (packet_->stream_index == track_) avcodec_send_packet(decoder_.get(), packet_.get());
        av_packet_unref(packet_.get());
      }
    }
  }

 private:
  /// Returns whether the converter no longer fits. The format may change in the middle of a file.
  bool FormatChanged() const {
    return !converter_ || frame_->format != format_ || frame_->sample_rate != rate_ ||
           frame_->ch_layout.nb_channels != channels_;
  }

  /// Returns whether the rate of the current frame is plausible. With the rate that a damaged file states, the
  /// conversion could take gigabytes.
  bool RateIsPlausible() const {
    constexpr std::int64_t max = 16;
    const std::int64_t rate = frame_->sample_rate;
    return rate <= max * Rate && Rate <= max * rate;
  }

  bool MakeConverter() {
    if (!RateIsPlausible()) return false;
    AVChannelLayout from{}, to{};
    if (frame_->ch_layout.order == AV_CHANNEL_ORDER_UNSPEC) {
      av_channel_layout_default(&from, frame_->ch_layout.nb_channels);
    } else {
      av_channel_layout_copy(&from, &frame_->ch_layout);
    }
    if (from.nb_channels == Channels) {
      av_channel_layout_copy(&to, &from);
    } else {
      av_channel_layout_default(&to, Channels);
    }
    SwrContext* converter = nullptr;
    const int made = swr_alloc_set_opts2(&converter, &to, AV_SAMPLE_FMT_FLT, Rate, &from,
                                         static_cast<AVSampleFormat>(frame_->format), frame_->sample_rate, 0, nullptr);
    converter_.reset(converter);
    if (made == 0 && from.nb_channels == 1 && Channels == 2) {
      constexpr double unity[] = {1, 1};  // keeps the level of mono sound; by default the converter keeps the power
      swr_set_matrix(converter, unity, 1);
    }
    if (made == 0 && from.nb_channels > 2 && Channels == 2 && swr_init(converter) != 0) {
      // The converter knows no mix for this layout, for example for 12 channels. Take the first two channels.
      std::vector<double> weights(2 * static_cast<std::size_t>(from.nb_channels));
      weights[0] = weights[static_cast<std::size_t>(from.nb_channels) + 1] = 1;
      swr_set_matrix(converter, weights.data(), from.nb_channels);
    }
    av_channel_layout_uninit(&from);
    av_channel_layout_uninit(&to);
    format_ = frame_->format;
    rate_ = frame_->sample_rate;
    channels_ = frame_->ch_layout.nb_channels;
    return made == 0 && swr_init(converter) == 0;
  }

  /// An Ogg file that was cut without encoding begins before time 0, but the length that it states counts from time 0.
  /// FFmpeg may learn the time only after some frames, and some times that it reports are too late, so the number of
  /// frames that are left is never lowered here.
  void AddTimeBeforeZero() {
    const std::int64_t time = frame_->pts;
    if (framesLeft_ > 0 && time != AV_NOPTS_VALUE && time < 0) {
      framesLeft_ = std::max(framesLeft_, av_sat_sub64(oggLength_, time));  // damaged files can have any time
    }
  }

  std::span<const float> Convert() {
    if (FormatChanged() && !MakeConverter()) {
      converter_.reset();
      return {};
    }
    const auto channels = static_cast<std::size_t>(Channels);
    const int room = swr_get_out_samples(converter_.get(), frame_->nb_samples);
    if (room <= 0) return {};
    values_.resize(static_cast<std::size_t>(room) * channels);
    auto* out = reinterpret_cast<std::uint8_t*>(values_.data());
    const int frames = swr_convert(converter_.get(), &out, room,
                                   const_cast<const std::uint8_t**>(frame_->extended_data), frame_->nb_samples);
    const std::int64_t wanted = std::clamp<std::int64_t>(frames, 0, framesLeft_);
    framesLeft_ -= wanted;
    return std::span(values_).first(static_cast<std::size_t>(wanted) * channels);
  }

  std::unique_ptr<AVFormatContext, FfmpegDeleter<avformat_close_input>> file_;
  std::unique_ptr<AVCodecContext, FfmpegDeleter<avcodec_free_context>> decoder_;
  std::unique_ptr<SwrContext, FfmpegDeleter<swr_free>> converter_;
  std::unique_ptr<AVPacket, FfmpegDeleter<av_packet_free>> packet_{av_packet_alloc()};
  std::unique_ptr<AVFrame, FfmpegDeleter<av_frame_free>> frame_{av_frame_alloc()};
  std::vector<float> values_;
  int track_ = -1;
  std::int64_t framesLeft_ = INT64_MAX;
  std::int64_t oggLength_ = 0;                 // frames after time 0, or 0 if the length counts from the first frame
  int format_ = -1, rate_ = 0, channels_ = 0;  // the format that the converter reads
};

}  // namespace

MESHLO_EXPORT SoundFile* OpenSoundFile(const char* fileName, bool stereo) {
  auto sound = std::make_unique<MediaSound>();
  return sound->Open(fileName, stereo) ? sound.release() : nullptr;
}
