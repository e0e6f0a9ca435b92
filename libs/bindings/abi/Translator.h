#pragma once

#include <cstdint>

namespace meshlo {

inline constexpr std::int32_t TranslatorBufferSize = 4096;

/// The host's translator. The first 13 functions belong to the host's object model, and are never called.
class ITranslator {
 public:
  virtual void Own0() {}
  virtual void Own1() {}
  virtual void Own2() {}
  virtual void Own3() {}
  virtual void Own4() {}
  virtual void Own5() {}
  virtual void Own6() {}
  virtual void Own7() {}
  virtual void Own8() {}
  virtual void Own9() {}
  virtual void Own10() {}
  virtual void Own11() {}
  virtual void Own12() {}
  /// Both strings are zero-terminated UTF-8. `size` is the size of the buffer.
  virtual void Translate(const char* text, char* buffer, std::int32_t size) = 0;

 protected:
  ~ITranslator() = default;
};

}  // namespace meshlo
