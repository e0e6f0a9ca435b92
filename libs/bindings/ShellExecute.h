#pragma once

#include <cstdint>

#include "runtime/Text.h"

namespace meshlo {

/// Opens a document, folder, address or program with the system. Parameters are split at spaces outside double quotes.
/// If they begin with a double quote, the quoted text is the only argument. A result above 32 means success. Main
/// thread.
std::int64_t ShellExecute(StringView operation, StringView file, StringView parameters = {}, StringView folder = {},
                          int showCommand = 1);
constexpr std::int64_t ShellErrors = 32;
constexpr int ShowMaximized = 3;

/// Opens a document or an address in its default program. Returns whether that succeeded.
bool OpenWithShell(StringView target, int showCommand = ShowMaximized);

}  // namespace meshlo
