#pragma once

#include <locale.h>

namespace meshlo {

/// Makes the calling thread read and write numbers with a decimal point as long as the object exists. Some plug-ins
/// change the locale of the whole process. If the new one has a decimal comma, other plug-ins misread their settings.
class DecimalPoint {
 public:
  DecimalPoint();
  ~DecimalPoint();
  DecimalPoint(const DecimalPoint&) = delete;
  DecimalPoint& operator=(const DecimalPoint&) = delete;

 private:
  const locale_t previous_;
};

}  // namespace meshlo
