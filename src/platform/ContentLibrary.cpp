/*
 * Opens the web page of a content item through the host's Cocoa bridge, or the support page when
 * the name is empty; without the bridge function it does nothing.
 */
#include "platform/ContentLibrary.h"

#include "platform/BridgeObjects.h"
#include "platform/Lines.h"

namespace meshlo {
namespace {

constexpr StringView ItemPage = u"https://www.corvalis.example/content/?item=";
constexpr StringView SupportPage = u"https://www.corvalis.example/support/content/";
constexpr std::int64_t ShowMaximized = 3;

}  // namespace

String ContentLibraryAddress(StringView name) {
  // "Big Drums" gives an address that ends with "?item=Big+Drums".
  return name.empty() ? String(SupportPage) : String(ItemPage) + UrlEncode(name);
}

void OpenContentLibraryPage(StringView name) {
  if (!Cocoa.QNShellExecute) return;
  const TBridgeText operation = StringToCFString(u"open"), address = StringToCFString(ContentLibraryAddress(name));
  Cocoa.QNShellExecute(operation.get(), address.get(), nullptr, nullptr, nullptr, ShowMaximized);
}

}  // namespace meshlo
