/*
 * Passes a request to open something to the Cocoa bridge. The parameters are sent twice, as one
 * text and as a list of arguments, and both forms are derived from the same unquoted string.
 */
#include "bindings/ShellExecute.h"

#include "bindings/BridgeObjects.h"
#include "platform/StringList.h"

namespace meshlo {
namespace {

/// Removes the quotes around a string. Two quotes inside stand for one.
String Unquoted(StringView text) {
  if (!text.starts_with(u'"')) return String(text);
  String inner;
  for (std::size_t i = 1; i < text.size(); ++i) {
    // A quote ends the text if it is the last character or if no second quote follows. Otherwise,
    // ++i skips to the second one, which is added: "a""b" gives a"b. Anything after the closing
    // quote is dropped, and a missing closing quote is tolerated.
    if (text[i] == u'"' && (i + 1 == text.size() || text[++i] != u'"')) break;
    inner += text[i];
  }
  return inner;
}

}  // namespace

std::int64_t ShellExecute(StringView operation, StringView file, StringView parameters, StringView folder,
                          int showCommand) {
  // Zero is not above ShellErrors, so callers see a failure.
  if (!Cocoa.QNShellExecute) return 0;
  const String plain = Unquoted(parameters);
  TStringList arguments;
  arguments.Delimiter = u' ';
  // Tests the original text, because `plain` has already lost its outer quotes.
  if (parameters.starts_with(u'"')) {
    arguments.Add(plain);
  } else {
    arguments.SetDelimitedText(plain);
  }
  const TBridgeList list(NewBridgeArray(arguments.Count(), true));
  for (int i = 0; i < arguments.Count(); ++i) list->Items()[i] = NewBridgeString(arguments[i]);
  // The temporary strings live until the end of this statement, and so throughout the call.
  return Cocoa.QNShellExecute(StringToCFString(operation).get(), StringToCFString(Unquoted(file)).get(),
                              StringToCFString(plain).get(), StringToCFString(folder).get(), list.get(), showCommand);
}

bool OpenWithShell(StringView target, int showCommand) {
  return ShellExecute({}, target, {}, {}, showCommand) > ShellErrors;
}

}  // namespace meshlo
