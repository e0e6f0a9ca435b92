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
  double Seconds = 0;  // as the file states it, or 0
  std::string Title, Comment;

  /// Returns the next interleaved samples, which are valid until the next call. Empty at the end.
  virtual std::span<const float> Next() = 0;
};

/// The entry "OpenSoundFile" of the library that contains the decoders. Returns null if the file cannot be read or
/// contains no sound. `stereo` converts any number of channels to two. The caller deletes the object.
using OpenSoundFileFunction = SoundFile*(const char* fileName, bool stereo);

/// Calls this entry for the bundle's other libraries. `library` is the path of the decoder library relative to the
/// caller's folder. It is opened only when there is a file to read, because it loads about a hundred other libraries,
/// which takes a tenth of a second. Plug-ins do not see the symbols of these libraries.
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
