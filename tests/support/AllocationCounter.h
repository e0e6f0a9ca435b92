#pragma once

#include <cstddef>

/// How often any thread of the program has asked for memory, or given some back, through new and delete.
std::size_t AllocationCount();
