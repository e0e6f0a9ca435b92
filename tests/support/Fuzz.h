#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <iterator>
#include <random>
#include <vector>

#include "runtime/Exceptions.h"

// Random tests: readers of files and states get damaged data, and windows get random input. Each test runs for half a
// second, or for MESHLO_FUZZ_SECONDS. Longer runs find most in a build with the address sanitizer.

using Bytes = std::vector<std::byte>;

/// Changes, inserts and removes random bytes. Some of the new values are those at which sizes overflow.
class Mutator {
 public:
  explicit Mutator(unsigned seed) : random_(seed) {}

  Bytes operator()(Bytes bytes) {
    for (std::size_t changes = 1 + Below(4); changes > 0 && !bytes.empty(); --changes) {
      const std::size_t at = Below(Below(2) ? bytes.size() : std::min<std::size_t>(bytes.size(), 64));
      const std::size_t length = 1 + Below(std::min<std::size_t>(bytes.size() - at, 16));
      switch (Below(5)) {
        case 0:
          bytes[at] = std::byte(Below(256));
          break;
        case 1: {
          constexpr std::uint32_t limits[] = {0,      1,       0x7F,       0x80,       0xFF, 0x7FFF,
                                              0xFFFF, 0x10000, 0x7FFFFFFF, 0x80000000, ~0u};
          std::memcpy(&bytes[at], &limits[Below(std::size(limits))], std::min<std::size_t>(4, bytes.size() - at));
          break;
        }
        case 2:
          bytes.resize(at);
          break;
        case 3:
          bytes.insert(bytes.begin() + at, length, bytes[at]);
          break;
        default:
          bytes.erase(bytes.begin() + at, bytes.begin() + at + length);
      }
    }
    return bytes;
  }

 private:
  std::size_t Below(std::size_t limit) { return random_() % limit; }
  std::minstd_rand random_;
};

/// Calls `once` with new seeds until the time is up and it has been called at least `least` times, or until a check
/// fails.
inline void ForSeeds(unsigned min, const std::function<void(unsigned seed)>& once) {
  const char* seconds = std::getenv("MESHLO_FUZZ_SECONDS");
  const auto end =
      std::chrono::steady_clock::now() + std::chrono::milliseconds(seconds ? std::atoi(seconds) * 1000 : 500);
  unsigned seed = 0;
  while ((seed < min || std::chrono::steady_clock::now() < end) && !testing::Test::HasFailure()) once(++seed);
  testing::Test::RecordProperty("rounds", static_cast<int>(seed));
}

/// Tests a reader in the same way. It may reject the data with an Exception.
inline void FuzzFor(const std::function<void(unsigned seed)>& once) {
  ForSeeds(0, [&](unsigned seed) {
    try {
      once(seed);
    } catch (const meshlo::Exception&) {
    }
  });
}

/// Loads damaged copies of the samples.
inline void Fuzz(const std::vector<Bytes>& samples, const std::function<void(const Bytes&)>& load) {
  FuzzFor([&](unsigned seed) { load(Mutator(seed)(samples[seed % samples.size()])); });
}
