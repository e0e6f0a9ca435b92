#include "platform/DecimalPoint.h"

namespace meshlo {

/// Returns a locale that is never freed. It is not a copy of the process's locale, because duplocale can damage the
/// heap while another thread calls setlocale.
static locale_t FixedLocale() {
  static const locale_t utf8 = ::newlocale(LC_ALL_MASK, "C.UTF-8", nullptr);
  static const locale_t locale = utf8 ? utf8 : ::newlocale(LC_ALL_MASK, "C", nullptr);
  return locale;
}

DecimalPoint::DecimalPoint() : previous_(::uselocale(FixedLocale())) {}
DecimalPoint::~DecimalPoint() { ::uselocale(previous_); }

}  // namespace meshlo
