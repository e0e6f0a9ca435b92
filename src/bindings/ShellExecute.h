#pragma once

#include <cstdint>

#include "runtime/Text.h"

namespace meshlo {

/// Opens a document, folder, address or program with the system. Parameters are split at blanks outside of double
/// quotes; when they begin with one, what it encloses is a single argument. Above 32 is success. Main thread.
std::int64_t ShellExecute(StringView operation, StringView file, StringView parameters = {}, StringView folder = {},
                          int showCommand = 1);
constexpr std::int64_t ShellErrors = 32;
constexpr int ShowMaximized = 3;

/// Opens a document or an address in the program that the system has for it. False when that failed.
bool OpenWithShell(StringView target, int showCommand = ShowMaximized);

}  // namespace meshlo
