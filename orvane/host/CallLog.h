#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>

namespace meshlo::host {

/// Logs the plug-in's calls to its host. Each line has the name of an operation and its arguments: integers in decimal,
/// floats as %.9g, text in double quotes, and other pointers as "ptr".
class CallLog {
 public:
  /// Receives each line, on the thread of the call. Without a sink, nothing is formatted.
  std::function<void(const std::string& line)> Sink;

  template <class... Arguments>
  void Call(std::string_view operation, Arguments... arguments) const {
    if (!Sink) return;
    std::string line(operation);
    (Append(line, arguments), ...);
    Sink(line);
  }
  /// Logs a numbered request. Its index and value may be pointers to text or other data.
  void Request(std::int64_t tag, std::int64_t request, std::int64_t index, std::int64_t value) const;

 private:
  static void AppendInteger(std::string& line, std::int64_t value);
  static void AppendFloat(std::string& line, double value);
  static void AppendText(std::string& line, const char* text);

  template <class T>
  static void Append(std::string& line, T value) {
    if constexpr (std::is_floating_point_v<T>) {
      AppendFloat(line, value);
    } else if constexpr (std::is_convertible_v<T, const char*>) {
      AppendText(line, value);
    } else if constexpr (std::is_pointer_v<T>) {
      line += " ptr";
    } else {
      AppendInteger(line, value);
    }
  }
};

}  // namespace meshlo::host
