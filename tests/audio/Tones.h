#pragma once

#include <cmath>
#include <numbers>
#include <vector>

/// Returns a sine of level 1. Frequencies are fractions of the sample rate.
inline std::vector<float> Tone(double frequency, int frames) {
  std::vector<float> values(static_cast<std::size_t>(frames));
  for (std::size_t i = 0; i < values.size(); ++i) {
    values[i] = static_cast<float>(std::sin(2 * std::numbers::pi * frequency * static_cast<double>(i)));
  }
  return values;
}

struct TMeasuredTone {
  double Level, Delay;  // the delay is in frames
  double Rest;          // level of a sine that has the power of everything else
};

/// Measures a tone of this frequency in the values, without `edge` frames at both ends.
inline TMeasuredTone Measure(const std::vector<float>& values, double frequency, std::size_t edge = 0) {
  const double step = 2 * std::numbers::pi * frequency;
  double ss = 0, cc = 0, sc = 0, sv = 0, cv = 0, power = 0;
  const auto forEach = [&](auto visit) {
    for (std::size_t i = edge; i < values.size() - edge; ++i) {
      visit(std::sin(step * static_cast<double>(i)), std::cos(step * static_cast<double>(i)), double{values[i]});
    }
  };
  forEach([&](double sine, double cosine, double value) {
    ss += sine * sine;
    cc += cosine * cosine;
    sc += sine * cosine;
    sv += sine * value;
    cv += cosine * value;
  });
  const double a = (sv * cc - cv * sc) / (ss * cc - sc * sc), b = (cv * ss - sv * sc) / (ss * cc - sc * sc);
  forEach([&](double sine, double cosine, double value) {
    const double rest = value - a * sine - b * cosine;
    power += rest * rest;
  });
  return {std::hypot(a, b), std::atan2(-b, a) / step,
          std::sqrt(2 * power / static_cast<double>(values.size() - 2 * edge))};
}

inline double Decibels(double level) { return 20 * std::log10(level); }
