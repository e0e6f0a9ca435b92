#pragma once

/// Exports a function under its plain C name, by which other libraries look it up.
#define MESHLO_EXPORT extern "C" __attribute__((visibility("default")))
