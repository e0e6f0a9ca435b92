/*
 * Builds the web address of a content item, or of the support page, and opens it with the shell.
 */
#include "bindings/ContentLibrary.h"

#include "bindings/ShellExecute.h"
#include "platform/TextFormats.h"

namespace meshlo {
namespace {

constexpr StringView ItemPage = u"https://www.corvalis.example/content/?item=";
constexpr StringView SupportPage = u"https://www.corvalis.example/support/content/";

}  // namespace

String ContentLibraryAddress(StringView name) {
  // The name is encoded, because it becomes a query value in the address.
  return name.empty() ? String(SupportPage) : String(ItemPage) + UrlEncode(name);
}

void OpenContentLibraryPage(StringView name) { OpenWithShell(ContentLibraryAddress(name)); }

}  // namespace meshlo
