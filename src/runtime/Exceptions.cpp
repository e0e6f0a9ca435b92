/*
 * Rethrows the exception being handled to read its text; called outside a catch block, it ends the
 * program.
 */
#include "runtime/Exceptions.h"

namespace meshlo {

String CurrentExceptionMessage() {
  try {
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
