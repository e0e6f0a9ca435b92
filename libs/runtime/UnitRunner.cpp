#include "runtime/UnitRunner.h"

#include <cstdio>

#include "runtime/Exceptions.h"
#include "runtime/FunctionRef.h"

namespace meshlo {
namespace {

/// Returns the result of `action`, or false after an exception, which is printed. Exceptions must not reach the
/// system's library loader.
bool RunCatchingExceptions(const Unit& unit, FunctionRef<bool()> action) {
  try {
    return action();
  } catch (...) {
    std::printf("%.*s: %s\n", static_cast<int>(unit.Name.size()), unit.Name.data(),
                ToUtf8(CurrentExceptionMessage()).c_str());
    return false;
  }
}

}  // namespace

bool UnitRunner::StartAll() {
  for (; started_ < units_.size(); ++started_) {
    const Unit& unit = units_[started_];
    if (unit.Start && !RunCatchingExceptions(unit, unit.Start)) return false;
  }
  return true;
}

void UnitRunner::EndAll() {
  while (started_ > 0) {
    const Unit& unit = units_[--started_];
    if (unit.End) RunCatchingExceptions(unit, [&unit] { return unit.End(), true; });
  }
}

}  // namespace meshlo
