// Writes a sound file in the format of its extension: a tone on the left, and the same tone at half the level on the
// right.
//   make-sound FILE CHANNELS FRAMES [TITLE [START]]
// START is the time of the first frame, in frames.
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <numbers>
#include <stdexcept>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswresample/swresample.h>
}

namespace {

constexpr int Rate = 44100;
constexpr double Frequency = 441;

// FFmpeg reports errors as negative numbers. They become an exception here, and main prints its
// text, so "encoding" ends up as "encoding failed" on stderr.
int Check(int result, const char* step) {
  if (result < 0) throw std::runtime_error(step);
  return result;
}

// One frame may yield no packet or several, so packets are taken until the encoder has none ready.
// A null frame tells the encoder to give out what it still holds. Writing takes over the packet's
// data and leaves it blank for the next round.
void Write(AVFormatContext* file, AVCodecContext* encoder, AVPacket* packet, const AVFrame* frame) {
  Check(avcodec_send_frame(encoder, frame), "encoding");
  while (avcodec_receive_packet(encoder, packet) == 0) {
    // The muxer may pick another time base for the stream when the header is written, so times
    // counted in samples must be converted.
    av_packet_rescale_ts(packet, encoder->time_base, file->streams[0]->time_base);
    Check(av_interleaved_write_frame(file, packet), "writing");
  }
}

void MakeSound(const char* name, int channels, int frames, const char* title, int start) {
  AVFormatContext* file = nullptr;
  Check(avformat_alloc_output_context2(&file, nullptr, nullptr, name), "choosing the format");
  const AVCodec* codec = avcodec_find_encoder(file->oformat->audio_codec);
  AVCodecContext* encoder = avcodec_alloc_context3(codec);
  av_channel_layout_default(&encoder->ch_layout, channels);
  encoder->sample_rate = Rate;
  const bool lossy = avcodec_descriptor_get(codec->id)->props & AV_CODEC_PROP_LOSSY;
  encoder->sample_fmt = lossy ? AV_SAMPLE_FMT_FLTP : AV_SAMPLE_FMT_S16;
  encoder->time_base = {1, Rate};
  // Some containers keep the codec's setup data in their header. The encoder must know this before
  // it is opened.
  if (file->oformat->flags & AVFMT_GLOBALHEADER) encoder->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
  Check(avcodec_open2(encoder, codec, nullptr), "opening the encoder");
  // Copied only after opening, because the encoder fills in its setup data and frame size then.
  avcodec_parameters_from_context(avformat_new_stream(file, codec)->codecpar, encoder);
  file->streams[0]->time_base = encoder->time_base;
  if (title && *title) av_dict_set(&file->metadata, "title", title, 0);
  Check(avio_open(&file->pb, name, AVIO_FLAG_WRITE), "making the file");
  Check(avformat_write_header(file, nullptr), "writing");

  // Layout and rate are the same on both sides, so only the sample format changes and each frame
  // going in gives one coming out.
  SwrContext* converter = nullptr;
  Check(swr_alloc_set_opts2(&converter, &encoder->ch_layout, encoder->sample_fmt, Rate, &encoder->ch_layout,
                            AV_SAMPLE_FMT_FLT, Rate, 0, nullptr),
        "converting");
  Check(swr_init(converter), "converting");
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();
  // A frame size of 0 means that the encoder takes blocks of any length. With 1024, 2500 frames
  // are sent as 1024, 1024 and 452.
  const int step = encoder->frame_size ? encoder->frame_size : 1024;
  std::vector<float> values;
  for (int done = 0; done < frames; done += step) {
    const int count = std::min(step, frames - done);
    values.clear();
    for (int i = done; i < done + count; ++i) {
      // The angle depends on the position in the whole sound, so the tone continues smoothly
      // across blocks. One period is 44100 / 441 = 100 frames.
      const auto tone = static_cast<float>(0.5 * std::sin(2 * std::numbers::pi * Frequency * i / Rate));
      for (int c = 0; c < channels; ++c) values.push_back(c == 1 ? tone / 2 : tone);
    }
    // The encoder may still refer to the last buffer, so each block gets a new one. This call also
    // resets the fields, which is why they are all set again.
    av_frame_unref(frame);
    frame->nb_samples = count;
    frame->format = encoder->sample_fmt;
    frame->sample_rate = Rate;
    frame->pts = start + done;
    av_channel_layout_copy(&frame->ch_layout, &encoder->ch_layout);
    Check(av_frame_get_buffer(frame, 0), "converting");
    const auto* in = reinterpret_cast<const std::uint8_t*>(values.data());
    swr_convert(converter, frame->extended_data, count, &in, count);
    Write(file, encoder, packet, frame);
  }
  Write(file, encoder, packet, nullptr);
  Check(av_write_trailer(file), "writing");
  avio_closep(&file->pb);

  av_frame_free(&frame);
  av_packet_free(&packet);
  swr_free(&converter);
  avcodec_free_context(&encoder);
  avformat_free_context(file);
}

}  // namespace

int main(int count, char** arguments) try {
  if (count < 4) return 1;
  MakeSound(arguments[1], std::atoi(arguments[2]), std::atoi(arguments[3]), count > 4 ? arguments[4] : nullptr,
            count > 5 ? std::atoi(arguments[5]) : 0);
  return 0;
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s failed\n", error.what());
  return 1;
}
