/*
 * Turns graph callbacks into actions of the plug-in: renames are reported to the host, and
 * messages marked for it are forwarded.
 */
#include "core/shell/TestMapListener.h"

#include "core/shell/TestPlug.h"

namespace meshlo {

void TTestMapListener::ModuleAdded(TModularModule*) {}

void TTestMapListener::ModuleIOsChanged(TModularModule*) {}

void TTestMapListener::IONameChanged(TModularIO*) { main_.Request(HostRequest::PluginChanged); }

void TTestMapListener::ModuleNameChanged(TModularModule*) {
  // No request goes out while the plug-in is being destroyed.
  if (!main_.destroying_) main_.Request(HostRequest::PluginChanged);
}

void TTestMapListener::ModuleRemoving(TModularModule*) {}

void TModularMapCallback::LogMessage(StringView text, bool toHost) {
  if (toHost) main_.ReportPluginMessage(text);
}

void TModularMapCallback::OrderChanged() {
  if (!main_.Map || !main_.Map->Measuring()) return;
  // A new order starts the measurement afresh.
  main_.processItem_.Reset();
  main_.processItem_.Start();
}

}  // namespace meshlo
