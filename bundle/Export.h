#pragma once

/// An entry that other libraries look up by name.
#define MESHLO_EXPORT extern "C" __attribute__((visibility("default")))
