#pragma once

#include <memory>
#include <span>
#include <string>

/// The sound of a media file, decoded piece by piece. The video library uses it, too, through the entry
/// "OpenSoundFile": so it can show images without the decoders in memory, which take a tenth of a second to load.
class SoundFile {
 public:
  virtual ~SoundFile() = default;

  int Rate = 0;
  int Channels = 0;
  double Seconds = 0;  // as the file says, 0 when it does not
  std::string Title, Comment;

  /// The next interleaved values, valid until the following call; none at the end.
  virtual std::span<const float> Next() = 0;
};

/// Null when the file cannot be read or holds no sound. `stereo` mixes any number of channels to two. The caller
/// deletes the object.
using OpenSoundFileFunction = SoundFile*(const char* fileName, bool stereo);
