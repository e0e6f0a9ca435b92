#pragma once

#include <dlfcn.h>

#include <span>
#include <string>

/// The sound of a media file, decoded piece by piece.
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

/// The entry "OpenSoundFile" of the library that has the decoders. Null when the file cannot be read or holds no sound.
/// `stereo` mixes any number of channels to two. The caller deletes the object.
using OpenSoundFileFunction = SoundFile*(const char* fileName, bool stereo);

/// The same for the bundle's other libraries, which open that library, by its place from theirs, only when there is a
/// file to read: it brings a hundred others along, that take a tenth of a second, and whose names no plug-in should
/// meet.
inline SoundFile* OpenSound(const char* library, const char* fileName, bool stereo) {
  static const auto open = [library]() -> OpenSoundFileFunction* {
    Dl_info info{};
    if (!dladdr(reinterpret_cast<void*>(&OpenSound), &info) || !info.dli_fname) return nullptr;
    const std::string here = info.dli_fname;
    void* decoders = dlopen((here.substr(0, here.rfind('/') + 1) + library).c_str(), RTLD_LAZY | RTLD_LOCAL);
    return decoders ? reinterpret_cast<OpenSoundFileFunction*>(dlsym(decoders, "OpenSoundFile")) : nullptr;
  }();
  return open ? open(fileName, stereo) : nullptr;
}
