/*
 * Captures an exception's message, in UTF-16 and UTF-8, and its call stack at construction, and
 * turns the exception being handled into a message.
 */
#include "runtime/Exceptions.h"

#include <execinfo.h>

#include <algorithm>

namespace meshlo {

Exception::Exception(String message) : message_(std::move(message)), utf8_(ToUtf8(message_)) {
  // The first frame is this constructor.
  const int count = backtrace(frames_.data(), static_cast<int>(frames_.size()));
  frameCount_ = static_cast<std::size_t>(std::max(count - 1, 0));
  // Shifts the frames down by one: 5 captured frames leave 4, and 0 leave none.
  std::copy_n(frames_.begin() + (count > 0 ? 1 : 0), frameCount_, frames_.begin());
}

String CurrentExceptionMessage() {
  try {
    // Rethrows the current exception to find its type; with none active, this ends the program.
    throw;
  } catch (const Exception& e) {
    return e.Message();
  } catch (const std::exception& e) {
    return ToUtf16(e.what());
  } catch (...) {
    return u"Unknown exception";
  }
}

}  // namespace meshlo
