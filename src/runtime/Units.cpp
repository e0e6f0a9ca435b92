#include "runtime/Units.h"

#include <cstdio>

#include "runtime/Exceptions.h"

namespace meshlo {

bool UnitRunner::StartAll() {
  for (; started_ < units_.size(); ++started_) {
    const Unit& unit = units_[started_];
    try {
      if (unit.Start && !unit.Start()) return false;
    } catch (...) {
      std::printf("%.*s: %s\n", static_cast<int>(unit.Name.size()), unit.Name.data(),
                  ToUtf8(CurrentExceptionMessage()).c_str());
      return false;
    }
  }
  return true;
}

void UnitRunner::EndAll() {
  while (started_ > 0) {
    if (const Unit& unit = units_[--started_]; unit.End) unit.End();
  }
}

}  // namespace meshlo
