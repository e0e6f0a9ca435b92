/*
 * Writes one line of text for a numbered request from the plug-in and passes it to the sink. Both
 * arguments arrive as 64-bit integers, even if they hold addresses, so a table tells how each one
 * must be read. Request looks up the kinds and then builds the line with the Append functions,
 * which the Call template in the header shares. Each of them adds its own leading space.
 */
#include "host/CallLog.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "vantic/VanticPlug.h"

namespace meshlo::host {
namespace {

enum class Kind { Integer, Text, Pointer };

struct RequestKind {
  std::int64_t Request;
  Kind Index;
  Kind Value;
};

// Requests with arguments that are not integers
constexpr RequestKind RequestKinds[] = {
    {HostRequest::Request7, Kind::Integer, Kind::Text},
    {HostRequest::SetDisplayName, Kind::Integer, Kind::Text},
    {HostRequest::AbsoluteFileName, Kind::Integer, Kind::Text},
    {HostRequest::MessageBox, Kind::Text, Kind::Integer},
    {HostRequest::ShowHint, Kind::Integer, Kind::Text},
    {HostRequest::StoredFileName, Kind::Integer, Kind::Text},
    {HostRequest::OpenContentPage, Kind::Integer, Kind::Text},
    {HostRequest::Request32, Kind::Integer, Kind::Text},
    {HostRequest::SetInfoText, Kind::Integer, Kind::Text},
    {HostRequest::HostTime, Kind::Integer, Kind::Pointer},
    {HostRequest::HostTime2, Kind::Integer, Kind::Pointer},
    {HostRequest::HostRange, Kind::Integer, Kind::Pointer},
    {HostRequest::Sysex, Kind::Integer, Kind::Pointer},
    {HostRequest::Request42, Kind::Integer, Kind::Text},
    {HostRequest::Request43, Kind::Integer, Kind::Text},
    {HostRequest::ShowInBrowser, Kind::Integer, Kind::Text},
    {HostRequest::PluginMessage, Kind::Integer, Kind::Text},
    {HostRequest::Request49, Kind::Integer, Kind::Text},
    {HostRequest::InputName, Kind::Integer, Kind::Pointer},
    {HostRequest::OutputName, Kind::Integer, Kind::Pointer},
    {HostRequest::Request70, Kind::Integer, Kind::Text},
    {HostRequest::ReportException, Kind::Text, Kind::Text},
    {HostRequest::EditorWindow, Kind::Pointer, Kind::Integer},
    {HostRequest::GetText92, Kind::Integer, Kind::Pointer},
};

// The folders are checked first because there the kind of the value depends on the index too,
// which the table cannot express. A request that is not in the table counts as two integers, so an
// address in it is printed as a number and never read.
RequestKind KindOf(std::int64_t request, std::int64_t index) {
  // For these folders, the value is the name of a plug-in.
  if (request == HostRequest::GetFolder && (index == HostFolder::Generator || index == HostFolder::Effect)) {
    return {request, Kind::Integer, Kind::Text};
  }
  const auto* found = std::ranges::find(RequestKinds, request, &RequestKind::Request);
  return found == std::end(RequestKinds) ? RequestKind{request, Kind::Integer, Kind::Integer} : *found;
}

}  // namespace

void CallLog::Request(std::int64_t tag, std::int64_t request, std::int64_t index, std::int64_t value) const {
  if (!Sink) return;
  std::string line = "HandleMessage";
  AppendInteger(line, tag);
  AppendInteger(line, request);
  const auto append = [&line](Kind kind, std::int64_t argument) {
    switch (kind) {
      case Kind::Integer:
        return AppendInteger(line, argument);
      case Kind::Text:
        // The argument is read as a string here, so a request may be listed as Text only if it
        // passes null or text that ends with a zero.
        return AppendText(line, reinterpret_cast<const char*>(argument));
      case Kind::Pointer:
        line += " ptr";
        return;
    }
  };
  // For ShowHint with index 0 and the text a"b, the line ends with 0 "a\"b".
  const RequestKind kinds = KindOf(request, index);
  append(kinds.Index, index);
  append(kinds.Value, value);
  Sink(line);
}

void CallLog::AppendInteger(std::string& line, std::int64_t value) { line += ' ' + std::to_string(value); }

// The longest results, such as -1.23456789e-308, need 18 bytes with the space and the final zero,
// so the buffer is large enough.
void CallLog::AppendFloat(std::string& line, double value) {
  char text[32];
  std::snprintf(text, sizeof text, " %.9g", value);
  line += text;
}

// Null is logged like empty text, as "". Line breaks are escaped to keep each call on one line,
// and quotes and backslashes so that the end of the text stays recognizable.
void CallLog::AppendText(std::string& line, const char* text) {
  line += " \"";
  for (; text && *text; ++text) {
    if (*text == '\n') {
      line += "\\n";
      continue;
    }
    if (*text == '"' || *text == '\\') line += '\\';
    line += *text;
  }
  line += '"';
}

}  // namespace meshlo::host
