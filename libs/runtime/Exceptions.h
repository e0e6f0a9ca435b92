#pragma once

#include <array>
#include <exception>
#include <span>
#include <string>

#include "runtime/Text.h"

namespace meshlo {

/// The base class of all exceptions of the program. Derived classes have names that begin with E, and are usually
/// declared with MESHLO_EXCEPTION.
class Exception : public std::exception {
 public:
  explicit Exception(String message);
  explicit Exception(std::string_view message) : Exception(ToUtf16(message)) {}

  virtual std::string_view ClassName() const { return "Exception"; }
  const String& Message() const { return message_; }
  const char* what() const noexcept override { return utf8_.c_str(); }
  /// Returns the call stack from the time when the exception was created, innermost call first.
  std::span<void* const> CallStack() const { return {frames_.data(), frameCount_}; }

 private:
  String message_;
  std::string utf8_;
  std::array<void*, 24> frames_;
  std::size_t frameCount_;
};

#define MESHLO_EXCEPTION(Name, Base)                              \
  class Name : public Base {                                      \
   public:                                                        \
    using Base::Base;                                             \
    std::string_view ClassName() const override { return #Name; } \
  }

MESHLO_EXCEPTION(EStreamError, Exception);
MESHLO_EXCEPTION(EReadError, EStreamError);
MESHLO_EXCEPTION(EWriteError, EStreamError);
MESHLO_EXCEPTION(EFileOpenError, EStreamError);
MESHLO_EXCEPTION(EFileNotFound, EFileOpenError);
MESHLO_EXCEPTION(EFileCreateError, EStreamError);
MESHLO_EXCEPTION(EConvertError, Exception);
MESHLO_EXCEPTION(EOutOfResources, Exception);
MESHLO_EXCEPTION(EInvalidOperation, Exception);

/// Returns the message of the exception that is being handled. Call this in a catch block.
String CurrentExceptionMessage();

}  // namespace meshlo
